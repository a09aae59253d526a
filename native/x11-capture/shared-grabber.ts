import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { steadyNow } from '../../bridge/steady-time'
import { ENCODED_STREAM_OUTPUT, EncodedStream } from './encoded-stream'
import { filmEncoding, holdsKeyPicture, takePrecedence, TO_VIDEO, type FilmGrabber, type GrabberEvents } from './grabber'
import type { SharedPicture, SharedScreen } from './shared-screen'
import { placeWindow, type PictureSize } from './window-fit'

/** Pictures come with each change, on some desktops more often than the film has frames. */
const LEAST_SHARE_OF_FRAME = 0.6

/** One run of FFmpeg that encodes what the user shares, as large as it is now. */
export class SharedGrabber implements FilmGrabber {
  readonly isSteady = false
  /** The pictures' times are our own. */
  readonly isOutOfTime = false
  readonly ended: Promise<{ output: string }>
  private readonly ffmpeg: ChildProcessByStdio<Writable, Readable, Readable>
  private readonly size: PictureSize
  private readonly leastMs: number
  /** Of the pictures that the encoder still has. */
  private readonly takenAtMs: number[] = []
  private lastAtMs = -Infinity
  private output = ''
  private release = () => {}

  constructor(program: string, private readonly screen: SharedScreen, film: PictureSize, fps: number, events: GrabberEvents) {
    const { width, height, pixels } = screen.last
    this.size = { width, height }
    this.leastMs = (1000 / fps) * LEAST_SHARE_OF_FRAME
    this.ffmpeg = spawn(program, [
      '-hide_banner', '-nostats', '-f', 'rawvideo', '-pixel_format', pixels, '-video_size', `${width}x${height}`, '-framerate', String(fps), '-i', 'pipe:0',
      '-vf', `${fitInto(film, this.size)},${TO_VIDEO}`, ...filmEncoding(fps),
      // A screen that stands still sends nothing that would push the last picture out.
      '-tune', 'zerolatency',
      '-vsync', 'passthrough', ...ENCODED_STREAM_OUTPUT,
    ], { stdio: ['pipe', 'pipe', 'pipe'] })
    // The pictures go through this program too.
    for (const pid of [this.ffmpeg.pid, process.pid]) takePrecedence(pid)
    this.ended = new Promise((resolve) => {
      this.ffmpeg.on('error', (error) => resolve({ output: error.message }))
      this.ffmpeg.on('close', () => resolve({ output: this.output.trim() }))
    })
    this.ffmpeg.stdin.on('error', () => {})
    this.ffmpeg.stderr.on('data', (text: Buffer) => { this.output = (this.output + text).slice(-8000) })
    const pictures = new EncodedStream({
      onDescription: (description) => events.onStart(this.takenAtMs[0], description),
      onSample: (_timeMs, data) => events.onPicture({ takenAtMs: this.takenAtMs.shift()!, isKey: holdsKeyPicture(data), data }),
    })
    this.ffmpeg.stdout.on('data', (bytes: Buffer) => pictures.add(bytes))
  }

  start(): void {
    this.release = this.screen.follow((picture) => this.take(picture, picture.takenAtMs))
    this.take(this.screen.last, steadyNow())
  }

  stop(): void {
    this.release()
    this.ffmpeg.stdin.end()
  }

  kill(): void {
    this.release()
    this.ffmpeg.kill('SIGKILL')
  }

  private take({ width, height, data }: SharedPicture, atMs: number): void {
    // Another grabber is on its way for the new size.
    if (width !== this.size.width || height !== this.size.height) return
    // One that the encoder has no time for is one too many.
    if (atMs - this.lastAtMs < this.leastMs || this.ffmpeg.stdin.writableLength > data.length) return
    this.lastAtMs = atMs
    this.takenAtMs.push(atMs)
    this.ffmpeg.stdin.write(data)
  }
}

/** A window that has another size than at first lies in the film as on other desktops. */
function fitInto(film: PictureSize, size: PictureSize): string {
  const { x, y, width, height } = placeWindow(size, film)
  return width >= film.width && height >= film.height ? `crop=${film.width}:${film.height}:0:0` : `scale=${width}:${height}:flags=bilinear,pad=${film.width}:${film.height}:${x}:${y}`
}
