/*
 * Draws the narration log: step rows that lead into the studio, the captured browser events with
 * their profile, and the issue button. State comes through the hooks of the panel context, which
 * NarrationPanel fills, so the components pass no props down to each other for it. One selected
 * list of events feeds the count, the copy button, the profile and the list, which keeps them in
 * agreement. When that list is empty, the body tells apart loading, unavailable, an older
 * recording and nothing captured.
 */
import { ArrowsClockwiseIcon, MicrophoneStageIcon } from '@phosphor-icons/react'
import { useMemo } from 'react'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { Tip } from '../shell/ui/tip'
import { isOlderRecording, openSteps } from './captured-steps'
import { refreshSteps } from './follow-steps'
import { CopyEventsButton } from './events/copy-events-button'
import { EventList } from './events/event-list'
import { summarizeEventProfiles } from './events/event-profiles'
import { ProfileSummary } from './events/profile-summary'
import { IssueButton } from './issue/issue-button'
import { useFilm, useNarration, useNarrationPanel, useTexts } from './panel-context'
import { StepMark, StepText } from './studio/step-mark'
import { useStepStatuses } from './studio/use-step-statuses'

/** The panel of the rail's "Narration": what happened in the browser, and the way into the studio. */
export function NarrationLog() {
  // Only the step rows are left out while the studio is open. The log itself stays mounted below
  // 1100 pixels too: it turns invisible but keeps its place in the layout.
  const isStudioOpen = useNarration(({ studio }) => studio.isOpen)
  const t = useTexts()
  return (
    // In a small window the open studio lies over it.
    <div className={classes('flex min-h-0 flex-1 flex-col', isStudioOpen && 'max-[1100px]:invisible')}>
      <h2 className="flex items-center gap-2 px-4 pt-3.5 pb-2 text-sm font-semibold"><MicrophoneStageIcon size={16} />{t('title')}</h2>
      {!isStudioOpen && <StepRows />}
      <CapturedSteps />
      <div className="grid gap-2 border-t px-4 py-3"><IssueButton /></div>
    </div>
  )
}

/**
 * Mark, name and text of a row come from the same status object, and its step is also what the
 * studio is opened at.
 */
function StepRows() {
  const { narration } = useNarrationPanel()
  return (
    <div className="grid gap-0.5 px-2.5 pb-3">
      {useStepStatuses().map((status) => (
        <button
          key={status.step} type="button" onClick={() => narration.openStudio(status.step)}
          className="flex h-9 items-center gap-2.5 rounded-lg px-1.5 text-left font-medium transition-colors hover:bg-surface-hover"
        >
          <StepMark {...status} />
          <span className="flex-1">{status.name}</span>
          <StepText {...status} />
        </button>
      ))}
    </div>
  )
}

function CapturedSteps() {
  const { narration } = useNarrationPanel()
  // In milliseconds, as the events count: a film of 40 seconds becomes 40000.
  const filmMs = useFilm(({ timelineDurationSec }) => timelineDurationSec * 1000)
  const { isLoading, isAvailable } = useNarration(({ steps }) => steps)
  const events = useNarration(openSteps)
  // Worked out again only when the selector hands over another array, not on each render.
  const profiles = useMemo(() => summarizeEventProfiles(events), [events])
  const t = useTexts()
  // The order of the checks matters. Loading is shown only while there is nothing to list, so a
  // refresh leaves present events in sight.
  const content = () => {
    if (isLoading && events.length === 0) return <p role="status" className="text-muted-foreground">{t('steps.loading')}</p>
    if (!isAvailable) return <p className="font-medium">{t('steps.restart')}<span className="mt-1 block font-normal text-muted-foreground">{t('steps.restartHint')}</span></p>
    if (events.length === 0) return <NoSteps />
    // At least one event exists from here on, which Math.max needs: without arguments it gives
    // -Infinity. A film length of 0 falls back to the latest event, so steps at 2000 and 9000 give
    // a total of 9000.
    return (
      <>
        <ProfileSummary profiles={profiles} totalMs={filmMs || Math.max(...events.map(({ t: at }) => at))} />
        <EventList events={events} profiles={profiles} />
      </>
    )
  }
  // The heading and the refresh button lie outside content(), so steps can be asked for again in
  // every state.
  return (
    <section aria-label={t('steps.title')} className="flex min-h-0 flex-1 flex-col">
      <div className="flex h-8 items-center gap-1 pr-2.5 pl-4">
        <h3 className="flex flex-1 items-center gap-2 text-[13px] font-semibold">
          {t('steps.title')}
          {events.length > 0 && <span className="rounded-full bg-muted px-2 py-0.5 text-[11px] font-medium text-muted-foreground tabular">{events.length}</span>}
        </h3>
        <CopyEventsButton events={events} />
        <Tip text={t('steps.refresh')}>
          <Button variant="ghost" size="icon" className="size-7" aria-label={t('steps.refresh')} onClick={() => void refreshSteps(narration)}>
            <ArrowsClockwiseIcon size={14} />
          </Button>
        </Tip>
      </div>
      <div tabIndex={-1} className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-4 py-2 outline-none">{content()}</div>
    </section>
  )
}

function NoSteps() {
  const t = useTexts()
  // An empty list does not prove that nothing happened in an older recording, so the instructions
  // for capturing are kept from it.
  const isOlder = useNarration(isOlderRecording)
  if (isOlder) return <p className="text-muted-foreground">{t('steps.older')}</p>
  return (
    <div className="leading-relaxed text-muted-foreground">
      <p className="font-medium text-foreground">{t('steps.none')}</p>
      <p className="mt-2">{t('steps.how')}</p>
      <ol className="mt-1 list-decimal pl-5">
        <li>{t('steps.howLogIn')}</li>
        <li>{t('steps.howRepository')}</li>
        <li>{t('steps.howRecord')}</li>
      </ol>
    </div>
  )
}
