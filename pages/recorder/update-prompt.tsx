// The updater's notice on systems where it has a window of its own.

import { CheckCircleIcon, CircleNotchIcon, DownloadSimpleIcon, WarningCircleIcon, type Icon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import type { UpdatePhase, UpdateToastPayload } from '../../bridge/update-records'
import { pageObjects } from '../shell/page-objects'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { Select } from '../shell/ui/select'
import { progressLabels, updatePromptPrimaryLabel, updatePromptTitle } from './update-prompt-texts'

const POLL_MS = 750
/**
 * Counted from the host's answer, not from the click.
 */
const STARTING_MS = 4000
const HOUR_MS = 3_600_000

/**
 * The values are strings for the select and become numbers again when the reminder is sent.
 * 'Tomorrow' means 24 hours, not the next calendar day.
 */
const reminders = [
  { label: '1 hour', value: String(HOUR_MS) },
  { label: '3 hours', value: String(3 * HOUR_MS) },
  { label: 'Tomorrow', value: String(24 * HOUR_MS) },
  { label: '3 days', value: String(72 * HOUR_MS) },
]

/**
 * Keyed by UpdatePhase, so a phase added there does not compile until it has an icon here.
 */
const phaseIcons: Record<UpdatePhase, { icon: Icon; look: string }> = {
  available: { icon: DownloadSimpleIcon, look: 'text-accent' },
  downloading: { icon: CircleNotchIcon, look: 'animate-spin text-accent' },
  installing: { icon: CircleNotchIcon, look: 'animate-spin text-accent' },
  ready: { icon: CheckCircleIcon, look: 'text-success' },
  error: { icon: WarningCircleIcon, look: 'text-warning' },
}

/** The host tells of each notice; asking as well also finds one from before this page. */
function useNotice(): UpdateToastPayload | null {
  // The identity of this object matters: `Prompt` takes a new object for a new notice and resets
  // the chosen reminder. An equal answer from a poll must therefore leave the old object in place.
  const [notice, setNotice] = useState<UpdateToastPayload | null>(null)
  useEffect(() => {
    const host = pageObjects.appApi
    // The same notice told again changes nothing.
    const take = (next: UpdateToastPayload | null) => setNotice((shown) => JSON.stringify(shown) === JSON.stringify(next) ? shown : next)
    // A failed question is dropped and the notice shown stays; the next poll asks again.
    const ask = () => void host?.getCurrentUpdateToastPayload().then(take, () => {})
    // Without this first question a notice from before the page would wait 750 ms for the timer.
    ask()
    const timer = setInterval(ask, POLL_MS)
    // Told and polled notices go through the same `take`, so whichever arrives last is shown.
    const release = host?.onUpdateToastStateChanged(take)
    return () => {
      clearInterval(timer)
      release?.()
    }
  }, [])
  return notice
}

/**
 * Names what a click has started, for example 'available:install-and-restart'. Progress and detail
 * are left out, so a notice that differs only in those still counts as the same step.
 */
const keyOf = ({ phase, primaryAction }: UpdateToastPayload) => `${phase}:${primaryAction ?? ''}`

/**
 * A retry is decided by the action, whatever the phase. Everything else goes by the phase: 'ready'
 * installs, any other downloads. The installer link never gets here, since `act` deals with it
 * first.
 */
async function runPrimaryAction({ phase, primaryAction }: UpdateToastPayload): Promise<void> {
  const host = pageObjects.appApi
  if (primaryAction === 'retry-check') await host?.checkForAppUpdates()
  else if (phase === 'ready') await host?.installDownloadedUpdate()
  else await host?.downloadAvailableUpdate(true)
}

export function UpdatePrompt() {
  const notice = useNotice()
  // `Prompt` is mounted only while there is a notice, so its state starts afresh after a time
  // without one.
  if (!notice) return <div className="h-full bg-[#0b1220] in-data-[platform=macos]:bg-transparent" />
  return <Prompt notice={notice} />
}

function Prompt({ notice }: { notice: UpdateToastPayload }) {
  const { version, currentVersion, phase, detail, primaryAction, installerUrl, isPreview } = notice
  const [shown, setShown] = useState(notice)
  // A delay of 0 falls back to three hours just as a missing one does.
  const [delay, setDelay] = useState(String(notice.delayMs || 3 * HOUR_MS))
  const [startingKey, setStartingKey] = useState<string | null>(null)
  // Setting state while rendering makes React render again at once, before the old reminder could
  // be seen with the new notice. `setShown` has to be among the calls: it makes the condition
  // false the next time and so ends the loop.
  if (shown !== notice) {
    setShown(notice)
    setDelay(String(notice.delayMs || 3 * HOUR_MS))
    // A click stays marked as starting when the new notice is still at the same phase and action.
    if (startingKey !== keyOf(notice)) setStartingKey(null)
  }
  const starting = startingKey === keyOf(notice)
  // Work under way hides the whole row of buttons, so it can be neither started twice nor put off
  // from here.
  const isWorking = phase === 'downloading' || phase === 'installing'
  const { icon: PhaseIcon, look } = phaseIcons[phase]

  const act = () => {
    // Opening the link starts nothing in the updater, so the button is not put into its starting
    // state.
    if (primaryAction === 'download-installer') {
      if (installerUrl) void pageObjects.appApi?.openExternalUrl(installerUrl)
      return
    }
    // Kept from the moment of the click. When the timer fires, the notice may have moved on and
    // another action may be starting; comparing with this key leaves that one alone.
    const key = keyOf(notice)
    setStartingKey(key)
    // The catch comes before the timer, so that a refused call also frees the button after four
    // seconds. It is needed when the host answers but no new notice follows.
    void runPrimaryAction(notice).catch(() => {}).then(() =>
      setTimeout(() => setStartingKey((current) => current === key ? null : current), STARTING_MS))
  }
  // A preview is only dismissed. A real notice is deferred by the chosen milliseconds, for example
  // 86400000 for 'Tomorrow'.
  const later = () => void (isPreview ? pageObjects.appApi?.dismissUpdateToast() : pageObjects.appApi?.deferDownloadedUpdate(Number(delay)))

  return (
    <main className="flex h-full gap-3.5 bg-popover p-5 text-popover-foreground in-data-[platform=macos]:rounded-2xl in-data-[platform=macos]:border">
      <PhaseIcon size={26} weight={phase === 'ready' || phase === 'error' ? 'fill' : 'regular'} className={classes('mt-0.5 shrink-0', look)} />
      <div className="flex min-w-0 flex-1 flex-col">
        <h1 className="flex items-center gap-2 text-[15px] font-semibold tracking-tight">
          {updatePromptTitle(notice)}
          {isPreview && <span className="rounded-md bg-muted px-1.5 py-0.5 text-[11px] font-medium text-muted-foreground">Dev</span>}
        </h1>
        {!isPreview && currentVersion !== version && (
          <p className="mt-0.5 text-xs whitespace-pre tabular-nums">
            <span className="text-muted-foreground">{currentVersion}</span>{'  →  '}{version}
          </p>
        )}
        <p className="mt-2 line-clamp-4 leading-relaxed text-muted-foreground" title={detail}>{detail}</p>
        {phase === 'downloading' && <Progress notice={notice} />}
        {!isWorking && (
          <div className="mt-auto flex items-center gap-2 pt-3">
            <Button disabled={starting} onClick={act}>
              {starting && <CircleNotchIcon size={15} className="animate-spin" />}
              {starting ? 'Starting…' : updatePromptPrimaryLabel(notice)}
            </Button>
            <span className="flex-1" />
            {primaryAction !== 'download-installer' && (
              <Select label="Remind me in" value={delay} options={reminders} className="w-28" onChange={setDelay} />
            )}
            <Button variant="ghost" onClick={later}>Later</Button>
          </div>
        )}
      </div>
    </main>
  )
}

function Progress({ notice }: { notice: UpdateToastPayload }) {
  // Kept whole and between 0 and 100 for both the bar and the text: 40.4 gives 40, 130 gives 100,
  // and a missing value gives 0.
  const percent = Math.min(100, Math.max(0, Math.round(notice.progressPercent ?? 0)))
  return (
    <div className="mt-4">
      <div role="progressbar" aria-valuenow={percent} aria-label="Download" className="h-1.5 overflow-hidden rounded-full bg-muted">
        <div className="h-full rounded-full bg-accent transition-[width] duration-300" style={{ width: `${percent}%` }} />
      </div>
      <p className="mt-2 flex flex-wrap gap-x-4 text-xs text-muted-foreground tabular-nums">
        <span>{percent}% complete</span>
        {progressLabels(notice).map((label) => <span key={label}>{label}</span>)}
      </p>
    </div>
  )
}
