// One FFmpeg that writes an export's picture while the page sends it: H.264 that it only puts into a file, or raw frames
// that it encodes.

import { spawn, type ChildProcessByStdio } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { ExportAudioMuxOptions, ExportedTemp, NativeExportStartOptions } from '../../bridge/export-records'
import { getFfmpegPath } from '../media/ffmpeg'
import { getDesktop } from '../running-desktop'
import { whyNotMade } from '../storage/plain-failure'
import { muxExportAudio } from './audio-mux'
import { buildRawVideoEncodeArgs, selectNativeEncoder } from './encoder-selection'
import { createExportFolder, deleteExportTemp, registerExportTemp } from './export-temps'
import { describeExit, endedWell } from './tracked-process'

const MIB = 1024 * 1024
const STREAM_QUEUE_BYTES = 32 * MIB
/** A disk may be busy with something else for a while: copying to a slow stick holds up all others. */
const DRAIN_LIMIT_MS = 2 * 60 * 1000
const CANCELLED = 'Native video export session was cancelled'

/** The page's H.264 carries no times: its frames follow each other at the frame rate. */
export function buildH264StreamCopyArgs(frameRate: number, outputPath: string): string[] {
  return [
    '-y', '-hide_banner', '-loglevel', 'error',
    '-f', 'h264', '-r', String(frameRate), '-i', 'pipe:0',
    '-an', '-c:v', 'copy', '-movflags', '+faststart', outputPath,
  ]
}

const isHardware = (encoderName: string) => /videotoolbox|nvenc|qsv|amf|mf/i.test(encoderName)

export class EncodeSession {
  private readonly cancelling = new AbortController()
  /** Settles when FFmpeg has gone; rejects when it failed. */
  private readonly ended: Promise<void>
  private writing: Promise<void> = Promise.resolve()
  private finishing: Promise<unknown> = Promise.resolve()
  private stderr = ''
  /** Why the process or its input failed, the first cause. */
  private failure: Error | null = null
  /** How FFmpeg ended, when it failed. */
  private exit = ''

  private constructor(
    readonly id: string,
    private readonly ffmpeg: ChildProcessByStdio<Writable, null, Readable>,
    private readonly outputPath: string,
    readonly encoderName: string,
    /** Of a raw frame; null where pieces may have any size. */
    private readonly frameBytes: number | null,
  ) {
    ffmpeg.stderr.setEncoding('utf8').on('data', (text: string) => (this.stderr += text))
    ffmpeg.stdin.on('error', (error) => this.fail(error))
    this.ended = new Promise((settle, reject) => {
      ffmpeg.on('error', (error) => {
        this.fail(error)
        reject(error)
      })
      ffmpeg.on('close', (code, signal) => {
        if (this.isCancelled || endedWell(code, this.stderr)) return settle()
        this.exit = describeExit(code, signal)
        reject(new Error(this.describeFailure(this.exit)))
      })
    })
    const letSleep = getDesktop().system.keepAwake('Exporting a video')
    // A failure is told to whoever finishes the session.
    void this.ended.catch(() => {}).finally(letSleep)
  }

  static async start(options: NativeExportStartOptions): Promise<EncodeSession> {
    const { width, height, frameRate, encodingMode, inputMode = 'rawvideo' } = options
    if (width % 2 !== 0 || height % 2 !== 0) throw new Error('Native export requires even output dimensions')
    const ffmpegPath = getFfmpegPath()
    const isStream = inputMode === 'h264-stream'
    const encoderName = isStream ? 'h264-stream-copy' : await selectNativeEncoder(ffmpegPath, encodingMode)
    const id = `tavrix-export-${Date.now()}-${randomUUID().slice(0, 6)}`
    const outputPath = join(await createExportFolder(), `${id}.mp4`)
    const args = isStream ? buildH264StreamCopyArgs(frameRate, outputPath) : buildRawVideoEncodeArgs(encoderName, options, outputPath)
    const ffmpeg = spawn(ffmpegPath, args, { stdio: ['pipe', 'ignore', 'pipe'], windowsHide: true })
    const session = new EncodeSession(id, ffmpeg, outputPath, encoderName, isStream ? null : width * height * 4)
    console.log(`[native-export] Started ${isHardware(encoderName) ? 'hardware' : 'software'} session ${session.id} with ${encoderName}`)
    return session
  }

  private get isCancelled(): boolean {
    return this.cancelling.signal.aborted
  }

  /** Pieces reach FFmpeg strictly in the order of the calls; after a failure every further write fails at once. */
  write(pieces: Uint8Array[]): Promise<void> {
    const { frameBytes } = this
    const wrong = frameBytes === null ? undefined : pieces.find((piece) => piece.byteLength !== frameBytes)
    if (wrong) {
      return Promise.reject(new Error(pieces.length > 1
        ? 'Native video export batch contained invalid frame sizes'
        : `Native video export expected ${frameBytes} bytes per frame but received ${wrong.byteLength}`))
    }
    const write = this.writing.then(async () => {
      for (const piece of pieces) await this.writePiece(piece)
    })
    this.writing = write.catch(() => {})
    return write
  }

  private async writePiece(piece: Uint8Array): Promise<void> {
    if (this.isCancelled) throw new Error(CANCELLED)
    const { stdin } = this.ffmpeg
    try {
      if (this.failure || !stdin.writable) throw this.failure ?? new Error('Native video export encoder is not accepting frames')
      stdin.write(piece)
      if (stdin.writableLength >= this.maxQueuedBytes) await this.waitForDrain()
    } catch (error) {
      this.fail(error as Error)
      // FFmpeg closes its input before it says why.
      await Promise.race([this.ended.catch(() => {}), new Promise((done) => setTimeout(done, 1000))])
      throw new Error(this.isCancelled ? CANCELLED : this.describeFailure((error as Error).message))
    }
  }

  private get maxQueuedBytes(): number {
    if (this.frameBytes === null) return STREAM_QUEUE_BYTES
    return Math.min(64 * MIB, Math.max(16 * MIB, 4 * this.frameBytes))
  }

  private waitForDrain(): Promise<void> {
    const { stdin } = this.ffmpeg
    return new Promise((settle, reject) => {
      const end = (error?: Error) => {
        clearTimeout(limit)
        stdin.off('drain', drained).off('error', end).off('close', closed)
        if (error) reject(error)
        else settle()
      }
      const drained = () => end()
      const closed = () => end(new Error('Native video export writer closed before draining'))
      const limit = setTimeout(() => end(new Error('Timed out while waiting for native export writer backpressure to clear')), DRAIN_LIMIT_MS)
      stdin.on('drain', drained).on('error', end).on('close', closed)
    })
  }

  private fail(error: Error): void {
    this.failure ??= error
  }

  /** What FFmpeg says is worth more than that its input is closed. */
  private describeFailure(fallback: string): string {
    const said = this.stderr.trim()
    const isOnlyClosed = /EPIPE|ECONNRESET|destroyed|write after end|not accepting/i.test(this.failure?.message ?? '')
    const cause = isOnlyClosed ? '' : this.failure?.message
    return whyNotMade(said || cause || this.exit || fallback)
  }

  /** Closes the picture and adds the sound. A session ends here, whatever comes of it: a failed one leaves no file. */
  finish(audio: ExportAudioMuxOptions): Promise<ExportedTemp> {
    const finish = this.complete(audio).catch(async (error) => {
      this.ffmpeg.kill('SIGKILL')
      await this.ended.catch(() => {})
      await deleteExportTemp(this.outputPath)
      throw this.isCancelled ? new Error(CANCELLED) : error
    })
    this.finishing = finish.catch(() => {})
    return finish
  }

  private async complete(audio: ExportAudioMuxOptions): Promise<ExportedTemp> {
    await this.writing
    if (!this.failure) this.ffmpeg.stdin.end()
    else if (!this.ffmpeg.killed) this.ffmpeg.kill('SIGKILL')
    await this.ended
    // A piece that got lost is a hole in the film, even if FFmpeg did not mind.
    if (this.failure) throw new Error(this.describeFailure(this.failure.message))
    const { signal } = this.cancelling
    signal.throwIfAborted()
    const { outputPath, metrics } = await muxExportAudio(this.outputPath, audio, { signal })
    registerExportTemp(outputPath)
    return { tempPath: outputPath, metrics }
  }

  /** Ends FFmpeg, also while it adds the sound, and deletes what was written. */
  async cancel(): Promise<void> {
    this.cancelling.abort()
    this.ffmpeg.stdin.destroy()
    this.ffmpeg.kill('SIGKILL')
    await this.ended.catch(() => {})
    await this.writing
    await this.finishing
    await deleteExportTemp(this.outputPath)
  }
}
