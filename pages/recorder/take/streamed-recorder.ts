// A recorder of the page's own whose pieces go to a file of the host as they come: an hour of video fits on the disk,
// not in a page.

import type { AppApi } from '../../../bridge/operations'
import { RecordedTime } from '../../../bridge/recorded-time'
import { steadyNow } from '../../../bridge/steady-time'
import { describeError } from '../../shell/describe-error'
import { recorderSliceMs, recordingFileExtension } from './media-choices'

/** Two seconds of film: some megabytes. */
const piecesAtOnce = 8

const keyFrameEveryMs = 1000

export interface StreamedRecorderOptions extends MediaRecorderOptions {
  /** Without its extension, which follows from what is recorded. */
  baseName: string
  /** The file takes no more, or the recorder has failed; what was written until then is kept. */
  onTrouble?: (message: string) => void
}

export class StreamedRecorder {
  private waiting: Blob[] = []
  private writing: Promise<void> | null = null
  private bytes = 0
  private time: RecordedTime | null = null
  private take: RecordedTime | null = null
  private endedAtMs: number | null = null
  /** After its last piece. */
  private readonly ended: Promise<void>

  private constructor(
    private readonly host: AppApi,
    private readonly recorder: MediaRecorder,
    private readonly recordingId: string,
    /** Where it is written. */
    readonly path: string | null,
    onTrouble: (message: string) => void,
  ) {
    recorder.ondataavailable = ({ data }) => {
      if (!data.size) return
      this.waiting.push(data)
      this.writing ??= this.write().catch((error: unknown) => {
        // A film with a hole in it would not play.
        recorder.ondataavailable = null
        onTrouble(describeError(error))
      }).finally(() => {
        this.writing = null
      })
    }
    recorder.onerror = (event) => onTrouble(describeError((event as ErrorEvent).error))
    this.ended = new Promise((resolve) => {
      // Also when the device was pulled out: the file is then only as long as the device was there.
      recorder.onstop = () => {
        this.endedAtMs ??= steadyNow()
        resolve()
      }
    })
  }

  /** Opens the file first, so that a full disk or a missing folder is told before anything is recorded. */
  static async open(host: AppApi, stream: MediaStream, options: StreamedRecorderOptions): Promise<StreamedRecorder> {
    const { baseName, onTrouble = () => {}, ...recorderOptions } = options
    // Film is handed over at key frames only. By itself the engine makes one in a hundred pictures, and all since is lost with it.
    const recorder = new MediaRecorder(stream, { ...recorderOptions, videoKeyFrameIntervalDuration: keyFrameEveryMs } as MediaRecorderOptions)
    const answer = await host.openPageRecording(baseName + recordingFileExtension(recorder.mimeType || recorderOptions.mimeType || ''))
    if (!answer.success || !answer.recordingId) throw new Error(answer.message ?? answer.error ?? 'The recording file could not be opened.')
    return new StreamedRecorder(host, recorder, answer.recordingId, answer.path ?? null, onTrouble)
  }

  /** Answers the moment that the recording counts from. What is recorded outside of `take` is left out of the file. */
  start(take: RecordedTime | null = null): number {
    const startedAtMs = steadyNow()
    this.take = take
    this.recorder.start(recorderSliceMs)
    this.time = new RecordedTime(startedAtMs)
    return startedAtMs
  }

  pause(): void {
    if (this.recorder.state !== 'recording') return
    this.recorder.pause()
    this.time?.pause(steadyNow())
  }

  resume(): void {
    if (this.recorder.state !== 'paused') return
    this.recorder.resume()
    this.time?.resume(steadyNow())
  }

  /** Ends the recorder, unless it has ended with its device, and waits until everything that it gave is written. */
  async stop(): Promise<void> {
    if (this.recorder.state !== 'inactive') {
      this.endedAtMs = steadyNow()
      this.recorder.stop()
    }
    if (this.time) await this.ended
    await this.writing
  }

  /** The stored file; null when nothing was recorded. */
  async store(): Promise<string | null> {
    await this.stop()
    if (!this.bytes) {
      await this.discard()
      return null
    }
    const durationMs = this.time?.at(this.endedAtMs ?? steadyNow())
    const answer = await this.host.finishPageRecording(this.recordingId, { durationMs })
    if (!answer.success) throw new Error(answer.message ?? 'Failed to store the recording.')
    if (!answer.path) throw new Error('Failed to save the recording.')
    return answer.path
  }

  /** On a busy machine several pieces have come before one is written; they go together. */
  private async write(): Promise<void> {
    while (this.waiting.length) {
      const next = new Blob(this.waiting.splice(0, piecesAtOnce))
      const bytes = await next.arrayBuffer()
      const stretches = this.time && this.take?.pauses.length ? this.take.stretchesIn(this.time, 0) : undefined
      const answer = await this.host.appendPageRecording(this.recordingId, bytes, stretches)
      if (!answer.success) throw new Error(answer.message ?? answer.error ?? 'The recording could not be written.')
      this.bytes += next.size
    }
  }

  async discard(): Promise<void> {
    this.recorder.ondataavailable = null
    if (this.recorder.state !== 'inactive') this.recorder.stop()
    await this.writing
    await this.host.discardPageRecording(this.recordingId)
  }
}
