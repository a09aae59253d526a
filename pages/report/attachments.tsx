/*
 * Draws the attachments of the plain form: screenshots that can be viewed, annotated and removed,
 * other files with name and size, and a zone for adding more. The lists come from the sheet and
 * the changes go straight back to it, with no conversation in between as in the assistant's row.
 * The drop zone alone keeps local state, namely whether something is being dragged over it.
 */
import { FileIcon, PencilSimpleIcon, XIcon } from '@phosphor-icons/react'
import { useRef, useState, type DragEvent, type ReactNode } from 'react'
import { classes } from '../shell/ui/classes'
import { FilePicker } from './file-picker'
import { LeftOutFiles } from './left-out-files'
import { useReport, type ReportSheet } from './report-sheet'
import { textAttachmentExtensions } from './text-attachments'

/**
 * Wider than the assistant's list, because here a file only has to go with the report and need not
 * be readable as text. It is given to the picker only, and dropped files don't pass through it.
 */
const acceptedFiles = ['image/*', ...textAttachmentExtensions, '.pdf', '.doc', '.docx', '.xls', '.xlsx', '.zip'].join()

/** Pictures and files that go with the report. */
export function Attachments({ sheet }: { sheet: ReportSheet }) {
  const screenshots = useReport(sheet, (state) => state.screenshots)
  const files = useReport(sheet, (state) => state.files)
  // While a capture runs, a placeholder stands before the pictures, even if there are none yet,
  // and the drop zone uses its short wording as if something were attached.
  const isCapturing = useReport(sheet, (state) => state.isCapturing)
  const count = screenshots.length + files.length

  // Positions can serve as keys because the items hold no state of their own. The picture's empty
  // `alt` avoids a second announcement, as the button around it has a label. Sizes are rounded to
  // units of 1024 bytes, so 1,536 bytes reads "2 KB".
  return (
    <section className="grid gap-2">
      <h3 className="text-xs font-medium text-muted-foreground">Attachments{count > 0 && ` (${count})`}</h3>
      {(isCapturing || screenshots.length > 0) && (
        <div className="flex flex-wrap gap-2">
          {isCapturing && (
            <div
              role="status"
              aria-label="Capturing screenshot"
              title="Capturing a screenshot of the page…"
              className="grid size-18 animate-pulse place-items-center rounded-lg border bg-muted text-xs text-muted-foreground"
            >
              Capturing…
            </div>
          )}
          {screenshots.map((screenshot, index) => (
            <div key={index} className="relative size-18">
              <button type="button" aria-label={`View screenshot ${index + 1}`} onClick={() => sheet.openPreview(screenshot)} className="size-full overflow-hidden rounded-lg border">
                <img src={screenshot.dataUrl} alt="" className="size-full object-cover object-top" />
              </button>
              <Corner name={`Remove screenshot ${index + 1}`} className="-top-1.5 -right-1.5" onClick={() => sheet.removeScreenshot(screenshot)}>
                <XIcon size={11} weight="bold" />
              </Corner>
              <Corner name={`Annotate screenshot ${index + 1}`} title="Annotate" className="right-1 bottom-1" onClick={() => sheet.annotate(screenshot)}>
                <PencilSimpleIcon size={12} />
              </Corner>
            </div>
          ))}
        </div>
      )}
      {files.length > 0 && (
        <ul className="grid gap-1">
          {files.map((file, index) => (
            <li key={index} className="flex h-8 items-center gap-2 rounded-lg bg-muted pr-1 pl-2.5">
              <FileIcon size={15} className="shrink-0 text-muted-foreground" />
              <span title={file.name} className="min-w-0 flex-1 truncate">{file.name}</span>
              <span className="tabular text-xs text-muted-foreground">{Math.round(file.size / 1024)} KB</span>
              <button
                type="button"
                aria-label={`Remove ${file.name}`}
                onClick={() => sheet.removeFile(file)}
                className="grid size-6 place-items-center rounded-md text-muted-foreground hover:text-foreground"
              >
                <XIcon size={12} weight="bold" />
              </button>
            </li>
          ))}
        </ul>
      )}
      <LeftOutFiles sheet={sheet} />
      <DropZone isEmpty={count === 0 && !isCapturing} onFiles={(added) => void sheet.addFiles(added)} />
    </section>
  )
}

/**
 * Positioned absolutely, so the parent has to be `relative`, as the screenshot's box is. It sits
 * beside the preview button and not within it, since HTML allows no button inside another. Without
 * a `title` the label is used for the hover text too.
 */
function Corner({ name, title, className, onClick, children }: { name: string; title?: string; className: string; onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      aria-label={name}
      title={title ?? name}
      onClick={onClick}
      className={classes('absolute grid size-5 place-items-center rounded-full border bg-popover text-foreground shadow-low hover:bg-muted', className)}
    >
      {children}
    </button>
  )
}

/**
 * Takes any iterable of files, because a drop delivers a `FileList`, which is not an array.
 */
function DropZone({ isEmpty, onFiles }: { isEmpty: boolean; onFiles: (files: Iterable<File>) => void }) {
  const picker = useRef<HTMLInputElement>(null)
  const [isOver, setIsOver] = useState(false)
  // Returns a handler for entering or leaving. Cancelling the dragover event is what tells the
  // browser that a drop is allowed here, and without it the drop handler would not run.
  const over = (isIn: boolean) => (event: DragEvent) => {
    event.preventDefault()
    setIsOver(isIn)
  }
  // The children ignore the pointer. Otherwise moving from the button's edge onto its text would
  // fire a dragleave and make the highlight flicker.
  return (
    <>
      <button
        type="button"
        onClick={() => picker.current?.click()}
        onDragOver={over(true)}
        onDragLeave={over(false)}
        onDrop={(event) => {
          // No dragleave follows a drop, so the highlight has to be cleared here. The same call
          // keeps the browser from opening the dropped file in place of the page.
          over(false)(event)
          onFiles(event.dataTransfer.files)
        }}
        className={classes(
          'grid gap-0.5 rounded-lg border border-dashed border-border-strong px-3 py-2.5 text-center text-xs text-muted-foreground transition-colors hover:bg-muted *:pointer-events-none',
          isOver && 'border-accent bg-accent-soft text-foreground',
        )}
      >
        {isOver ? <span>Drop to attach</span> : isEmpty
          ? (
              <>
                <span className="font-medium text-foreground">Add screenshots or files</span>
                <span>Images, PDF, DOC, XLS · Drag & drop · Paste ⌘V / Ctrl+V · Click to browse</span>
              </>
            )
          : <span>+ Add more · Drag & drop · Paste</span>}
      </button>
      <FilePicker ref={picker} accept={acceptedFiles} onFiles={onFiles} />
    </>
  )
}
