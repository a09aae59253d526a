/*
 * Shows everything known about one extension in a modal dialog: icon, author, full description,
 * permissions, folder and any error, with a switch at the bottom. It holds no state of its own.
 * The parent decides whether it is there at all and whether the extension is on, and hears of
 * changes through `onToggle` and `onClose`. The author line and permission list are shared with
 * the card.
 */
import { Dialog } from 'radix-ui'
import type { ReactNode } from 'react'
import type { InstalledExtension } from '../../../bridge/extension-records'
import { useScopedTranslator } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { DialogContent, DialogFooter, DialogTitle } from '../../shell/ui/dialog'
import { Switch } from '../../shell/ui/switch'
import { AuthorLine, Permissions } from './extension-card'
import { ExtensionIcon } from './extension-icon'

export interface ExtensionDetailDialogProps {
  extension: InstalledExtension
  /**
   * Sets both the switch and the word beside it, so the two change together once the parent passes
   * a new value.
   */
  isOn: boolean
  onToggle: () => void
  /**
   * Has to make the parent stop rendering the dialog, since nothing in here can hide it.
   */
  onClose: () => void
}

/**
 * `open` is fixed to true, so being mounted means being open. Radix can therefore only ask for
 * closing, by Escape or a press outside for instance, and `onClose` can ignore the value it is
 * handed.
 */
export function ExtensionDetailDialog({ extension, isOn, onToggle, onClose }: ExtensionDetailDialogProps) {
  const t = useScopedTranslator('extensions')
  // `path` serves twice: as the folder in which a relative icon is looked up, and as the location
  // shown to the user.
  const { manifest, status, error, path } = extension
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <DialogContent aria-describedby={undefined}>
        <header className="flex items-center gap-3.5 pr-8">
          <span className="grid size-12 shrink-0 place-items-center rounded-xl bg-muted text-muted-foreground">
            <ExtensionIcon icon={manifest.icon} folder={path} size={30} />
          </span>
          <div className="min-w-0">
            <DialogTitle className="break-words">{manifest.name}</DialogTitle>
            <AuthorLine manifest={manifest} />
          </div>
        </header>
        <Detail title={t('detail.description')}>
          <p className="break-words whitespace-pre-wrap select-text">{manifest.description || t('detail.noDescription')}</p>
        </Detail>
        {manifest.permissions.length > 0 && (
          <Detail title={t('detail.permissions')}>
            <Permissions manifest={manifest} />
          </Detail>
        )}
        <Detail title={t('detail.location')}>
          <p className="break-all text-muted-foreground select-text">{path}</p>
        </Detail>
        {status === 'error' && error && (
          <p role="note" className="rounded-lg border border-destructive/40 bg-destructive/10 px-3 py-2 text-xs leading-snug break-words text-destructive-text">{error}</p>
        )}
        <DialogFooter className="items-center sm:justify-between">
          <label className="flex items-center gap-2.5 has-disabled:opacity-55">
            <Switch checked={isOn} disabled={status === 'error'} onCheckedChange={onToggle} />
            {isOn ? t('status.enabled') : t('status.disabled')}
          </label>
          <Button variant="secondary" onClick={onClose}>{t('actions.close')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog.Root>
  )
}

/**
 * A titled block of the dialog; a caller with nothing to show leaves the whole block out, as is
 * done for permissions, so that no bare heading remains.
 */
const Detail = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-1.5 text-[13px] leading-relaxed">
    <h3 className="text-xs font-semibold text-muted-foreground">{title}</h3>
    {children}
  </section>
)
