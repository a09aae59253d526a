import type { AppApi } from '../../../bridge/operations'
import type { RecordedTime } from '../../../bridge/recorded-time'
import type { RecordingSession } from '../../../bridge/records'
import { toClockTime } from '../../../bridge/steady-time'
import type { MicrophoneTrack } from './microphone-track'
import type { ScreenCapture } from './screen-capture'
import type { WebcamRecording } from './webcam-recording'

/** What was said and seen before a pause is still on its way to the recorders; what they record too much is cut out. */
const DEVICES_GO_ON_MS = 300

/** All that records one take: the picture, and beside it the camera and the microphone. */
export class RunningTake {
  microphone: MicrophoneTrack | null = null
  private devicesPause?: ReturnType<typeof setTimeout>

  constructor(private readonly host: AppApi, readonly capture: ScreenCapture, readonly clock: RecordedTime, readonly webcam: WebcamRecording | null) {}

  /** False when the picture goes on. `isWanted`: the take may have been stopped meanwhile. */
  async pause(isWanted: () => boolean): Promise<boolean> {
    const at = await this.capture.pause()
    if (at === null) return false
    this.clock.pause(at)
    if (!isWanted()) return false
    this.devicesPause = setTimeout(() => this.pauseDevices(), DEVICES_GO_ON_MS)
    void this.host.pauseCursorCapture(toClockTime(at)).catch(() => {})
    return true
  }

  /** False when the picture stands still. */
  async resume(isWanted: () => boolean): Promise<boolean> {
    // At once: the screen's first picture may come before its answer.
    clearTimeout(this.devicesPause)
    this.webcam?.resume()
    this.microphone?.resume()
    const at = await this.capture.resume()
    if (at === null) {
      this.pauseDevices()
      return false
    }
    this.clock.resume(at)
    if (!isWanted()) return false
    void this.host.resumeCursorCapture(toClockTime(at)).catch(() => {})
    return true
  }

  sessionOf(videoPath: string): RecordingSession {
    const { capture, webcam } = this
    return { videoPath, webcamPath: webcam?.path ?? null, timeOffsetMs: webcam?.offsetFrom(capture.startedAtMs) ?? 0, ...capture.cursor }
  }

  async discard(): Promise<void> {
    await Promise.allSettled([this.microphone?.discard(), this.webcam?.discard(), this.capture.discard()])
  }

  /** The window goes away: the take ends and stays in the recordings folder. */
  abandon(): void {
    void this.microphone?.stop()
    void this.capture.store().catch(() => null).then((videoPath) => this.microphone?.store(videoPath)).catch(() => {})
    void this.webcam?.store()
  }

  private pauseDevices(): void {
    this.webcam?.pause()
    this.microphone?.pause()
  }
}
