// The recorder of the bar: what happens from Record to the open editor. What may follow on what stands in
// recorder-phase.ts; here is the work that each phase does.

import { createStore } from 'zustand/vanilla'
import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource, RecorderPhase, RecordingInterruption } from '../../../bridge/records'
import { choiceIsTheSystems } from '../source/system-picker'
import { ActiveClock } from './active-clock'
import { describeError } from './describe-error'
import { normalizeMicrophoneProfile, type MicrophoneProfile } from './media-choices'
import { MicrophoneTrack } from './microphone-track'
import { startNativeCapture } from './native-capture'
import { linuxPortalSource, startPageCapture } from './page-capture'
import { preparePermissions } from './permissions'
import { isRunning, nextPhase, type TakeEvent, type TakePhase } from './recorder-phase'
import { StartAlreadyExplained, StartRefused, type CaptureSettings, type CursorInPicture, type ScreenCapture } from './screen-capture'
import { WebcamRecording } from './webcam-recording'

export interface RecorderSettings extends CaptureSettings {
  webcamEnabled: boolean
  webcamDeviceId?: string
  countdownDelay: number
}

export interface ScreenRecorderState extends RecorderSettings {
  phase: TakePhase
  /** Runs with the take. */
  clock: ActiveClock | null
}

/** How the recorder speaks to the user. */
export interface RecorderMessages {
  /** Settles when the user has seen it. */
  alert(text: string): Promise<void>
  toast(kind: 'info' | 'warning' | 'error', text: string, options?: { id?: string; duration?: number }): void
}

interface Take {
  capture: ScreenCapture
  clock: ActiveClock
  webcam: WebcamRecording | null
  microphone: MicrophoneTrack | null
}

const longToast = { duration: 10_000 }

const phaseForHost: Record<TakePhase, RecorderPhase> = {
  idle: 'idle',
  counting: 'starting', 'calling-off': 'starting', starting: 'starting', 'starting-to-stop': 'starting', 'starting-to-recover': 'starting',
  recording: 'recording', pausing: 'recording',
  paused: 'paused', resuming: 'paused',
  storing: 'finishing', recovering: 'finishing', discarding: 'finishing',
}

export class ScreenRecorder {
  readonly state = createStore<ScreenRecorderState>(() => ({
    phase: 'idle', clock: null, microphoneEnabled: false, systemAudioEnabled: false, webcamEnabled: false, countdownDelay: 3,
  }))

  /** What a phase does on its own; its outcome is the next event. */
  readonly #work: Partial<Record<TakePhase, () => Promise<TakeEvent>>> = {
    counting: () => this.#count(),
    'calling-off': () => this.#callOff(),
    starting: () => this.#start(),
    pausing: () => this.#pause(),
    resuming: () => this.#resume(),
    storing: () => this.#store((capture) => capture.store()),
    recovering: () => this.#store((capture) => capture.recover()),
    discarding: () => this.#discard(),
  }
  #run = 0
  #take: Take | null = null
  #interruption: RecordingInterruption | null = null
  #trouble: string | null = null
  #microphoneProfile: MicrophoneProfile = 'processed'
  #requestedProfile: string | null = null
  /** A stop from outside the bar, as when the application ends: nobody may be there to answer. */
  #unattended = new AbortController()
  #fallbackTold = false

  constructor(private readonly host: AppApi, private readonly messages: RecorderMessages) {}

  /** Loads what the user chose before and follows the host; answers the function that ends it. */
  connect(): () => void {
    void this.#loadSettings()
    const releases = [
      this.host.onStopRecordingFromTray(() => {
        this.#unattended.abort()
        this.send('stop')
      }),
      this.host.onRecordingInterrupted((interruption) => this.#interrupted(interruption)),
    ]
    return () => {
      for (const release of releases) release()
      this.#abandon()
    }
  }

  send(event: TakeEvent): void {
    const { phase } = this.state.getState()
    const next = nextPhase(phase, event)
    if (!next) return
    this.state.setState({ phase: next, ...(next === 'idle' && { clock: null }) })
    if (phaseForHost[next] !== phaseForHost[phase]) this.host.hudOverlaySetRecorderPhase(phaseForHost[next])

    const work = this.#work[next]
    if (!work) return
    const run = ++this.#run
    // A later phase's work makes this outcome meaningless.
    void work().then((outcome) => run === this.#run && this.send(outcome))
  }

  /** Starts when idle, stops what runs; in between it waits. */
  toggle(): void {
    const { phase } = this.state.getState()
    if (phase === 'idle') this.send('record')
    else if (isRunning(phase)) this.send('stop')
  }

  /** For who leaves the bar: settles once no countdown runs. */
  async callOff(): Promise<void> {
    if (this.state.getState().phase !== 'counting') return
    const idle = new Promise<void>((resolve) => {
      const release = this.state.subscribe(({ phase }) => {
        if (phase !== 'idle') return
        release()
        resolve()
      })
    })
    this.send('stop')
    await idle
  }

  setCountdownDelay(countdownDelay: number): void {
    this.state.setState({ countdownDelay })
    void this.host.setCountdownDelay(countdownDelay).catch(() => {})
  }

  /** Sound settings hold in the next window too. */
  setSound(settings: Partial<CaptureSettings>): void {
    this.state.setState(settings)
    void this.host.setRecordingPreferences(settings).catch(() => {})
  }

  setWebcam(settings: Partial<Pick<RecorderSettings, 'webcamEnabled' | 'webcamDeviceId'>>): void {
    this.state.setState(settings)
  }

  async #loadSettings(): Promise<void> {
    const [delay, preferences, lab] = await Promise.allSettled([
      this.host.getCountdownDelay(), this.host.getRecordingPreferences(), this.host.getRecordingAudioLabConfig(),
    ])
    if (delay.status === 'fulfilled' && delay.value.success && typeof delay.value.delay === 'number') {
      this.state.setState({ countdownDelay: delay.value.delay })
    }
    if (preferences.status === 'fulfilled' && preferences.value.success) {
      const { microphoneEnabled, microphoneDeviceId, systemAudioEnabled } = preferences.value
      this.state.setState({ microphoneEnabled, microphoneDeviceId, systemAudioEnabled })
    }
    if (lab.status === 'fulfilled') {
      this.#microphoneProfile = normalizeMicrophoneProfile(lab.value.browserMicrophoneProfile)
      this.#requestedProfile = lab.value.requestedBrowserMicrophoneProfile
    }
  }

  async #count(): Promise<TakeEvent> {
    const { countdownDelay } = this.state.getState()
    if (countdownDelay <= 0) return 'done'
    const answer = await this.host.startCountdown(countdownDelay).catch(() => null)
    return answer?.success && !answer.cancelled ? 'done' : 'failed'
  }

  async #callOff(): Promise<TakeEvent> {
    await this.host.cancelCountdown().catch(() => {})
    return 'done'
  }

  async #start(): Promise<TakeEvent> {
    this.#interruption = null
    this.#trouble = null
    this.#unattended = new AbortController()
    const settings = this.state.getState()
    const stampMs = Date.now()
    let webcam: WebcamRecording | null = null
    try {
      const platform = await this.host.getPlatform()
      const source = await this.#chosenSource()
      if (!source) {
        void this.messages.alert('Please select a source to record')
        return 'failed'
      }
      if (!(await preparePermissions(this.host, platform, (text) => void this.messages.alert(text)))) return 'failed'

      if (settings.webcamEnabled) webcam = await WebcamRecording.prepare(this.host, stampMs, settings.webcamDeviceId).catch(() => null)
      const capture = await this.#startCapture(platform, source, stampMs)
      // At once: the cursor's clock starts with this.
      void this.host.setRecordingState(true).catch(() => {})
      // Only now: what keeps the camera's file from being written mostly keeps the whole take, which is told once.
      if (settings.webcamEnabled && !webcam?.start()) {
        webcam = null
        this.messages.toast('warning', 'The camera could not be opened. Recording will continue without it.')
      }
      const clock = new ActiveClock(capture.startedAtMs)
      this.#take = { capture, clock, webcam, microphone: null }
      this.state.setState({ clock })
      if (capture.needsMicrophoneTrack) this.#take.microphone = await this.#startMicrophoneTrack(capture.startedAtMs)
      return 'done'
    } catch (error) {
      await webcam?.discard()
      await this.host.setRecordingState(false).catch(() => {})
      if (!(error instanceof StartAlreadyExplained)) {
        void this.messages.alert(error instanceof Error ? `Failed to start recording: ${error.message}` : 'Failed to start recording')
      }
      return 'failed'
    }
  }

  async #chosenSource(): Promise<CaptureSource | null> {
    const selected = await this.host.getSelectedSource()
    if (selected) return selected
    if (!(await choiceIsTheSystems(this.host))) return null
    await this.host.selectSource(linuxPortalSource).catch(() => {})
    return linuxPortalSource
  }

  async #startCapture(platform: string, source: CaptureSource, stampMs: number): Promise<ScreenCapture> {
    const settings = this.state.getState()
    const systemPicks = source.id === linuxPortalSource.id
    const onMissing = (what: 'system-audio' | 'microphone') => void this.messages.alert(what === 'microphone'
      ? 'Microphone access was denied. Recording will continue without microphone audio.'
      : 'System audio is not available for this source. Recording will continue without system audio.')
    let programFailed = false
    if (!systemPicks && (await this.#hasCaptureProgram(platform, source))) {
      try {
        return await startNativeCapture(this.host, platform, source, { ...settings, onMissing })
      } catch (error) {
        // The page can only record whole screens: it must not show more than the window that was chosen.
        if (platform === 'darwin' || source.id.startsWith('window:') || error instanceof StartRefused) throw error
        programFailed = true
        const program = platform === 'win32' ? 'Native Windows capture' : 'Native capture'
        this.#tellFallback('warning', `${program} failed to start. Falling back to browser capture.`)
      }
    }

    if (systemPicks) this.host.hudOverlaySetSourceSelectionActive(true)
    try {
      return await startPageCapture(this.host, source, {
        ...settings,
        stampMs,
        microphoneProfile: this.#microphoneProfile,
        drawCursor: programFailed && platform === 'win32',
        onMissing,
        onEnded: () => this.send('stop'),
        onTrouble: (message) => {
          this.#trouble = message
          this.send('stop')
        },
      })
    } finally {
      if (systemPicks) this.host.hudOverlaySetSourceSelectionActive(false)
    }
  }

  async #hasCaptureProgram(platform: string, source: CaptureSource): Promise<boolean> {
    if (platform !== 'win32') return /^(screen|window):/.test(source.id)
    if (!source.id.startsWith('screen:')) return false
    try {
      if ((await this.host.isNativeWindowsCaptureAvailable()).available) return true
      this.#tellFallback('info', 'Native Windows capture is unavailable. Falling back to browser capture.')
    } catch {
      this.#tellFallback('info', 'Unable to check native Windows capture. Falling back to browser capture.')
    }
    return false
  }

  /** Once is enough for a user who records ten takes in a row. */
  #tellFallback(kind: 'info' | 'warning', text: string): void {
    if (!this.#fallbackTold) this.messages.toast(kind, text)
    this.#fallbackTold = true
  }

  async #startMicrophoneTrack(videoStartedAtMs: number): Promise<MicrophoneTrack | null> {
    try {
      return await MicrophoneTrack.start(this.host, {
        deviceId: this.state.getState().microphoneDeviceId,
        profile: this.#microphoneProfile,
        requestedProfile: this.#requestedProfile,
        videoStartedAtMs,
        onTrouble: (message) => this.messages.toast('error', `${message} The microphone is no longer recorded.`, longToast),
      })
    } catch (error) {
      const refused = error instanceof DOMException && ['NotAllowedError', 'SecurityError'].includes(error.name)
      const reason = refused ? 'Microphone permission denied' : describeError(error)
      this.messages.toast('error', `${reason}. Recording will continue without microphone audio.`, {
        ...longToast, id: 'recording-microphone-fallback-error',
      })
      return null
    }
  }

  async #pause(): Promise<TakeEvent> {
    const take = this.#take!
    if (!(await take.capture.pause())) return 'failed'
    if (this.state.getState().phase !== 'pausing') return 'failed'
    const now = Date.now()
    take.clock.pause(now)
    take.webcam?.pause()
    take.microphone?.pause()
    void this.host.pauseCursorCapture(now).catch(() => {})
    return 'done'
  }

  async #resume(): Promise<TakeEvent> {
    const take = this.#take!
    if (!(await take.capture.resume())) return 'failed'
    if (this.state.getState().phase !== 'resuming') return 'failed'
    const now = Date.now()
    take.webcam?.resume()
    take.microphone?.resume()
    take.clock.resume(now)
    void this.host.resumeCursorCapture(now).catch(() => {})
    return 'done'
  }

  /** Opens the editor as soon as the video is stored; what belongs to it follows meanwhile. */
  async #store(end: (capture: ScreenCapture) => Promise<string | null>): Promise<TakeEvent> {
    const take = this.#take!
    this.#take = null
    const activeMs = take.clock.activeMs(Date.now())
    const webcamStored = take.webcam?.store() ?? Promise.resolve(null)
    void take.microphone?.stop()
    let videoPath: string | null = null
    try {
      videoPath = await end(take.capture)
      if (videoPath) {
        if (this.#trouble) await this.#tell(`${this.#trouble} The recording was stopped; what was recorded until then is kept.`)
        else if (take.capture.lack) await this.#tell(take.capture.lack)
        const opened = await this.#openInEditor(videoPath, take.capture.cursor)
        await this.#addSideRecordings(take, videoPath, webcamStored, activeMs)
        if (opened) this.host.hudOverlayClose()
        else this.messages.toast('error', 'The recording was saved, but the editor could not be opened. You will find it on Home.', longToast)
      } else if (this.#trouble) {
        this.messages.toast('error', this.#trouble, longToast)
      } else if (this.#interruption) {
        void this.#explain(this.#interruption)
      }
    } catch (error) {
      this.messages.toast('error', describeError(error), longToast)
    }
    if (!videoPath) await take.microphone?.store(null).catch(() => {})
    return 'done'
  }

  async #openInEditor(videoPath: string, cursor: CursorInPicture): Promise<boolean> {
    const announce = () => this.host.setCurrentVideoPath(videoPath, cursor).then((answer) => answer.success, () => false)
    // Without it the editor would open on whatever it showed last.
    const announced = (await announce()) || (await announce())
    return announced && this.host.switchToEditor().then((answer) => answer?.ok !== false, () => false)
  }

  async #addSideRecordings(take: Take, videoPath: string, webcamStored: Promise<string | null>, activeMs: number): Promise<void> {
    const webcamPath = await webcamStored
    await take.microphone?.store(videoPath).catch((error: unknown) => {
      this.messages.toast('error', `${describeError(error).replace(/\.$/, '')}. Recording was saved without the fallback microphone track.`, {
        ...longToast, id: 'recording-microphone-sidecar-error',
      })
    })
    await take.capture.complete(activeMs)
    if (!webcamPath && !take.capture.native) return
    const session = {
      videoPath,
      webcamPath,
      timeOffsetMs: webcamPath ? take.webcam!.offsetFrom(take.capture.startedAtMs) : 0,
      ...take.capture.cursor,
    }
    // The editor is open by now, and may have saved a project.
    await this.host.setCurrentRecordingSession(session, { preserveProjectPath: true }).catch(() => {})
  }

  async #discard(): Promise<TakeEvent> {
    const take = this.#take!
    this.#take = null
    await Promise.allSettled([take.microphone?.discard(), take.webcam?.discard(), take.capture.discard()])
    return 'done'
  }

  #interrupted(interruption: RecordingInterruption): void {
    const { phase } = this.state.getState()
    if (phase === 'idle') this.messages.toast('error', interruption.message)
    if (!nextPhase(phase, 'interrupted')) return
    this.#interruption = interruption
    if (interruption.reason === 'disk-full') this.#trouble = interruption.message
    this.send('interrupted')
  }

  /** Settles when the user has read it, or cannot any more. */
  async #tell(text: string): Promise<void> {
    const { signal } = this.#unattended
    const read = this.messages.alert(text)
    if (signal.aborted) return
    await Promise.race([read, new Promise((resolve) => signal.addEventListener('abort', resolve))])
  }

  async #explain({ reason, message }: RecordingInterruption): Promise<void> {
    if (reason !== 'window-unavailable') return this.messages.toast('error', message)
    await this.messages.alert(message)
    await this.host.openSourceSelector()
  }

  /** The window goes away: the take ends and stays in the recordings folder. */
  #abandon(): void {
    const take = this.#take
    this.#take = null
    if (!take) return
    void take.microphone?.stop()
    void take.capture.store().catch(() => null).then((videoPath) => take.microphone?.store(videoPath)).catch(() => {})
    void take.webcam?.store()
  }
}
