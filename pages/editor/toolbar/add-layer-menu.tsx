/*
 * Offers a menu of things that can be added at the playhead, a text or a sound, each of which runs
 * the matching edit command with the editor. Most of its care goes into the keyboard focus, which
 * passes from the menu either back to its button or on to a text that has just been added.
 */
import { MusicNoteIcon, StackPlusIcon, TextTIcon } from '@phosphor-icons/react'
import { DropdownMenu } from 'radix-ui'
import { useI18n } from '../../shell/i18n'
import { useEditor } from '../editor'
import { isTextField } from '../text-field'
import { editCommands } from './edit-commands'
import { ToolButton } from './tool-button'

/** Adds something on a row of its own: once the menu lets go of the keyboard, but before the next key, which may be a new text's first letter. */
export function AddLayerMenu() {
  const editor = useEditor()
  const { t } = useI18n()
  // The labels also serve as React keys, so no two entries may share one.
  const layers = [
    { icon: <TextTIcon size={15} />, label: t('timeline.annotation.label'), add: editCommands.addAnnotationLayer },
    { icon: <MusicNoteIcon size={15} />, label: t('timeline.audio.label'), add: editCommands.addSoundLayer },
  ]
  // The queued action runs after the select handler has returned and before another key event is
  // handled. Radix gives the focus back to the trigger when the menu closes, and that is prevented
  // only if a text field holds the focus by then.
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger asChild>
        <ToolButton name={t('editor.toolbar.addLayer')} icon={<StackPlusIcon size={17} />} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          side="top"
          align="start"
          sideOffset={6}
          // A new text keeps the keyboard.
          onCloseAutoFocus={(event) => isTextField(document.activeElement!) && event.preventDefault()}
          className="z-50 w-40 rounded-xl border bg-popover p-1 text-popover-foreground shadow-high [--from-y:6px] data-[state=closed]:animate-vanish data-[state=open]:animate-appear"
        >
          {layers.map(({ icon, label, add }) => (
            <DropdownMenu.Item key={label} className="flex h-8 items-center gap-2.5 rounded-lg px-2.5 -outline-offset-2 data-highlighted:bg-muted" onSelect={() => queueMicrotask(() => add(editor))}>
              <span className="text-muted-foreground">{icon}</span>
              {label}
            </DropdownMenu.Item>
          ))}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}
