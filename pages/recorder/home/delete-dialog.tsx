/*
 * Asks before a project or recording is deleted, then has the host do it. The owner controls the
 * dialog: a pending entry opens it, and onDismiss asks the owner to clear that entry. Once the
 * host has answered, the dialog is dismissed whatever the outcome, and then either onDeleted gets
 * the path or a toast appears and onFailed is called.
 */
import { CircleNotchIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useState } from 'react'
import { toast } from 'sonner'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../shell/ui/dialog'

export interface PendingDeletion {
  kind: 'project' | 'recording'
  path: string
  name: string
  /** Of recordings. */
  size?: string
}

export interface DeleteDialogProps {
  pending: PendingDeletion | null
  onDismiss: () => void
  onDeleted: (path: string) => void
  /** It may have gone already: the lists need a new look. */
  onFailed: () => void
}

/**
 * True only when the host confirms. No host counts as not deleted, and a rejection is left to the
 * caller, which turns it into false.
 */
async function deleteEntry({ kind, path }: PendingDeletion): Promise<boolean> {
  const answer = await (kind === 'project' ? pageObjects.appApi?.deleteProject(path) : pageObjects.appApi?.deleteRecording(path))
  return answer?.success ?? false
}

export function DeleteDialog({ pending, onDismiss, onDeleted, onFailed }: DeleteDialogProps) {
  const [deleting, setDeleting] = useState(false)
  const dismiss = () => {
    // While the host is at work, Escape, a click outside and Cancel do nothing, so the dialog
    // stays until the outcome is known.
    if (!deleting) onDismiss()
  }
  const remove = async () => {
    if (!pending) return
    setDeleting(true)
    const deleted = await deleteEntry(pending).catch(() => false)
    // Reset before dismissing, because this component stays mounted between deletions; left at
    // true, it would lock the buttons of the next one.
    setDeleting(false)
    onDismiss()
    // The entry is the one from the render in which the button was clicked, so its path and name
    // are still at hand after the owner has cleared it.
    if (deleted) return onDeleted(pending.path)
    toast.error(`Couldn't delete ${pending.name} — it may already be gone.`)
    onFailed()
  }
  return (
    <Dialog.Root open={pending !== null} onOpenChange={dismiss}>
      {pending && (
        <DialogContent className="max-w-md">
          <DialogHeader>
            <DialogTitle>Delete this {pending.kind}?</DialogTitle>
            <DialogDescription>
              <strong className="font-semibold break-words text-foreground">{pending.name}</strong>
              {pending.kind === 'project'
                ? ' and its edits will be permanently deleted. The recording it was made from is kept.'
                : `${pending.size ? ` (${pending.size})` : ''} and its audio tracks will be permanently deleted from this computer. This can't be undone.`}
            </DialogDescription>
          </DialogHeader>
          <DialogFooter>
            <Button variant="outline" onClick={dismiss} disabled={deleting}>Cancel</Button>
            <Button variant="destructive" onClick={() => void remove()} disabled={deleting}>
              {deleting && <CircleNotchIcon size={16} className="animate-spin" />}
              {deleting ? 'Deleting…' : 'Delete'}
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog.Root>
  )
}
