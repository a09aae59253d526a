/*
 * Shows a dialog for as long as a flag in the session's store is set. The component keeps no state
 * of its own: its button and the dialog's own ways out, such as Escape, both clear that flag.
 */
import { Dialog } from 'radix-ui'
import { useI18n } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../shell/ui/dialog'
import { useEditor, useSession } from './editor'

/** Tells why this recording has no pointer that could be drawn. */
export function NativeCaptureNotice() {
  const { session } = useEditor()
  const { t } = useI18n()
  const isOpen = useSession((state) => state.isNativeCaptureNoticeOpen)
  // Ignores the boolean that onOpenChange passes. The dialog has no trigger, so it can only ask to
  // be closed.
  const close = () => session.store.setState({ isNativeCaptureNoticeOpen: false })
  return (
    <Dialog.Root open={isOpen} onOpenChange={close}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('editor.nativeCaptureUnavailable.title')}</DialogTitle>
          <DialogDescription>{t('editor.nativeCaptureUnavailable.description')}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button onClick={close}>{t('editor.nativeCaptureUnavailable.confirm')}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog.Root>
  )
}
