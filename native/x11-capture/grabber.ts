// One run of FFmpeg that films a drawable of the X server and hands over the encoded pictures.

import { spawn, type ChildProcessByStdio } from 'node:child_process'
import { constants, getPriority, setPriority } from 'node:os'
import type { Readable, Writable } from 'node:stream'
import { clockShift } from '../../bridge/steady-time'
import { ENCODED_STREAM_OUTPUT, EncodedStream } from './encoded-stream'

export interface GrabbedArea {
  /** The X display with its screen, such as ":0.0". */
  display: string
  /** A window or pixmap; the whole screen without one. */
  drawable?: number
  x: number
  y: number
  width: number
  height: number
}

export interface GrabbedPicture {
  takenAtMs: number
  isKey: boolean
  data: Buffer
}

export interface GrabberEvents {
  /** The encoder has taken the first picture. The description is an MP4 one and holds for all pictures that follow. */
  onStart(firstPictureAtMs: number, description: Buffer): void
  onPicture(picture: GrabbedPicture): void
}

/** One run that films: loads, waits for `start`, and hands over pictures until `stop`. */
export interface FilmGrabber {
  /** Settles when all pictures have been handed over. */
  readonly ended: Promise<{ output: string }>
  /** Takes pictures all the time, and not only when something has changed. */
  readonly isSteady: boolean
  /** The times of all pictures that follow are wrong. */
  readonly isOutOfTime: boolean
  start(): void
  /** Hands over what it has and ends. */
  stop(): void
  kill(): void
}

// Players take untagged video of this size for BT.709 whatever it is. The faster kind of scaling moves the picture by a
// little more with each column. From version 7 on FFmpeg has the colours' names from the pictures, and heeds no option.
export const TO_VIDEO = 'scale=out_color_matrix=bt709:out_range=tv:flags=bilinear,format=yuv420p,' +
  'setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709:range=tv'

/** A picture that comes up to this share of a frame late still belongs to that frame. */
export const LATE_SHARE = 0.9
/** One that would have to wait longer than this share of a frame for its turn is one too many. */
export const WAITING_SHARE = 0.6
/** What waits for the encoder is lost when FFmpeg is told to end. */
const QUEUE_SECONDS = 0.1
const FILM_START = /Input #1, x11grab.*?start: (\d+\.\d+)/s
/** Sets that smaller go unnoticed. */
const CLOCK_SET_MS = 100

/**
 * One picture for each frame of the grid at most, and none made up where the grabber came late. After a delay the grabber
 * takes several at once; those too many are dropped before they cost anything.
 */
const onGrid = (fps: number) =>
  `select='if(gt(ld(0)-t*${fps},${WAITING_SHARE}),0,st(0,max(ld(0),ceil(t*${fps}-${LATE_SHARE}))+1))'`

function grabberInput({ display, drawable, x, y, width, height }: GrabbedArea, fps: number): string[] {
  return [
    // A queue puts the grabbing on a thread of its own, so that encoding does not delay it.
    '-thread_queue_size', String(Math.ceil(fps * QUEUE_SECONDS)),
    // The rate is known; finding it out would take a third of a second.
    '-fpsprobesize', '0',
    '-f', 'x11grab', '-framerate', String(fps), '-draw_mouse', '0',
    ...(drawable ? ['-window_id', String(drawable)] : []),
    '-video_size', `${width}x${height}`, '-grab_x', String(x), '-grab_y', String(y), '-i', display,
  ]
}

export const filmEncoding = (fps: number) => [
  '-c:v', 'libx264', '-preset', 'superfast', '-crf', '20',
  // Without B-frames a take can be cut after any picture; short groups make seeking quick in the editor.
  '-bf', '0', '-g', String(fps),
]

function grabberArguments(area: GrabbedArea, fps: number): string[] {
  return [
    '-hide_banner', '-nostats', '-nostdin',
    // A gate: FFmpeg opens its inputs in turn and waits here, loaded and ready, until the four bytes of this tiny
    // picture arrive. Going on after a pause then takes no time worth mentioning.
    '-f', 'rawvideo', '-pixel_format', 'gray', '-video_size', '2x2', '-i', 'pipe:0',
    ...grabberInput(area, fps), '-vf', `${onGrid(fps)},${TO_VIDEO}`, '-map', '1:v',
    ...filmEncoding(fps),
    '-vsync', 'passthrough', '-enc_time_base', '-1',
    ...ENCODED_STREAM_OUTPUT,
  ]
}

/** A picture that is taken late is lost, other work only waits a little. Not every user may ask for this. */
export function takePrecedence(pid: number | undefined): void {
  try {
    setPriority(pid!, Math.min(getPriority(), constants.priority.PRIORITY_HIGH))
  } catch {
    // Then as everybody else.
  }
}

export class Grabber implements FilmGrabber {
  readonly isSteady = true
  private readonly ffmpeg: ChildProcessByStdio<Writable, Readable, Readable>
  private output = ''
  private firstPictureAtMs: number | null = null
  /** What came before the first picture's time was known. */
  private early: Buffer[] = []
  private readonly pictures: EncodedStream
  private clockShift = clockShift()
  readonly ended: Promise<{ output: string }>

  /** Loads FFmpeg and lets it wait for `start`. */
  constructor(program: string, area: GrabbedArea, fps: number, events: GrabberEvents) {
    this.ffmpeg = spawn(program, grabberArguments(area, fps), { stdio: ['pipe', 'pipe', 'pipe'] })
    takePrecedence(this.ffmpeg.pid)
    this.ended = new Promise((resolve) => {
      this.ffmpeg.on('error', (error) => resolve({ output: error.message }))
      this.ffmpeg.on('close', () => resolve({ output: this.output.trim() }))
    })
    this.ffmpeg.stdin.on('error', () => {})
    this.ffmpeg.stderr.on('data', (text: Buffer) => this.readReport(text.toString()))
    this.pictures = new EncodedStream({
      onDescription: (description) => events.onStart(this.firstPictureAtMs!, description),
      onSample: (timeMs, data) => events.onPicture({ takenAtMs: this.firstPictureAtMs! + timeMs, isKey: holdsKeyPicture(data), data }),
    })
    this.ffmpeg.stdout.on('data', (bytes: Buffer) => {
      if (this.firstPictureAtMs === null) this.early.push(bytes)
      else this.pictures.add(bytes)
    })
  }

  start(): void {
    this.clockShift = clockShift()
    this.ffmpeg.stdin.end(Buffer.alloc(4))
  }

  /** The machine's clock was put forward or back, and the grabber stamps its pictures with it: the times of all that follow are wrong. */
  get isOutOfTime(): boolean {
    return Math.abs(clockShift() - this.clockShift) > CLOCK_SET_MS
  }

  /** Lets FFmpeg hand over what it has and end. */
  stop(): void {
    this.ffmpeg.kill('SIGINT')
  }

  kill(): void {
    this.ffmpeg.kill('SIGKILL')
  }

  private readReport(text: string): void {
    // The beginning holds what matters, the end the reason of a failure.
    this.output = this.output.length > 20_000 ? this.output.slice(0, 8_000) + this.output.slice(-8_000) + text : this.output + text
    if (this.firstPictureAtMs !== null) return
    // The grabber stamps its pictures with the machine's clock, and only here does it tell the first stamp.
    const start = FILM_START.exec(this.output)
    if (!start) return
    this.firstPictureAtMs = Number(start[1]) * 1000 - this.clockShift
    for (const bytes of this.early.splice(0)) this.pictures.add(bytes)
  }
}

/** Looks for an IDR slice among the picture's units, each of which has its length in front. */
export function holdsKeyPicture(data: Buffer): boolean {
  for (let offset = 0; offset + 4 < data.length; offset += 4 + data.readUInt32BE(offset)) {
    if ((data[offset + 4] & 0x1f) === 5) return true
  }
  return false
}
