// The recording bar: everything for the next take while idle, its controls while it runs.

import { CircleNotchIcon, DotsSixVerticalIcon, HouseIcon } from '@phosphor-icons/react'
import { useEffect, useState, type RefObject } from 'react'
import { toast } from 'sonner'
import { fileSizeLabel } from '../../home/library/labels'
import { useScopedTranslator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { classes } from '../../shell/ui/classes'
import { whenState } from '../../shell/when-state'
import { preparePermissions } from '../take/permissions'
import { isFinishing, isPaused, isRunning } from '../take/recorder-phase'
import type { RecorderMessages } from '../take/recorder-messages'
import { useScreenRecorder } from '../take/use-screen-recorder'
import type { ControlsProps } from './device-buttons'
import { BarButton } from './bar-button'
import { FloatingCamera } from './floating-camera'
import { useHudPlace } from './hud-place'
import { IdleControls } from './idle-controls'
import { showNotice } from './notice'
import { DeleteQuestion, formatTime, RecordingControls } from './recording-controls'
import { useBrowserSession } from './use-browser-session'
import { useDragWithinWindow } from './use-drag-within-window'
import { useElapsedSeconds } from './use-elapsed-seconds'
import { useRemoteRecord } from './use-remote-record'
import { useTakeWriting } from './use-take-writing'

/**
 * Outside the component, so that useScreenRecorder is handed the same object at every render. What
 * a toast returns is dropped, while alert hands its caller whatever showNotice gives.
 */
const messages: RecorderMessages = {
  alert: showNotice,
  toast: (kind, text, options) => void toast[kind](text, options),
}

/** As long as the theme's animations of what leaves. */
const leaveMs = 160

export type BarLayout = 'idle' | 'recording' | 'finalizing'

/**
 * The recorder's phase decides the layout: finishing is asked first, then running, and whatever is
 * neither counts as idle. The parent hears of a new layout at once, while the bar's own content
 * lags behind until the old one has faded.
 */
export function HudLaunchBar({ barRef, onLayout }: { barRef: RefObject<HTMLDivElement | null>; onLayout: (layout: BarLayout) => void }) {
  const [recorder, state] = useScreenRecorder(messages)
  const { cut } = useHudPlace()
  const startDrag = useDragWithinWindow(barRef)
  // Kept here and not in IdleControls, which unmounts during a take: the user's choice is still
  // there when the bar is idle again.
  const [floatingCamera, setFloatingCamera] = useState(true)
  const recording = isRunning(state.phase)
  const layout: BarLayout = isFinishing(state.phase) ? 'finalizing' : recording ? 'recording' : 'idle'

  useBrowserSession(recorder)
  useRemoteRecord(recorder)
  // The parent must pass a function that keeps its identity, as a state setter does; a new one at
  // each render would run this every time.
  useEffect(() => onLayout(layout), [layout, onLayout])
  useEffect(() => {
    // preparePermissions needs the platform's name first. Without a host the whole chain is
    // skipped, and a failure goes unreported.
    const host = pageObjects.appApi
    void host?.getPlatform().then((platform) => preparePermissions(host, platform, (text) => void showNotice(text), { startup: true })).catch(() => {})
  }, [])

  const { shown, leaving } = useChange(layout)
  // A window cut to its outline shows no more than that: nothing may move beyond it.
  const movement = cut ? ['animate-fade-in', 'animate-fade-out'] : ['animate-enter', 'animate-leave']
  const bar = (
    <div ref={barRef} data-hud-piece className={classes('relative flex h-[54px] w-max max-w-full items-center rounded-[18px] border bg-popover px-2', !cut && 'shadow-high')}>
      <span
        data-window-drag={cut || undefined}
        onPointerDown={cut ? undefined : startDrag}
        className="-ml-1 grid h-9 w-5 cursor-grab place-items-center text-faint-foreground active:cursor-grabbing"
      >
        <DotsSixVerticalIcon size={18} weight="bold" />
      </span>
      <div key={shown} className={classes('flex min-w-0 items-center gap-0.5', movement[Number(leaving)])}>
        {shown === 'idle' && <IdleControls recorder={recorder} state={state} floatingCamera={floatingCamera} onFloatingCamera={setFloatingCamera} />}
        {shown === 'recording' && <TakeControls recorder={recorder} state={state} />}
        {shown === 'finalizing' && <Preparing />}
      </div>
    </div>
  )
  // In a cut window the camera is left out, whatever the user has chosen. Elsewhere it depends on
  // the webcam settings and not on the layout, so the start of a take does not remove it.
  return (
    <>
      {bar}
      {!cut && state.webcamEnabled && floatingCamera && <FloatingCamera deviceId={state.webcamDeviceId} />}
    </>
  )
}

/** Lets the old content leave before the new one comes. */
function useChange(layout: BarLayout): { shown: BarLayout; leaving: boolean } {
  const [shown, setShown] = useState(layout)
  const leaving = shown !== layout
  // From idle to recording, shown stays idle with leaving true for 160 ms, then both agree. A
  // layout that changes back in that time clears the timer and the old content stays; a third one
  // starts the wait anew, and the second is never shown.
  useEffect(() => {
    if (!leaving) return
    const timer = setTimeout(() => setShown(layout), leaveMs)
    return () => clearTimeout(timer)
  }, [leaving, layout])
  return { shown, leaving }
}

/** So much is recorded again sooner than a question is answered. */
const unaskedSeconds = 5

function TakeControls({ recorder, state }: ControlsProps) {
  const elapsed = useElapsedSeconds(state.clock)
  const paused = isPaused(state.phase)
  const log = (request: string) => pageObjects.wrenlow?.logRecording(`${request} (elapsed ${formatTime(elapsed)})`)
  // Null while nothing is asked. resumes remembers whether the take was running when Cancel was
  // pressed, since the phase has moved on by the time of the answer.
  const [question, setQuestion] = useState<{ resumes: boolean } | null>(null)
  const discard = () => {
    log('Cancel requested: HUD Cancel button')
    recorder?.send('cancel')
  }
  if (question) {
    // A take that was paused before the question stays paused when it is kept: resumes is false
    // and nothing is sent.
    const answer = (deletes: boolean) => {
      setQuestion(null)
      if (deletes) discard()
      // The pause may still be on its way: the second press of a double click on Cancel is already this one.
      else if (question.resumes && recorder) void whenState(recorder.state, ({ phase }) => phase !== 'pausing').then(() => recorder.send('resume'))
    }
    return <DeleteQuestion elapsed={elapsed} onAnswer={answer} />
  }
  return (
    <RecordingControls
      paused={paused}
      microphoneEnabled={state.microphoneEnabled && !state.microphoneIsMissing}
      elapsed={elapsed}
      onPauseResume={() => recorder?.send(paused ? 'resume' : 'pause')}
      onStopRecording={() => {
        log('Stop requested: HUD Stop button')
        recorder?.send('stop')
      }}
      onHideHud={() => pageObjects.appApi?.hudOverlayHide()}
      onCancelRecording={() => {
        // At 5 seconds or less the take goes at once; at 6 the question comes.
        if (elapsed <= unaskedSeconds) return discard()
        // paused still holds the value from before the request below, so a running take gives
        // resumes true.
        setQuestion({ resumes: !paused })
        recorder?.send('pause')
      }}
    />
  )
}

function Preparing() {
  const t = useScopedTranslator('launch')
  const writing = useTakeWriting()
  // With nothing being written this stays empty and the usual subtitle shows instead. A writing
  // that stands still is told as such, in place of the size that is left.
  const waitsFor = writing && (writing.standsStill ? t('recording.writingStandsStill') : t('recording.writingLeft', undefined, { size: fileSizeLabel(writing.restBytes) }))
  return (
    <div role="status" className="flex items-center gap-3 px-2 pr-4">
      <CircleNotchIcon size={22} className="animate-spin text-accent-text" />
      <div className="leading-tight">
        <p className="font-semibold">{t(writing ? 'recording.writing' : 'recording.preparing')}</p>
        <p className="mt-0.5 text-xs text-muted-foreground">{waitsFor ?? t('recording.preparingSubtitle')}</p>
      </div>
      {writing && (
        <BarButton label={t('recording.backToHome')} onClick={() => void pageObjects.appApi?.openHome()}>
          <HouseIcon size={18} />
        </BarButton>
      )}
    </div>
  )
}
