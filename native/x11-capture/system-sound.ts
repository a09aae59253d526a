// The sound that the system plays, written beside the video and kept in time with it: pauses are cut out, and silence
// stands where the sound server sent nothing.

import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

const SAMPLE_RATE = 48_000
const BYTES_PER_SAMPLE = 4
const CHUNK_MS = 20
/** How far sound and picture may drift apart before the sound is put right. */
const DRIFT_LIMIT_MS = 40
/** Sound that is late for a moment has only been delivered late; when all of it is late for so long, some is missing. */
const GAP_JUDGEMENT_MS = 3000

/** Tells when the sound of a stream was played, from when its pieces arrive: often late, never early. */
export class SoundClock {
  private startedAt = Infinity
  private passedMs = 0
  private leastDelay = Infinity
  private judgedAt = 0

  /** Gives the moment at which a piece that has just arrived began. */
  place(arrivedAt: number, lengthMs: number): number {
    const latest = arrivedAt - lengthMs
    this.startedAt = Math.min(this.startedAt, latest - this.passedMs)
    this.leastDelay = Math.min(this.leastDelay, latest - this.passedMs - this.startedAt)
    if (arrivedAt - this.judgedAt > GAP_JUDGEMENT_MS) {
      if (this.judgedAt > 0 && this.leastDelay > DRIFT_LIMIT_MS) this.startedAt += this.leastDelay
      this.leastDelay = Infinity
      this.judgedAt = arrivedAt
    }
    const began = this.startedAt + this.passedMs
    this.passedMs += lengthMs
    return began
  }
}

export class SystemSound {
  private readonly source: ChildProcessByStdio<null, Readable, Readable>
  private encoder: ChildProcessByStdio<Writable, null, null> | null = null
  private encoded: Promise<void> = Promise.resolve()
  private writtenSamples = 0
  private jumped = true
  private readonly clock = new SoundClock()
  private rest: Buffer = Buffer.alloc(0)
  private report = ''
  private readonly sourceEnded: Promise<void>

  /** `recordedMs` tells the place in the take of a moment, or null while nothing is recorded. */
  constructor(
    private readonly program: string,
    private readonly path: string,
    private readonly recordedMs: (moment: number) => number | null,
    onUnavailable: (reason: string) => void,
  ) {
    this.source = spawn(program, [
      '-hide_banner', '-nostats', '-nostdin', '-loglevel', 'error',
      '-f', 'pulse', '-fragment_size', String((SAMPLE_RATE * BYTES_PER_SAMPLE * CHUNK_MS) / 1000), '-i', '@DEFAULT_MONITOR@',
      '-ac', '2', '-ar', String(SAMPLE_RATE), '-f', 's16le', '-flush_packets', '1', 'pipe:1',
    ], { stdio: ['ignore', 'pipe', 'pipe'] })
    this.source.stdout.on('data', (bytes: Buffer) => this.take(bytes))
    this.source.stderr.on('data', (text: Buffer) => { this.report = (this.report + text).slice(-2000) })
    this.sourceEnded = new Promise((resolve) => {
      this.source.on('error', (error) => {
        onUnavailable(error.message)
        resolve()
      })
      this.source.on('close', () => {
        if (!this.encoder) onUnavailable(this.report.trim())
        resolve()
      })
    })
  }

  /** After a pause the sound goes on exactly where the picture does. */
  realign(): void {
    this.jumped = true
  }

  async finish(durationMs: number): Promise<void> {
    this.source.kill('SIGINT')
    await this.sourceEnded
    if (!this.encoder) return
    const missing = Math.round((durationMs / 1000) * SAMPLE_RATE) - this.writtenSamples
    if (missing > 0) this.write(Buffer.alloc(missing * BYTES_PER_SAMPLE))
    this.encoder.stdin.end()
    await this.encoded
  }

  private take(bytes: Buffer): void {
    const whole = this.rest.length > 0 ? Buffer.concat([this.rest, bytes]) : bytes
    const usable = whole.length - (whole.length % BYTES_PER_SAMPLE)
    this.rest = Buffer.from(whole.subarray(usable))
    let sound = whole.subarray(0, usable)

    const lengthMs = (sound.length / BYTES_PER_SAMPLE / SAMPLE_RATE) * 1000
    const beganMs = this.recordedMs(this.clock.place(Date.now(), lengthMs))
    if (beganMs === null || beganMs + lengthMs <= 0) return
    const ahead = this.writtenSamples - Math.round((beganMs / 1000) * SAMPLE_RATE)
    if (this.jumped || Math.abs(ahead) > (DRIFT_LIMIT_MS / 1000) * SAMPLE_RATE) {
      this.jumped = false
      if (ahead < 0) this.write(Buffer.alloc(-ahead * BYTES_PER_SAMPLE))
      else sound = sound.subarray(Math.min(sound.length, ahead * BYTES_PER_SAMPLE))
    }
    this.write(sound)
  }

  private write(sound: Buffer): void {
    if (sound.length === 0) return
    this.encoder ??= this.startEncoder()
    this.writtenSamples += sound.length / BYTES_PER_SAMPLE
    this.encoder.stdin.write(sound)
  }

  /** When this program is killed, the encoder sees its input end and still finishes the file. */
  private startEncoder() {
    const encoder = spawn(this.program, [
      '-hide_banner', '-loglevel', 'error', '-y', '-f', 's16le', '-ar', String(SAMPLE_RATE), '-ac', '2', '-i', 'pipe:0',
      '-c:a', 'aac', '-b:a', '192k', '-f', 'mp4', this.path,
    ], { stdio: ['pipe', 'ignore', 'ignore'], detached: true })
    encoder.stdin.on('error', () => {})
    this.encoded = new Promise((resolve) => {
      encoder.on('error', () => resolve())
      encoder.on('close', () => resolve())
    })
    return encoder
  }
}
