// The recorder of the bar: what happens from Record to the open editor. What may follow on what stands in
// recorder-phase.ts; here is the work that each phase does.

import { createStore } from 'zustand/vanilla'
import { closedWindowId } from '../../../bridge/closed-window'
import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource, RecorderPhase, RecordingInterruption, RecordingSession } from '../../../bridge/records'
import { RecordedTime } from '../../../bridge/recorded-time'
import { steadyNow } from '../../../bridge/steady-time'
import { deepEqual } from '../../model/deep-equal'
import { describeError } from '../../shell/describe-error'
import { whenState } from '../../shell/when-state'
import { CaptureStarter } from './capture-starter'
import { chosenSource } from './chosen-source'
import { normalizeMicrophoneProfile, type MicrophoneProfile } from './media-choices'
import { MicrophoneTrack, type MicrophoneChoice } from './microphone-track'
import { letGo, prepareTake, type PreparedTake, type TakeChoice } from './prepared-take'
import { linuxPortalSource } from './page-capture'
import { preparePermissions } from './permissions'
import { longToast, type RecorderMessages } from './recorder-messages'
import { isRunning, nextPhase, type TakeEvent, type TakePhase } from './recorder-phase'
import { RunningTake } from './running-take'
import { SourceGone, StartAlreadyExplained, type CaptureSettings, type ScreenCapture } from './screen-capture'
import type { WebcamChoice } from './webcam-recording'

export interface RecorderSettings extends CaptureSettings {
  webcamEnabled: boolean
  webcamDeviceId?: string
  countdownDelay: number
}

export interface ScreenRecorderState extends RecorderSettings {
  phase: TakePhase
  /** Runs with the take. */
  clock: RecordedTime | null
  /** The take goes on without the voice that was wanted. */
  microphoneIsMissing: boolean
  /** By the user. While one of these is gone, takes are made with another one. */
  chosen: ChosenDevices
}

type ChosenDevices = Pick<RecorderSettings, 'microphoneDeviceId' | 'webcamDeviceId'>

/** Why a take has ended by itself, in the editor that shows what there is of it. */
const endings: Record<string, string> = {
  'window-unavailable': 'The recorded window was closed, so the recording ended.',
  'screen-changed': 'The screen changed its size, so the recording ended.',
  'disk-full': 'The disk is full, so the recording ended. What was recorded until then is kept.',
  'file-too-large': 'The disk with the recordings folder takes no larger file, so the recording ended. What was recorded until then is kept.',
  'disk-gone': 'The disk with the recordings folder has gone, so the recording ended. What was recorded until then is kept.',
  'capture-stopped': 'The recording ended unexpectedly. What was recorded until then is kept.',
}

const phaseForHost: Record<TakePhase, RecorderPhase> = {
  idle: 'idle',
  counting: 'starting', 'calling-off': 'starting', starting: 'starting', 'starting-to-stop': 'starting', 'starting-to-recover': 'starting',
  recording: 'recording', pausing: 'recording',
  paused: 'paused', resuming: 'paused',
  storing: 'finishing', recovering: 'finishing', discarding: 'finishing',
}

export const idleRecorder: ScreenRecorderState = {
  phase: 'idle', clock: null, microphoneIsMissing: false, chosen: {}, microphoneEnabled: false, systemAudioEnabled: false, webcamEnabled: false, countdownDelay: 3,
}

export class ScreenRecorder {
  readonly state = createStore<ScreenRecorderState>(() => idleRecorder)

  /** What a phase does on its own; its outcome is the next event. */
  private readonly work: Partial<Record<TakePhase, () => Promise<TakeEvent>>> = {
    counting: () => this.count(),
    'calling-off': () => this.endCountdown(),
    starting: () => this.start(),
    pausing: () => this.pause(),
    resuming: () => this.resume(),
    storing: () => this.store((capture) => capture.store()),
    recovering: () => this.store((capture) => capture.recover()),
    discarding: () => this.discard(),
  }
  /** A take that is started before would be made with none of the user's choices. */
  settingsLoaded = Promise.resolve()
  private run = 0
  /** Loads during the countdown. */
  private prepared: Promise<PreparedTake | null> = Promise.resolve(null)
  private take: RunningTake | null = null
  /** Aborted when a start is stopped on its way. */
  private startCalledOff = new AbortController()
  private interruption: RecordingInterruption | null = null
  private trouble: string | null = null
  /** What has ended before the take, for who had hidden the bar or looked elsewhere. */
  private losses: string[] = []
  private microphoneProfile: MicrophoneProfile = 'processed'
  private requestedProfile: string | null = null
  private readonly starter: CaptureStarter

  constructor(private readonly host: AppApi, private readonly messages: RecorderMessages) {
    this.starter = new CaptureStarter(host, messages, () => this.state.setState({ microphoneIsMissing: true }))
  }

  /** Loads what the user chose before and follows the host; answers the function that ends it. */
  connect(): () => void {
    this.settingsLoaded = this.loadSettings()
    const releases = [
      this.host.onStopRecordingFromTray(() => this.send('stop')),
      this.host.onRecordingInterrupted((interruption) => this.interrupted(interruption)),
    ]
    return () => {
      for (const release of releases) release()
      this.abandon()
    }
  }

  send(event: TakeEvent): void {
    const { phase } = this.state.getState()
    const next = nextPhase(phase, event)
    if (!next) return
    this.state.setState({ phase: next, ...(next === 'idle' && { clock: null }) })
    if (phaseForHost[next] !== phaseForHost[phase]) this.host.hudOverlaySetRecorderPhase(phaseForHost[next])

    if (next === 'starting-to-stop') this.startCalledOff.abort()
    const work = this.work[next]
    if (!work) return
    const run = ++this.run
    // A later phase's work makes this outcome meaningless.
    void work().then((outcome) => run === this.run && this.send(outcome))
  }

  get isRecording(): boolean {
    return isRunning(this.state.getState().phase)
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
    this.send('stop')
    await whenState(this.state, ({ phase }) => phase === 'idle')
  }

  setCountdownDelay(countdownDelay: number): void {
    this.state.setState({ countdownDelay })
    void this.host.setCountdownDelay(countdownDelay).catch(() => {})
  }

  /** Sound settings hold in the next window too. */
  setSound(settings: Partial<CaptureSettings>): void {
    this.choose(settings)
    // What has no value doesn't reach the host, where the microphone of before would stay the chosen one.
    const told = 'microphoneDeviceId' in settings ? { ...settings, microphoneDeviceId: settings.microphoneDeviceId ?? '' } : settings
    void this.host.setRecordingPreferences(told).catch(() => {})
  }

  setWebcam(settings: Partial<Pick<RecorderSettings, 'webcamEnabled' | 'webcamDeviceId'>>): void {
    this.choose(settings)
  }

  private choose(settings: Partial<RecorderSettings>): void {
    const { microphoneDeviceId, webcamDeviceId } = { ...this.state.getState().chosen, ...settings }
    this.state.setState({ ...settings, chosen: { microphoneDeviceId, webcamDeviceId } })
  }

  /** The take is made with these. */
  recordWith(devices: ChosenDevices): void {
    this.state.setState(devices)
  }

  private async loadSettings(): Promise<void> {
    const [delay, preferences, lab] = await Promise.allSettled([
      this.host.getCountdownDelay(), this.host.getRecordingPreferences(), this.host.getRecordingAudioLabConfig(),
    ])
    if (delay.status === 'fulfilled' && delay.value.success && typeof delay.value.delay === 'number') {
      this.state.setState({ countdownDelay: delay.value.delay })
    }
    if (preferences.status === 'fulfilled' && preferences.value.success) {
      const { microphoneEnabled, microphoneDeviceId, systemAudioEnabled } = preferences.value
      this.choose({ microphoneEnabled, microphoneDeviceId, systemAudioEnabled })
    }
    if (lab.status === 'fulfilled') {
      this.microphoneProfile = normalizeMicrophoneProfile(lab.value.browserMicrophoneProfile)
      this.requestedProfile = lab.value.requestedBrowserMicrophoneProfile
    }
  }

  private async count(): Promise<TakeEvent> {
    const { run } = this
    const { countdownDelay } = this.state.getState()
    const prepared = this.prepared = this.prepare().catch(() => null)
    // Where the desktop asks what to record, it does so before the seconds are counted, not under their number.
    const source = await chosenSource(this.host).catch(() => null)
    if (source?.id === linuxPortalSource.id && (await prepared)?.program === 'called-off') {
      await this.letGoOfPrepared()
      return 'failed'
    }
    // Called off before there were seconds to be called off, or about to fail: nobody counts down for that.
    if (countdownDelay <= 0 || run !== this.run || source?.id === closedWindowId) return 'done'
    const answer = await this.host.startCountdown(countdownDelay).catch(() => null)
    // One that fails is no reason to record nothing.
    if (!answer?.cancelled) return 'done'
    await this.letGoOfPrepared()
    return 'failed'
  }

  private async endCountdown(): Promise<TakeEvent> {
    await Promise.allSettled([this.host.cancelCountdown(), this.host.callOffNativeScreenRecording(), this.letGoOfPrepared()])
    return 'done'
  }

  private async prepare(): Promise<PreparedTake | null> {
    const source = await chosenSource(this.host)
    return source && prepareTake(this.host, this.choiceOf(source), this.microphoneChoice(), this.webcamChoice())
  }

  private async letGoOfPrepared(): Promise<void> {
    const prepared = this.prepared
    this.prepared = Promise.resolve(null)
    const loaded = await prepared
    if (loaded) await letGo(loaded, this.host)
  }

  /** What was loaded during the countdown, unless the user has chosen otherwise since. */
  private async loadedFor(source: CaptureSource): Promise<PreparedTake> {
    const choice = this.choiceOf(source)
    const loaded = await this.prepared
    if (!loaded || !deepEqual(loaded.choice, choice)) {
      await this.letGoOfPrepared()
      return prepareTake(this.host, choice, this.microphoneChoice(), this.webcamChoice())
    }
    this.prepared = Promise.resolve(null)
    return loaded
  }

  private choiceOf(source: CaptureSource): TakeChoice {
    const { microphoneEnabled, microphoneDeviceId, systemAudioEnabled, webcamEnabled, webcamDeviceId } = this.state.getState()
    return { source, microphoneEnabled, microphoneDeviceId, systemAudioEnabled, webcamEnabled, webcamDeviceId }
  }

  private async start(): Promise<TakeEvent> {
    this.interruption = null
    this.trouble = null
    this.losses = []
    this.state.setState({ microphoneIsMissing: false })
    this.startCalledOff = new AbortController()
    let prepared: PreparedTake | null = null
    try {
      const platform = await this.host.getPlatform()
      const source = await chosenSource(this.host)
      if (!source) {
        void this.messages.alert('Please select a source to record')
        return 'failed'
      }
      if (!(await preparePermissions(this.host, platform, (text) => void this.messages.alert(text)))) {
        await this.letGoOfPrepared()
        return 'failed'
      }

      prepared = await this.loadedFor(source)
      if (prepared.program === 'called-off') throw new StartAlreadyExplained('Nothing was chosen.')
      // The first word may fall on zero, and the video's program tells of its first picture only when that is encoded.
      const isHeard = prepared.microphone?.start() ?? false
      const capture = await this.startCapture(platform, prepared)
      // At once: the cursor's clock starts with this.
      void this.host.setRecordingState(true).catch(() => {})
      const clock = new RecordedTime(capture.startedAtMs)
      const microphone = this.startMicrophoneTrack(isHeard ? prepared.microphone : null, capture, clock)
      // Only now: what keeps the camera's file from being written mostly keeps the whole take, which is told once.
      const webcam = prepared.webcam?.start(clock) ? prepared.webcam : null
      if (prepared.choice.webcamEnabled && !webcam) {
        this.messages.toast('warning', 'The camera could not be opened. Recording will continue without it.')
      }
      const take = this.take = new RunningTake(this.host, capture, clock, webcam)
      this.state.setState({ clock })
      if (capture.videoPath) void this.host.noteRunningTake(take.sessionOf(capture.videoPath)).catch(() => {})
      take.microphone = await microphone
      return 'done'
    } catch (error) {
      if (prepared) await letGo(prepared, this.host)
      await this.host.setRecordingState(false).catch(() => {})
      const text = error instanceof Error ? `Failed to start recording: ${error.message}` : 'Failed to start recording'
      if (error instanceof SourceGone) void this.askForSource(text)
      else if (!(error instanceof StartAlreadyExplained)) void this.messages.alert(text)
      return 'failed'
    }
  }

  private startCapture(platform: string, prepared: PreparedTake): Promise<ScreenCapture> {
    return this.starter.start(platform, prepared, {
      // Mixed into the video as it comes: nobody else would lift a quiet voice.
      microphoneProfile: this.requestedProfile ? this.microphoneProfile : 'processed',
      calledOff: this.startCalledOff.signal,
      onEnded: () => this.send('stop'),
      onTrouble: (message) => {
        this.trouble = message
        this.send('stop')
      },
    })
  }

  private microphoneChoice(): MicrophoneChoice {
    return {
      deviceId: this.state.getState().microphoneDeviceId,
      profile: this.microphoneProfile,
      requestedProfile: this.requestedProfile,
      onTrouble: (message) => {
        this.state.setState({ microphoneIsMissing: true })
        this.lose('microphone', message)
      },
    }
  }

  private webcamChoice(): WebcamChoice {
    return {
      deviceId: this.state.getState().webcamDeviceId,
      onTrouble: (message) => this.lose('camera', message),
    }
  }

  private lose(what: 'microphone' | 'camera', reason: string): void {
    this.losses.push(`${reason} From then on the ${what} was not recorded.`)
    this.messages.toast('error', `${reason} The ${what} is no longer recorded.`, longToast)
  }

  private async startMicrophoneTrack(opened: MicrophoneTrack | null, capture: ScreenCapture, clock: RecordedTime): Promise<MicrophoneTrack | null> {
    if (!capture.needsMicrophoneTrack) {
      await opened?.discard()
      return null
    }
    let track = opened
    try {
      if (!track) {
        track = await MicrophoneTrack.open(this.host, this.microphoneChoice())
        if (!track.start()) throw new Error('The microphone has gone')
      }
      track.placeBeside(clock)
      return track
    } catch (error) {
      await track?.discard()
      this.state.setState({ microphoneIsMissing: true })
      const refused = error instanceof DOMException && ['NotAllowedError', 'SecurityError'].includes(error.name)
      const reason = refused ? 'Microphone permission denied' : describeError(error)
      this.messages.toast('error', `${reason}. Recording will continue without microphone audio.`, {
        ...longToast, id: 'recording-microphone-fallback-error',
      })
      return null
    }
  }

  private async pause(): Promise<TakeEvent> {
    return await this.take!.pause(() => this.state.getState().phase === 'pausing') ? 'done' : 'failed'
  }

  private async resume(): Promise<TakeEvent> {
    return await this.take!.resume(() => this.state.getState().phase === 'resuming') ? 'done' : 'failed'
  }

  /** Opens the editor as soon as the video is stored; what belongs to it follows meanwhile. */
  private async store(end: (capture: ScreenCapture) => Promise<string | null>): Promise<TakeEvent> {
    const take = this.take!
    this.take = null
    const activeMs = take.clock.at(steadyNow())
    const webcamStored = take.webcam?.store() ?? Promise.resolve(null)
    void take.microphone?.stop()
    let videoPath: string | null = null
    try {
      videoPath = await end(take.capture)
      if (videoPath) {
        const notice = this.noticeFor(take.capture)
        const session = { ...take.sessionOf(videoPath), ...(notice && { notice }) }
        const opened = await this.openInEditor(session)
        await this.addSideRecordings(take, session, webcamStored, activeMs)
        if (opened) this.host.hudOverlayClose()
        else this.messages.toast('error', 'The recording was saved, but the editor could not be opened. You will find it on Home.', longToast)
      } else if (this.trouble) {
        this.messages.toast('error', this.trouble, longToast)
      } else if (this.interruption) {
        void this.explain(this.interruption)
      } else {
        this.messages.toast('error', 'No picture came from the screen, so there is nothing to keep. Please record it again.', longToast)
      }
    } catch (error) {
      this.messages.toast('error', describeError(error), longToast)
    }
    if (!videoPath) await take.microphone?.store(null).catch(() => {})
    return 'done'
  }

  private noticeFor({ lack }: ScreenCapture): string | null {
    const { interruption, trouble } = this
    const ending = interruption ? (endings[interruption.reason] ?? interruption.message)
      : trouble && `${trouble} The recording was stopped; what was recorded until then is kept.`
    // A full disk ends microphone and camera as well.
    const cause = interruption?.message ?? trouble
    const losses = this.losses.filter((loss) => !cause || !loss.startsWith(cause))
    return [ending, lack, ...losses].filter(Boolean).join(' ') || null
  }

  /** The camera is part of the take from the beginning, though it may be stored a little later. */
  private async openInEditor(session: RecordingSession): Promise<boolean> {
    const { videoPath, hideOverlayCursorByDefault, nativeCaptureUnavailable, notice } = session
    const announce = () => (session.webcamPath
      ? this.host.setCurrentRecordingSession(session)
      : this.host.setCurrentVideoPath(videoPath, { hideOverlayCursorByDefault, nativeCaptureUnavailable, notice })
    ).then((answer) => answer.success, () => false)
    // Without it the editor would open on whatever it showed last.
    const announced = (await announce()) || (await announce())
    return announced && this.host.switchToEditor().then((answer) => answer?.ok !== false, () => false)
  }

  private async addSideRecordings(take: RunningTake, session: RecordingSession, webcamStored: Promise<string | null>, activeMs: number): Promise<void> {
    const camera = webcamStored.then(async (webcamPath) => {
      // Announced already.
      if (webcamPath || !(take.webcam || take.capture.native)) return
      // The editor is open by now, and may have saved a project.
      await this.host.setCurrentRecordingSession({ ...session, webcamPath: null, timeOffsetMs: 0 }, { preserveProjectPath: true })
    }).catch(() => {})
    await take.microphone?.store(session.videoPath).catch((error: unknown) => {
      this.messages.toast('error', `${describeError(error).replace(/\.$/, '')}. Recording was saved without the fallback microphone track.`, {
        ...longToast, id: 'recording-microphone-sidecar-error',
      })
    })
    await take.capture.complete(activeMs)
    await camera
  }

  private async discard(): Promise<TakeEvent> {
    const take = this.take!
    this.take = null
    await take.discard()
    return 'done'
  }

  private interrupted(interruption: RecordingInterruption): void {
    const { phase } = this.state.getState()
    if (phase === 'idle') this.messages.toast('error', interruption.message)
    if (!nextPhase(phase, 'interrupted')) return
    this.interruption = interruption
    this.send('interrupted')
  }

  private async explain({ reason, message }: RecordingInterruption): Promise<void> {
    if (reason !== 'window-unavailable') return this.messages.toast('error', message)
    await this.askForSource(message)
  }

  /** Who reads this only during the next take has chosen a source long since, and films the screen. */
  private async askForSource(text: string): Promise<void> {
    const { run } = this
    await this.messages.alert(text)
    if (run === this.run) await this.host.openSourceSelector()
  }

  private abandon(): void {
    void this.letGoOfPrepared()
    this.take?.abandon()
    this.take = null
  }
}
