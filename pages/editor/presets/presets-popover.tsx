/*
 * Shows the name of the look in force on a button, and in a popover a form to keep that look and a
 * list of the kept ones. The list and the last choice live in the shelf's store, the look itself
 * in the session's document, and activePreset compares the two. Saving answers with an outcome,
 * while applying and deleting reject on failure; either way the user is told by a toast.
 */
import { CaretDownIcon, CheckIcon, SwatchesIcon, TrashIcon } from '@phosphor-icons/react'
import { Popover } from 'radix-ui'
import { useEffect, useMemo, useState } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import type { EditorPreset } from '../../shell/editor-presets'
import { useI18n } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { Input } from '../../shell/ui/fields'
import { PopoverContent } from '../../shell/ui/popover'
import { Tip } from '../../shell/ui/tip'
import { useEditor, useSession } from '../editor'
import { activePreset } from './preset-shelf'

/** The named looks: to keep the current one, and to take another. */
export function PresetsPopover() {
  const { presets: shelf } = useEditor()
  const { t } = useI18n()
  const document = useSession((state) => state.document)
  const shelfState = useStore(shelf.store)
  // Compares the document with each preset, so it is worked out again only when the shelf or the
  // document changes.
  const active = useMemo(() => activePreset(shelfState, document), [shelfState, document])
  const [name, setName] = useState('')
  const [isSaving, setSaving] = useState(false)
  // A failed read is only logged and leaves the list as it was. With void the function returns
  // undefined, which matters because React would take anything else from an effect as its cleanup.
  const refresh = () => void shelf.refresh().catch((error: unknown) => console.warn('Failed to read the presets:', error))
  // Reads once before the popover is first opened, as the button already shows the active name.
  useEffect(refresh, [shelf])

  const save = async () => {
    setSaving(true)
    // The shelf turns a failed write into the outcome 'failed', so there is nothing to catch here.
    const outcome = await shelf.save(name)
    setSaving(false)
    if (outcome === 'no-name') toast.error(t('editor.presets.errors.nameRequired'))
    if (outcome === 'name-taken') toast.error(t('editor.presets.errors.duplicateName'))
    if (outcome === 'failed') toast.error(t('editor.presets.errors.saveFailed'))
    // After a refusal the typed name stays in the field to be corrected.
    if (outcome !== 'saved') return
    // A saved preset is put at the front of the list. Its name is taken from there because it may
    // differ from the typed one: '  My   look ' is kept as 'My look'.
    const saved = shelf.store.getState().presets[0]!
    toast.success(t('editor.presets.toasts.saved', undefined, { name: saved.name }))
    setName('')
  }

  // Opening reads the presets again, since another window may have changed them, and closing drops
  // a name typed but not saved. Rows are compared with the active preset by identity, so one row
  // at most is marked even where several hold the same settings.
  return (
    <Popover.Root onOpenChange={(isOpen) => (isOpen ? refresh() : setName(''))}>
      <Popover.Trigger asChild>
        <Tip text={t('editor.presets.open')}>
          <Button variant="ghost" aria-label={t('editor.presets.open')} className="max-w-44 data-[state=open]:bg-muted">
            <SwatchesIcon size={17} className="shrink-0" />
            <span className="truncate max-lg:hidden">{active?.name ?? t('editor.presets.label')}</span>
            <CaretDownIcon size={11} weight="bold" className="shrink-0 text-faint-foreground" />
          </Button>
        </Tip>
      </Popover.Trigger>
      <PopoverContent aria-label={t('editor.presets.label')} align="end" sideOffset={8} className="w-[300px] p-3">
        <form
          className="flex flex-col gap-1.5"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and reload the page. The check
            // after it keeps a second Enter from saving again while the first save is under way.
            event.preventDefault()
            if (!isSaving) void save()
          }}
        >
          <span className="text-xs font-medium text-muted-foreground">{t('editor.presets.saveCurrentAs')}</span>
          <div className="flex gap-2">
            <Input
              value={name}
              placeholder={t('editor.presets.namePlaceholder')}
              aria-label={t('editor.presets.namePlaceholder')}
              onChange={(event) => setName(event.target.value)}
            />
            <Button type="submit">{t('common.actions.save')}</Button>
          </div>
        </form>
        <h3 className="mt-4 mb-1 text-xs font-medium text-muted-foreground">{t('editor.presets.savedList')}</h3>
        <div className="-mx-1.5 max-h-56 overflow-y-auto">
          {shelfState.presets.map((preset) => (
            <PresetRow key={preset.id} preset={preset} isActive={preset === active} />
          ))}
          {shelfState.presets.length === 0 && <p className="px-1.5 py-3 text-muted-foreground">{t('editor.presets.empty')}</p>}
        </div>
      </PopoverContent>
    </Popover.Root>
  )
}

/**
 * One kept look: a wide button that applies it and a small one that deletes it. Both work through
 * the shelf, whose store then redraws the list.
 */
function PresetRow({ preset, isActive }: { preset: EditorPreset; isActive: boolean }) {
  const { presets: shelf } = useEditor()
  const { t } = useI18n()
  const { id, name } = preset
  // Carries the name, so that the delete buttons of different rows can be told apart when read
  // aloud.
  const deletion = t('editor.presets.deleteAriaLabel', undefined, { name })
  // Both callbacks go to the same then, so a rejection ends in a toast and the click handler can
  // drop the promise.
  const apply = () => shelf.apply(preset).then(
    () => toast.success(t('editor.presets.toasts.applied', undefined, { name })),
    () => toast.error(t('editor.presets.errors.applyFailed', undefined, { name })),
  )
  // The row goes when the shelf takes the preset out of its store, which happens only after the
  // deletion has worked.
  const remove = () => shelf.delete(id).then(
    () => toast.success(t('editor.presets.toasts.deleted', undefined, { name })),
    () => toast.error(t('editor.presets.errors.deleteFailed')),
  )
  // The check mark is made invisible rather than left out, so that names line up in all rows. The
  // delete button is hidden by opacity alone, so the keyboard can still reach it, and it shows
  // when focused.
  return (
    <div data-active={isActive} className="group flex items-center rounded-lg transition-colors hover:bg-muted data-[active=true]:bg-accent-soft">
      <button type="button" aria-pressed={isActive} className="flex h-8 min-w-0 flex-1 items-center gap-2 rounded-lg px-1.5 text-left -outline-offset-2" onClick={() => void apply()}>
        <CheckIcon size={14} weight="bold" className={isActive ? 'text-accent-text' : 'invisible'} />
        <span className="truncate">{name}</span>
      </button>
      <Tip text={deletion} side="right">
        <button
          type="button"
          aria-label={deletion}
          className="mr-1 grid size-6 place-items-center rounded-md text-muted-foreground opacity-0 transition-opacity group-hover:opacity-100 hover:text-destructive-text focus-visible:opacity-100"
          onClick={() => void remove()}
        >
          <TrashIcon size={14} />
        </button>
      </Tip>
    </div>
  )
}
