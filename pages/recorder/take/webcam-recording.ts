// The camera, recorded into a file of its own beside the screen.

import type { AppApi } from '../../../bridge/operations'
import type { RecordedTime } from '../../../bridge/recorded-time'
import { releaseDevices } from '../devices/release-devices'
import { pickRecorderMimeType, webcamMimeTypes } from './media-choices'
import { StreamedRecorder } from './streamed-recorder'

export interface WebcamChoice {
  deviceId?: string
  /** Nothing more is recorded; what was until then is kept. */
  onTrouble: (message: string) => void
}

export class WebcamRecording {
  private startedAtMs: number | null = null

  private constructor(private readonly stream: MediaStream, private readonly recorder: StreamedRecorder, onLost: () => void) {
    // Not told when the track is stopped here.
    stream.getVideoTracks()[0]?.addEventListener('ended', () => { if (this.startedAtMs !== null) onLost() })
  }

  /** Opens the camera and the file; `start` then begins at once. */
  static async prepare(host: AppApi, takeName: string, { deviceId, onTrouble }: WebcamChoice): Promise<WebcamRecording> {
    const stream = await navigator.mediaDevices.getUserMedia({
      video: {
        ...(deviceId && { deviceId: { exact: deviceId } }),
        width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30, max: 30 },
      },
      audio: false,
    })
    try {
      const recorder = await StreamedRecorder.open(host, stream, {
        baseName: `${takeName}-webcam`,
        mimeType: pickRecorderMimeType(webcamMimeTypes),
        videoBitsPerSecond: 8_000_000,
        onTrouble,
      })
      return new WebcamRecording(stream, recorder, () => onTrouble('The connection to the camera was lost.'))
    } catch (error) {
      releaseDevices(stream)
      throw error
    }
  }

  /** False when the camera was pulled out since. */
  start(take: RecordedTime): boolean {
    try {
      this.startedAtMs = this.recorder.start(take)
      return true
    } catch {
      void this.discard()
      return false
    }
  }

  get path(): string | null {
    return this.recorder.path
  }

  /** How much later than the screen the camera began. */
  offsetFrom(screenStartedAtMs: number): number {
    return (this.startedAtMs ?? screenStartedAtMs) - screenStartedAtMs
  }

  pause(): void {
    this.recorder.pause()
  }

  resume(): void {
    this.recorder.resume()
  }

  /** The stored file, or null: a take without its camera is still a take. */
  async store(): Promise<string | null> {
    try {
      return await this.recorder.store()
    } catch {
      return null
    } finally {
      releaseDevices(this.stream)
    }
  }

  async discard(): Promise<void> {
    releaseDevices(this.stream)
    await this.recorder.discard().catch(() => {})
  }
}
