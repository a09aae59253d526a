/*
 * Asks before a project or a recording is deleted, then has the host delete it and tells the
 * caller how that went. The dialog is open as long as the caller passes a pending deletion. For a
 * recording it first looks up which projects use it, and the delete button stays disabled until
 * that search has ended. Success leads to onDeleted, failure to a toast and onFailed, and the
 * dialog is dismissed before either.
 */
import { CircleNotchIcon } from '@phosphor-icons/react'
import { Dialog } from 'radix-ui'
import { useEffect, useState } from 'react'
import { toast } from 'sonner'
import { isAutomaticName, recordingDateFromName, recordingTitle, shortDateTimeLabel } from './library/labels'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../shell/ui/dialog'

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

async function deleteEntry({ kind, path }: PendingDeletion): Promise<boolean> {
  // Without a host the call gives undefined, which counts as not deleted.
  const answer = await (kind === 'project' ? pageObjects.appApi?.deleteProject(path) : pageObjects.appApi?.deleteRecording(path))
  return answer?.success ?? false
}

/** The edits that another recording keeps by itself are called like it in the lists. */
function usesLabel(names: readonly string[]): string {
  // "recording-1767225600000.mp4" has the title "1767225600000", which is automatic, so its date
  // is shown, while "Offer" stays as it is. The fallback of 0 has no effect here, since an
  // automatic title always holds the 13 digits that the date is read from.
  const labels = names.map((name) => (isAutomaticName(recordingTitle(name)) ? shortDateTimeLabel(recordingDateFromName(name, 0)) : name))
  return `Used by the project${labels.length > 1 ? 's' : ''} ${new Intl.ListFormat('en-GB').format(labels)}.`
}

/** Null until they are known. */
function useNamesOfUses(pending: PendingDeletion | null): string[] | null {
  // The names are kept with the very object they were asked for. A late answer for an earlier
  // deletion therefore fails the comparison below and is not shown for the current one. An equal
  // but new object counts as a new question.
  const [found, setFound] = useState<{ of: PendingDeletion; names: string[] } | null>(null)
  useEffect(() => {
    if (!pending) return
    const search = pending.kind === 'recording' ? pageObjects.appApi?.getRecordingUses(pending.path) : undefined
    // A project, a missing host and a failed search all end in an empty list, so none of them
    // leaves the button disabled for good.
    void Promise.resolve(search).catch(() => undefined).then((answer) => setFound({ of: pending, names: answer?.names ?? [] }))
  }, [pending])
  return found?.of === pending ? found!.names : null
}

export function DeleteDialog({ pending, onDismiss, onDeleted, onFailed }: DeleteDialogProps) {
  const [deleting, setDeleting] = useState(false)
  const uses = useNamesOfUses(pending)
  // Escape, a click outside and Cancel all come through here, and do nothing while a deletion is
  // running.
  const dismiss = () => {
    if (!deleting) onDismiss()
  }
  const remove = async () => {
    if (!pending) return
    setDeleting(true)
    // A rejection is turned into false, so that the lines after it run and the dialog does not
    // stay locked.
    const deleted = await deleteEntry(pending).catch(() => false)
    setDeleting(false)
    onDismiss()
    // The caller has set pending to null by now, but this call still holds the object it began
    // with.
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
                : `${pending.size ? ` (${pending.size})` : ''} and its audio tracks, edits and narration text will be permanently deleted from this computer. This can't be undone.`}
              {uses?.length ? <strong className="mt-2 block font-medium break-words text-foreground">{usesLabel(uses)}</strong> : null}
            </DialogDescription>
          </DialogHeader>
          <DialogFooter>
            <Button variant="outline" onClick={dismiss} disabled={deleting}>Cancel</Button>
            <Button variant="destructive" onClick={() => void remove()} disabled={deleting || !uses}>
              {deleting && <CircleNotchIcon size={16} className="animate-spin" />}
              {deleting ? 'Deleting…' : 'Delete'}
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog.Root>
  )
}
