// The recording bar: everything for the next take while idle, its controls while it runs.

import {
  CircleNotchIcon, DotsSixVerticalIcon, DotsThreeIcon, HouseIcon, MicrophoneIcon, MicrophoneSlashIcon, MinusIcon, RecordIcon, TimerIcon, VideoCameraIcon,
  VideoCameraSlashIcon, XIcon,
} from '@phosphor-icons/react'
import { useEffect, useState, type RefObject } from 'react'
import { toast } from 'sonner'
import { useScopedTranslator } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { pickInput, useInputDevices } from '../devices/input-devices'
import { ProjectsList } from '../../library/projects-list'
import { choiceIsTheSystems } from '../source/system-picker'
import { preparePermissions } from '../take/permissions'
import { isFinishing, isPaused, isRunning } from '../take/recorder-phase'
import { useScreenRecorder } from '../take/use-screen-recorder'
import type { RecorderMessages, ScreenRecorder, ScreenRecorderState } from '../take/screen-recorder'
import { BarButton } from './bar-button'
import { BarSeparator } from './bar-separator'
import { CountdownDelayPopover } from './countdown-delay-popover'
import { FloatingCamera } from './floating-camera'
import { HudHeading, HudPopover } from './hud-popover'
import { useHudPlace } from './hud-window'
import { MicrophonePopover } from './microphone-popover'
import { HudMoreMenu } from './more-menu'
import { showNotice } from './notice'
import { useLaunchPopoverCoordinator } from './popover-coordinator'
import { formatTime, RecordingControls } from './recording-controls'
import { HudSourcesPopover } from './sources-popover'
import { useBrowserSession } from './use-browser-session'
import { useCameraPreview } from './use-camera-preview'
import { useDragWithinWindow } from './use-drag-within-window'
import { useElapsedSeconds } from './use-elapsed-seconds'
import { useHudEnvironment } from './use-hud-environment'
import { useHudLibrary } from './use-hud-library'
import { useRemoteRecord } from './use-remote-record'
import { useSelectedSource } from './use-selected-source'
import { WebcamPopover } from './webcam-popover'

const messages: RecorderMessages = {
  alert: showNotice,
  toast: (kind, text, options) => void toast[kind](text, options),
}

/** As long as the theme's animations of what leaves. */
const leaveMs = 160

export type BarLayout = 'idle' | 'recording' | 'finalizing'

export function HudLaunchBar({ barRef, onLayout }: { barRef: RefObject<HTMLDivElement | null>; onLayout: (layout: BarLayout) => void }) {
  const [recorder, state] = useScreenRecorder(messages)
  const { cut } = useHudPlace()
  const startDrag = useDragWithinWindow(barRef)
  const [floatingCamera, setFloatingCamera] = useState(true)
  const recording = isRunning(state.phase)
  const layout: BarLayout = isFinishing(state.phase) ? 'finalizing' : recording ? 'recording' : 'idle'

  useBrowserSession(state.phase)
  useRemoteRecord(recording, () => recorder?.toggle())
  useEffect(() => onLayout(layout), [layout, onLayout])
  useEffect(() => {
    const host = window.appApi
    void host?.getPlatform().then((platform) => preparePermissions(host, platform, (text) => void showNotice(text), { startup: true })).catch(() => {})
  }, [])

  const { shown, leaving } = useChange(layout)
  const bar = (
    <div ref={barRef} data-hud-piece className={classes('relative flex h-[54px] w-max items-center rounded-[18px] border bg-popover px-2', !cut && 'shadow-high')}>
      <span
        data-window-drag={cut || undefined}
        onPointerDown={cut ? undefined : startDrag}
        className="-ml-1 grid h-9 w-5 cursor-grab place-items-center text-faint-foreground active:cursor-grabbing"
      >
        <DotsSixVerticalIcon size={18} weight="bold" />
      </span>
      <div
        key={shown}
        // A window cut to its outline shows no more than that: nothing may move beyond it.
        className={classes('flex items-center gap-0.5', cut ? (leaving ? 'animate-fade-out' : 'animate-fade-in') : leaving ? 'animate-leave' : 'animate-enter')}
      >
        {shown === 'idle' && <IdleControls recorder={recorder} state={state} floatingCamera={floatingCamera} onFloatingCamera={setFloatingCamera} />}
        {shown === 'recording' && <TakeControls recorder={recorder} state={state} />}
        {shown === 'finalizing' && <Preparing />}
      </div>
    </div>
  )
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
  useEffect(() => {
    if (!leaving) return
    const timer = setTimeout(() => setShown(layout), leaveMs)
    return () => clearTimeout(timer)
  }, [leaving, layout])
  return { shown, leaving }
}

interface ControlsProps { recorder: ScreenRecorder | null; state: ScreenRecorderState }
interface CameraProps {
  /** The wish for the camera's picture beside the bar. */
  floatingCamera: boolean
  onFloatingCamera: (wanted: boolean) => void
}

function IdleControls({ recorder, state, ...camera }: ControlsProps & CameraProps) {
  const t = useScopedTranslator('launch')
  const coordinator = useLaunchPopoverCoordinator()
  const environment = useHudEnvironment()
  const library = useHudLibrary()
  const [sourceName, selectSource] = useSelectedSource()
  const [systemPicks, setSystemPicks] = useState(false)
  const busy = state.phase !== 'idle'

  useEffect(() => {
    if (environment.platform === 'linux') void choiceIsTheSystems(window.appApi!).then(setSystemPicks)
  }, [environment.platform])

  const record = () => {
    if (sourceName || systemPicks) recorder?.toggle()
    else coordinator.requestOpen('sources')
  }
  return (
    <>
      <BarButton label={t('recording.backToHome')} onClick={() => void window.appApi?.openHome()}>
        <HouseIcon size={18} />
      </BarButton>
      <BarSeparator />
      {!systemPicks && (
        <>
          <HudSourcesPopover selectedSource={sourceName ?? t('recording.screen')} onSourceSelect={selectSource} />
          <BarSeparator />
        </>
      )}
      <MicrophoneButton recorder={recorder} state={state} />
      <WebcamButton recorder={recorder} state={state} {...camera} />
      <CountdownDelayPopover
        countdownDelay={state.countdownDelay}
        onSelectDelay={(seconds) => recorder?.setCountdownDelay(seconds)}
        trigger={
          <BarButton label={t('recording.countdownDelay')} active={state.countdownDelay > 0} className="gap-1">
            <TimerIcon size={18} weight={state.countdownDelay > 0 ? 'fill' : 'regular'} />
            {state.countdownDelay > 0 && <span className="text-xs font-semibold tabular">{state.countdownDelay}s</span>}
          </BarButton>
        }
      />
      <Button onClick={record} disabled={busy} className="mx-1.5 h-9 rounded-[10px] px-3.5 font-semibold">
        <RecordIcon size={18} weight="fill" />
        {t('recording.record')}
      </Button>
      <BarSeparator />
      <HudPopover
        id="projects"
        label="Projects"
        trigger={<span aria-hidden className="size-0 self-start" />}
      >
        <HudHeading>Projects</HudHeading>
        <ProjectsList
          entries={library.projects}
          recordings={library.recordings}
          onOpenProject={(path) => {
            coordinator.requestClose('projects')
            library.openProject(path)
          }}
          onOpenRecording={(path) => {
            coordinator.requestClose('projects')
            library.openRecording(path)
          }}
        />
      </HudPopover>
      <HudMoreMenu
        trigger={<BarButton label={t('recording.more')}><DotsThreeIcon size={20} weight="bold" /></BarButton>}
        supportsHudCaptureProtection={environment.platform !== null && environment.platform !== 'linux'}
        hideHudFromCapture={environment.hideHudFromCapture}
        onToggleHudCaptureProtection={() => void environment.toggleHudCaptureProtection()}
        onChooseRecordingsDirectory={() => void window.appApi?.chooseRecordingsDirectory().catch(() => {})}
        onOpenVideoFile={library.openVideoFile}
        onOpenProjectBrowser={() => void library.refresh().then(() => coordinator.requestOpen('projects'))}
        appVersion={environment.appVersion}
      />
      <BarButton label={t('recording.hideHud')} onClick={() => window.appApi?.hudOverlayHide()}>
        <MinusIcon size={18} />
      </BarButton>
      <BarButton label={t('recording.closeApp')} onClick={() => window.appApi?.hudOverlayClose()}>
        <XIcon size={18} />
      </BarButton>
    </>
  )
}

function MicrophoneButton({ recorder, state }: ControlsProps) {
  const t = useScopedTranslator('launch')
  const { isOpen } = useLaunchPopoverCoordinator()
  const { microphoneEnabled, microphoneDeviceId, systemAudioEnabled } = state
  const { devices } = useInputDevices('microphone', microphoneEnabled || isOpen('mic'))
  const selectedDeviceId = devices ? pickInput(devices, microphoneDeviceId) : microphoneDeviceId
  const storedId = (id: string | undefined) => (id === 'default' ? undefined : id)

  // The stored microphone has gone: the take is made with the one that is shown.
  useEffect(() => {
    if (microphoneEnabled && devices?.length && storedId(selectedDeviceId) !== microphoneDeviceId) {
      recorder?.setSound({ microphoneDeviceId: storedId(selectedDeviceId) })
    }
  }, [recorder, devices, microphoneEnabled, microphoneDeviceId, selectedDeviceId])

  return (
    <MicrophonePopover
      disabled={state.phase !== 'idle'}
      systemAudioEnabled={systemAudioEnabled}
      onToggleSystemAudio={() => recorder?.setSound({ systemAudioEnabled: !systemAudioEnabled })}
      microphoneEnabled={microphoneEnabled}
      onDisableMicrophone={() => recorder?.setSound({ microphoneEnabled: false })}
      devices={devices}
      selectedDeviceId={selectedDeviceId}
      onSelectDevice={(id) => recorder?.setSound({ microphoneEnabled: true, microphoneDeviceId: storedId(id) })}
      trigger={
        <BarButton label={t(microphoneEnabled ? 'recording.disableMicrophone' : 'recording.enableMicrophone')} active={microphoneEnabled}>
          {microphoneEnabled ? <MicrophoneIcon size={18} weight="fill" /> : <MicrophoneSlashIcon size={18} />}
        </BarButton>
      }
    />
  )
}

function WebcamButton({ recorder, state, floatingCamera, onFloatingCamera }: ControlsProps & CameraProps) {
  const t = useScopedTranslator('launch')
  const { cut } = useHudPlace()
  const { isOpen } = useLaunchPopoverCoordinator()
  const { webcamEnabled, webcamDeviceId } = state
  const { devices } = useInputDevices('camera', webcamEnabled || isOpen('webcam'))
  const selectedDeviceId = devices ? pickInput(devices, webcamDeviceId) : webcamDeviceId
  const previewRef = useCameraPreview(selectedDeviceId)
  return (
    <WebcamPopover
      disabled={state.phase !== 'idle'}
      webcamEnabled={webcamEnabled}
      onDisableWebcam={() => {
        recorder?.setWebcam({ webcamEnabled: false })
        onFloatingCamera(true)
      }}
      canToggleFloatingPreview={!cut}
      showFloatingWebcamPreview={floatingCamera}
      onToggleFloatingPreview={() => onFloatingCamera(!floatingCamera)}
      previewRef={previewRef}
      videoDevices={devices}
      selectedVideoDeviceId={selectedDeviceId}
      onSelectVideoDevice={(id) => recorder?.setWebcam({ webcamEnabled: true, webcamDeviceId: id })}
      trigger={
        <BarButton label={t(webcamEnabled ? 'recording.disableWebcam' : 'recording.enableWebcam')} active={webcamEnabled}>
          {webcamEnabled ? <VideoCameraIcon size={18} weight="fill" /> : <VideoCameraSlashIcon size={18} />}
        </BarButton>
      }
    />
  )
}

function TakeControls({ recorder, state }: ControlsProps) {
  const elapsed = useElapsedSeconds(state.clock)
  const paused = isPaused(state.phase)
  const log = (request: string) => window.wrenlow?.logRecording(`${request} (elapsed ${formatTime(elapsed)})`)
  return (
    <RecordingControls
      paused={paused}
      microphoneEnabled={state.microphoneEnabled}
      elapsed={elapsed}
      onPauseResume={() => recorder?.send(paused ? 'resume' : 'pause')}
      onStopRecording={() => {
        log('Stop requested: HUD Stop button')
        recorder?.send('stop')
      }}
      onHideHud={() => window.appApi?.hudOverlayHide()}
      onCancelRecording={() => {
        log('Cancel requested: HUD Cancel button')
        recorder?.send('cancel')
      }}
    />
  )
}

function Preparing() {
  const t = useScopedTranslator('launch')
  return (
    <div role="status" className="flex items-center gap-3 px-2 pr-4">
      <CircleNotchIcon size={22} className="animate-spin text-accent-text" />
      <div className="leading-tight">
        <p className="font-semibold">{t('recording.preparing', 'Preparing recording')}</p>
        <p className="mt-0.5 text-xs text-muted-foreground">{t('recording.preparingSubtitle', 'Opening the editor in a moment')}</p>
      </div>
    </div>
  )
}
