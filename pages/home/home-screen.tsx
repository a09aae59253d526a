// The first window: what was recorded and made so far, and the way to the next recording.

import { ArrowsClockwiseIcon, RecordIcon } from '@phosphor-icons/react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { toast } from 'sonner'
import { AccountMenu } from '../account/account-menu'
import { pageObjects } from '../shell/page-objects'
import { restWhile } from '../shell/rest-while'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { Skeleton } from '../shell/ui/skeleton'
import { fileSizeLabel } from './library/labels'
import { describeError } from '../shell/describe-error'
import { HomeReportBugButton } from './home-report-bug-button'
import { ConnectionStatus } from './connection-status'
import { DeleteDialog, type PendingDeletion } from './delete-dialog'
import { EmptyLibrary } from './empty-library'
import { MissingFolder } from './missing-folder'
import { ProjectCard } from './project-card'
import { RecordingCard } from './recording-card'
import { BrowserExtensionSetup } from './browser-extension-setup'
import { useUpdateStatus } from './update-status'
import { useLibrary, type Library } from './use-library'
import { useDurations, useThumbnails } from './use-recording-details'

/**
 * The ways out of Home run through here. A rejection ends as a toast, so callers neither wait nor
 * catch: when the editor cannot be opened because "The disk is full.", that is the text shown.
 */
const leave = (open: () => Promise<unknown>) => void restWhile(open).catch((error: unknown) => toast.error(describeError(error)))

/** Opens the editor once the host has what it is to show; says why when it has not. */
const openInEditor = (choose: () => Promise<{ success: boolean; canceled?: boolean; message?: string; error?: string }> | undefined) => leave(async () => {
  // The host has to know what to show before the window changes, so the editor is opened only
  // after a successful answer.
  const answer = await choose()
  // Without a host there is no answer and nothing happens. Canceling is the user's own choice and
  // stays silent. Otherwise message goes before error, and the fixed sentence is for an answer
  // that has neither.
  if (answer?.success) await pageObjects.appApi?.switchToEditor()
  else if (answer && !answer.canceled) toast.error(answer.message ?? answer.error ?? 'This could not be opened.')
})

/**
 * Both pass a function and not a promise, so that the host is called inside leave, where a failure
 * is caught.
 */
const openProject = (path: string) => openInEditor(() => pageObjects.appApi?.openProjectFileAtPath(path))
const openRecording = (path: string) => openInEditor(() => pageObjects.appApi?.setCurrentVideoPath(path))
/**
 * A click's detail counts the presses of the pointer and is 0 when the button was pressed by
 * keyboard, so the recorder is told true for Enter and false for a mouse click.
 */
const newRecording = ({ detail }: { detail: number }) => leave(async () => pageObjects.appApi?.openRecorder(detail === 0))

/** The keyboard, which was on a card that goes, goes on with the next one. */
function useForgetting(library: Library | null, forget: (path: string) => void): (path: string) => void {
  // A ref and not state: it is set while the old cards are still on the page and read after the
  // new ones are drawn, and setting it must not draw anything itself.
  const next = useRef<HTMLElement>(null)
  // Runs after each change of the library. The ref is emptied at once, so that a later refresh
  // does not pull the focus away from where the user has gone since.
  useEffect(() => {
    next.current?.focus()
    next.current = null
  }, [library])
  return (path) => {
    // The place in the two lists is used as the place among the cards on the page. This holds only
    // while projects are drawn before recordings, and each entry has exactly one element with
    // data-card. The library cannot be null here, since a deletion starts from a card that is
    // shown.
    const place = [...library!.projects, ...library!.recordings].findIndex((entry) => entry.path === path)
    const cards = document.querySelectorAll<HTMLElement>('[data-card]')
    // With three cards, deleting the one at place 1 picks place 2. With two left, deleting the one
    // at place 1 finds nothing at 2 and picks 0. The last remaining card leaves null, and the
    // focus is not moved.
    next.current = cards[place + 1] ?? cards[place - 1] ?? null
    // Has to come last: it changes the library, after which the deleted card is gone and the
    // places no longer match.
    forget(path)
  }
}

/**
 * The library is null until it has been read, and placeholders are shown meanwhile. After that
 * comes either the invitation to record or the lists. Cards only ask for a deletion; the dialog
 * carries it out, and its success goes to forgetDeleted while a failure reads the lists anew.
 */
export function HomeScreen() {
  const { library, refreshing, refresh, forget } = useLibrary()
  const { version, pill } = useUpdateStatus()
  // Pictures and lengths are looked up by path apart from the list itself, so a card can be drawn
  // before they are known.
  const thumbnails = useThumbnails(library?.recordings)
  const durations = useDurations(library?.recordings)
  // Null keeps the dialog closed. Cards of both kinds share this one state, so there is one
  // question at a time. The object stays the same between renders, which the dialog relies on to
  // match its search for uses.
  const [pendingDeletion, setPendingDeletion] = useState<PendingDeletion | null>(null)
  const forgetDeleted = useForgetting(library, forget)
  // A missing folder does not count as empty, or the invitation to record would hide the notice
  // about it. While loading this is false too, so the header keeps its record button, which goes
  // only when the empty page brings its own.
  const isEmpty = library !== null && !library.projects.length && !library.recordings.length && !library.missingFolder
  return (
    <div className="flex h-full flex-col">
      <header data-window-drag className="flex h-14 shrink-0 items-center gap-2 border-b bg-surface pr-4 pl-5 in-data-[platform=macos]:pl-22">
        <img src="./app-icons/tavrix-64.png" alt="" title="Tavrix" className="size-7" />
        <span className="text-[15px] font-semibold tracking-tight">Tavrix</span>
        {version}
        <ConnectionStatus />
        <span className="flex-1" />
        {pill}
        {!isEmpty && (
          <Button onClick={newRecording}>
            <RecordIcon size={16} weight="fill" />
            New Recording
          </Button>
        )}
        <Button variant="ghost" size="icon" title="Refresh recordings" aria-label="Refresh recordings" disabled={refreshing} onClick={() => void refresh()}>
          <ArrowsClockwiseIcon size={18} className={classes(refreshing && 'animate-spin')} />
        </Button>
        <HomeReportBugButton />
        <AccountMenu size="icon" />
      </header>

      <main className="min-h-0 flex-1 overflow-y-auto">
        {!library && <LoadingLibrary />}
        {isEmpty && <EmptyLibrary onRecord={newRecording} />}
        {library && !isEmpty && (
          <div className="mx-auto flex max-w-[1400px] flex-col gap-9 px-7 py-7">
            <BrowserExtensionSetup variant="banner" />
            {library.missingFolder && <MissingFolder path={library.missingFolder} onChosen={() => void refresh()} />}
            {library.projects.length > 0 && (
              <Section title="Projects" columns="grid-cols-[repeat(auto-fill,minmax(180px,1fr))]">
                {library.projects.map((project) => (
                  <ProjectCard
                    key={project.path}
                    project={project}
                    onOpen={() => openProject(project.path)}
                    onDelete={() => setPendingDeletion({ kind: 'project', path: project.path, name: project.name })}
                  />
                ))}
              </Section>
            )}
            {library.recordings.length > 0 && (
              <Section title={library.projects.length ? 'Recordings' : undefined} columns="grid-cols-[repeat(auto-fill,minmax(160px,1fr))]">
                {library.recordings.map((recording) => (
                  <RecordingCard
                    key={recording.path}
                    recording={recording}
                    thumbnailPath={thumbnails.get(recording.path)}
                    durationSec={durations.get(recording.path)}
                    onOpen={() => openRecording(recording.path)}
                    onDelete={(title) => setPendingDeletion({ kind: 'recording', path: recording.path, name: title, size: fileSizeLabel(recording.sizeBytes) })}
                  />
                ))}
              </Section>
            )}
            {library.recordings.length > 0 && (
              <p className="-mt-3 text-xs text-muted-foreground">
                Recordings that nobody has edited are deleted after two weeks, or once there are 20 newer ones.
              </p>
            )}
          </div>
        )}
      </main>

      <DeleteDialog pending={pendingDeletion} onDismiss={() => setPendingDeletion(null)} onDeleted={forgetDeleted} onFailed={() => void refresh()} />
    </div>
  )
}

/**
 * Without a title there is no heading, but screen readers still hear the section called
 * Recordings. That is the case when there are no projects to tell the recordings from.
 */
function Section({ title, columns, children }: { title?: string; columns: string; children: ReactNode }) {
  return (
    <section aria-label={title ?? 'Recordings'}>
      {title && <h2 className="mb-3.5 text-[15px] font-semibold tracking-tight">{title}</h2>}
      <div className={classes('grid gap-x-4 gap-y-5', columns)}>{children}</div>
    </section>
  )
}

/**
 * Six tiles in the same kind of grid as the cards. Only the first has a label, so that the wait is
 * named once and not six times.
 */
function LoadingLibrary() {
  return (
    <div role="status" className="mx-auto grid max-w-[1400px] grid-cols-[repeat(auto-fill,minmax(180px,1fr))] gap-4 px-7 py-7">
      <Skeleton label="Loading…" className="aspect-[16/10] rounded-xl" />
      {Array.from({ length: 5 }, (_, place) => <Skeleton key={place} className="aspect-[16/10] rounded-xl" />)}
    </div>
  )
}
