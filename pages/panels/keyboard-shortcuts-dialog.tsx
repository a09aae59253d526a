/*
 * Lists the keys in force in a dialog behind a button. The configurable actions come from the
 * shortcuts context, so the rows follow a change made elsewhere while the dialog is open. Fixed
 * gestures stand below them, and the footer button hands over to the configuration through
 * `openConfig`.
 */
import { KeyboardIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useScopedTranslator } from '../shell/i18n'
import { configurableShortcutActions, formatShortcut, formatShortcutTokens, shortcutActionLabels } from '../shell/shortcuts'
import { useShortcuts } from '../shell/shortcuts-provider'
import { Button } from '../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../shell/ui/dialog'
import { KeyCap } from '../shell/ui/key-cap'
import { Tip } from '../shell/ui/tip'

export interface KeyboardShortcutsDialogProps {
  triggerLabel: string
  triggerClassName?: string
}

/** A button that shows all keys of the editor at a glance, and leads on to where they can be changed. */
export function KeyboardShortcutsDialog({ triggerLabel, triggerClassName }: KeyboardShortcutsDialogProps) {
  // Scoped to `editor`, so the keys below leave that prefix out.
  const t = useScopedTranslator('editor')
  // `openConfig` merely asks for the configuration dialog, which has to be rendered separately
  // under the same provider.
  const { shortcuts, isMac, openConfig } = useShortcuts()
  // These are not among the configurable actions, so their keys are written here. `mod` depends on
  // the platform: `['mod', 'Scroll']` reads "Ctrl + Scroll" on Linux.
  const gestures = [
    [t('keyboardShortcuts.panTimeline'), formatShortcutTokens(['shift', 'Scroll'], isMac)],
    [t('keyboardShortcuts.zoomTimeline'), formatShortcutTokens(['mod', 'Scroll'], isMac)],
    [t('keyboardShortcuts.cycleAnnotations'), t('keyboardShortcuts.tab')],
  ] as const
  // `asChild` puts the trigger's props on `Tip`, which must pass them on to the button for a click
  // to open the dialog. The footer button is no `Dialog.Close`, so the list stays open behind the
  // configuration.
  return (
    <Dialog.Root>
      <Dialog.Trigger asChild>
        <Tip text={t('keyboardShortcuts.trigger')}>
          <Button variant="outline" size="sm" aria-label={t('keyboardShortcuts.trigger')} className={triggerClassName}>
            <KeyboardIcon size={15} />
            {triggerLabel}
          </Button>
        </Tip>
      </Dialog.Trigger>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <KeyboardIcon size={20} className="text-muted-foreground" />
            {t('keyboardShortcuts.title')}
          </DialogTitle>
          <DialogDescription>{t('keyboardShortcuts.description')}</DialogDescription>
        </DialogHeader>
        <dl>
          {configurableShortcutActions.map((action) => (
            <div key={action} className="flex min-h-8 items-center justify-between gap-4">
              <dt>{shortcutActionLabels[action]}</dt>
              <dd><KeyCap>{formatShortcut(shortcuts[action], isMac)}</KeyCap></dd>
            </div>
          ))}
        </dl>
        <dl className="grid grid-cols-3 gap-2">
          {gestures.map(([name, keys]) => (
            <div key={name} className="flex flex-col items-center gap-1.5 rounded-xl bg-muted px-2 py-3 text-center text-xs">
              <dt className="text-muted-foreground">{name}</dt>
              <dd><KeyCap>{keys}</KeyCap></dd>
            </div>
          ))}
        </dl>
        <DialogFooter>
          <Button onClick={openConfig}>{t('keyboardShortcuts.customize')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog.Root>
  )
}
