/*
 * Shows what is attached to the report as thumbnails and chips, marks which of them the assistant
 * reads, and lets the reporter add or remove some. The lists come from the sheet's store, but
 * additions and removals go through the conversation, which stops a running countdown and logs the
 * change before the sheet gets it. The marks come from the same selection functions that build a
 * request, so what is framed as read here is what the next message would carry.
 */
import { FileTextIcon, PlusIcon, XIcon } from '@phosphor-icons/react'
import { useMemo, useRef } from 'react'
import { classes } from '../../shell/ui/classes'
import { FilePicker } from '../file-picker'
import { LeftOutFiles } from '../left-out-files'
import { useReport, type ReportAttachmentFile, type ReportSheet, type Screenshot } from '../report-sheet'
import { isTextAttachment, textAttachmentExtensions } from '../text-attachments'
import type { Conversation } from './conversation'
import { keepRecentScreenshots, selectReadableFiles } from './readable-attachments'

/**
 * Narrower than the list in the plain form, which also offers PDF, Office and zip files. The
 * sheet's files can therefore hold kinds the assistant can't read, and the chip has a wording for
 * them.
 */
const acceptedFiles = ['image/*', ...textAttachmentExtensions].join()

/** What goes with the report, and how much of it the assistant reads. */
export function AttachmentRow({ sheet, conversation }: { sheet: ReportSheet; conversation: Conversation }) {
  const screenshots = useReport(sheet, (state) => state.screenshots)
  const files = useReport(sheet, (state) => state.files)
  // The selection returns the very objects it was given, so `includes` below can compare by
  // identity. Of five small images the newest three are kept, and the row says "3 of 5 read".
  const seen = useMemo(() => keepRecentScreenshots(screenshots), [screenshots])
  // Selecting decodes the beginning of each text file, so it is repeated only when the list of
  // files changes. The wrapper with the decoded text is dropped, because the chips are matched by
  // the file object itself.
  const read = useMemo(() => selectReadableFiles(files).map(({ file }) => file), [files])
  return (
    <div className="grid gap-1.5">
      {/* Many of them leave room for the talk. The space above and beside is for their corners. */}
      <div className="-mt-1.5 -mr-1.5 flex max-h-27 flex-wrap items-center gap-2 overflow-y-auto pt-1.5 pr-1.5">
        {screenshots.map((screenshot, index) => (
          <AttachedImageThumb key={index} image={screenshot} name={`Remove image ${index + 1}`} isRead={seen.includes(screenshot)} onRemove={() => conversation.removeImage(screenshot)} />
        ))}
        {files.map((file, index) => (
          <AttachedFileChip key={index} file={file} isRead={read.includes(file)} onRemove={() => conversation.removeFile(file, read.includes(file))} />
        ))}
        <AddControl onFiles={(picked) => conversation.addFiles(picked)} />
        {seen.length < screenshots.length && <span className="text-xs text-muted-foreground">{seen.length} of {screenshots.length} read</span>}
      </div>
      <LeftOutFiles sheet={sheet} />
    </div>
  )
}

interface AttachedImageThumbProps { image: Screenshot; name: string; isRead: boolean; onRemove: () => void }

function AttachedImageThumb({ image, name, isRead, onRemove }: AttachedImageThumbProps) {
  return (
    <span className="relative size-10">
      <img
        src={image.dataUrl}
        alt={isRead ? 'Attached image the assistant reads' : 'Attached image'}
        className={classes('size-full rounded-lg border object-cover object-top', isRead ? 'border-accent' : 'opacity-45')}
      />
      <RemoveControl title="Remove this image" name={name} className="absolute -top-1.5 -right-1.5" onClick={onRemove} />
    </span>
  )
}

function AttachedFileChip({ file, isRead, onRemove }: { file: ReportAttachmentFile; isRead: boolean; onRemove: () => void }) {
  // The name is looked at only for a file that is not read, to tell a text file that was left out
  // from a kind that is never decoded.
  const reason = isRead
    ? 'the assistant reads this file'
    : isTextAttachment(file.name)
      ? 'attached, but more than one message can carry, so the assistant is not reading it'
      : "attached to the report — the assistant can't read this kind of file"
  // The dimming of an unread file skips direct children that are buttons, so the remove control
  // keeps its full strength.
  return (
    <span
      title={`${file.name} — ${reason}`}
      className={classes('flex h-10 max-w-[170px] items-center gap-1.5 rounded-lg border pr-1.5 pl-2', isRead ? 'border-accent' : '*:not-[button]:opacity-55')}
    >
      <FileTextIcon size={15} className="shrink-0" />
      <span className="truncate text-xs">{file.name}</span>
      <RemoveControl title="Remove this file" name={`Remove file ${file.name}`} onClick={onRemove} />
    </span>
  )
}

/**
 * `title` is the same hover text for every item, while `name` becomes the accessible label and
 * tells one item from the next.
 */
function RemoveControl({ title, name, className, onClick }: { title: string; name: string; className?: string; onClick: () => void }) {
  return (
    <button
      type="button"
      title={title}
      aria-label={name}
      onClick={onClick}
      className={classes('grid size-4.5 shrink-0 place-items-center rounded-full bg-destructive text-destructive-foreground hover:bg-destructive-hover', className)}
    >
      <XIcon size={10} weight="bold" />
    </button>
  )
}

const ADD = 'Attach an image or a file (html, json, log…) — or paste one'

/**
 * The styled button opens the file dialog by clicking the input that the ref points to.
 */
function AddControl({ onFiles }: { onFiles: (files: File[]) => void }) {
  const picker = useRef<HTMLInputElement>(null)
  return (
    <>
      <button
        type="button"
        title={ADD}
        aria-label={ADD}
        onClick={() => picker.current?.click()}
        className="grid size-10 place-items-center rounded-lg border border-dashed border-border-strong text-muted-foreground transition-colors hover:border-accent hover:text-foreground"
      >
        <PlusIcon size={15} />
      </button>
      <FilePicker ref={picker} accept={acceptedFiles} onFiles={onFiles} />
    </>
  )
}
