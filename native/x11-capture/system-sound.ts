// The sound that the system plays, written beside the film and kept in time with it, whichever output it is played on.

import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Readable } from 'node:stream'
import { steadyNow } from '../../bridge/steady-time'
import { DefaultOutput } from './default-output'
import { SoundFile } from './sound-file'
import { BYTES_PER_SAMPLE, SAMPLE_RATE, SoundLine } from './sound-line'

const CHUNK_MS = 20
/** An output that was unplugged leaves another one; a sound server that has ended may come back. */
const RECONNECT_MS = 250
/** What has been heard is here by then. */
const LAST_SOUND_MS = 1000
/** A shorter silence is hardly heard. */
const NOTICED_MS = 1000

/** One connection to the sound server, to the output that was the default one when it began. */
interface Listener {
  ffmpeg: ChildProcessByStdio<null, Readable, Readable>
  ended: Promise<void>
}

export interface SystemSoundEvents {
  /** There was never anything to record. */
  onUnavailable(reason: string): void
  /** A part of the take has no sound. */
  onMissing(reason: string): void
  /** Another output, or the same one after it was lost. */
  onConnectedAgain(): void
}

export class SystemSound {
  /** Settles when the first sound has arrived, or when there is none. */
  readonly whenHeard: Promise<void>
  private tellHeard = () => {}
  private listener: Listener | null = null
  /** Becomes the listener as soon as it delivers. */
  private newest: Listener | null = null
  private monitor = ''
  private file: SoundFile | null = null
  private readonly line: SoundLine
  private readonly output: DefaultOutput
  private reconnecting: NodeJS.Timeout | null = null
  private wasHeard = false
  private lost: { at: number; reason: string } | null = null
  private ending = false

  /** `recordedMs` tells the place in the take of a moment, or null while nothing is recorded. */
  constructor(
    private readonly program: string,
    path: string,
    recordedMs: (moment: number) => number | null,
    private readonly events: SystemSoundEvents,
  ) {
    this.line = new SoundLine(recordedMs, (sound) => {
      this.file ??= new SoundFile(program, path, (error) => events.onMissing(error.message))
      this.file.write(sound)
    })
    this.whenHeard = new Promise((resolve) => { this.tellHeard = resolve })
    this.output = new DefaultOutput((monitor) => {
      if (monitor === null) return this.giveUp('No sound server answers, or "pactl" is missing')
      this.monitor = monitor
      this.connect()
    })
  }

  async finish(lengthMs: number): Promise<void> {
    this.ending = true
    this.output.close()
    if (this.reconnecting) clearTimeout(this.reconnecting)
    if (this.newest !== this.listener) this.newest?.ffmpeg.kill('SIGKILL')
    const { listener } = this
    listener?.ffmpeg.kill('SIGINT')
    // FFmpeg hears of it with the next sound, and an output that another program has taken gives none.
    const impatient = setTimeout(() => listener?.ffmpeg.kill('SIGKILL'), LAST_SOUND_MS)
    await listener?.ended
    clearTimeout(impatient)
    if (!this.wasHeard) return
    this.tellLoss()
    this.line.finish(lengthMs)
    await this.file?.finish()
  }

  private connect(): void {
    if (this.reconnecting) clearTimeout(this.reconnecting)
    if (this.newest !== this.listener) this.newest?.ffmpeg.kill('SIGKILL')
    this.newest = this.listen()
  }

  private listen(): Listener {
    const ffmpeg = spawn(this.program, [
      '-hide_banner', '-nostats', '-nostdin', '-loglevel', 'error',
      '-f', 'pulse', '-fragment_size', String((SAMPLE_RATE * BYTES_PER_SAMPLE * CHUNK_MS) / 1000), '-i', this.monitor,
      '-ac', '2', '-ar', String(SAMPLE_RATE), '-f', 's16le', '-flush_packets', '1', 'pipe:1',
    ], { stdio: ['ignore', 'pipe', 'pipe'] })
    let rest: Buffer = Buffer.alloc(0)
    ffmpeg.stdout.on('data', (bytes: Buffer) => {
      if (listener === this.newest && listener !== this.listener) this.takeOver(listener)
      if (listener !== this.listener) return
      const whole = rest.length > 0 ? Buffer.concat([rest, bytes]) : bytes
      const usable = whole.length - (whole.length % BYTES_PER_SAMPLE)
      rest = Buffer.from(whole.subarray(usable))
      this.line.add(whole.subarray(0, usable), steadyNow())
    })
    let report = ''
    ffmpeg.stderr.on('data', (text: Buffer) => { report = (report + text).slice(-2000) })
    const listener: Listener = {
      ffmpeg,
      ended: new Promise((resolve) => {
        ffmpeg.on('error', (error) => { report ||= error.message })
        ffmpeg.on('close', () => {
          resolve()
          this.noticeEnd(listener, report.trim())
        })
      }),
    }
    return listener
  }

  private takeOver(next: Listener): void {
    this.listener?.ffmpeg.kill('SIGKILL')
    this.listener = next
    this.line.flush()
    this.tellLoss()
    if (this.wasHeard) this.events.onConnectedAgain()
    this.wasHeard = true
    this.tellHeard()
  }

  private tellLoss(): void {
    if (this.lost && steadyNow() - this.lost.at > NOTICED_MS) this.events.onMissing(this.lost.reason)
    this.lost = null
  }

  private noticeEnd(ended: Listener, reason: string): void {
    if (this.ending) return
    if (ended === this.listener) {
      this.listener = null
      this.lost = { at: steadyNow(), reason }
    }
    if (ended !== this.newest) return
    if (!this.wasHeard) return this.giveUp(reason)
    this.reconnecting = setTimeout(() => this.connect(), RECONNECT_MS)
  }

  /** The host has been told that this take has none. */
  private giveUp(reason: string): void {
    this.output.close()
    this.events.onUnavailable(reason)
    this.tellHeard()
  }
}
