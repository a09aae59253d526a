import { spawn, type ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { steadyNow } from '../../bridge/steady-time'
import { edgeColour } from './edge-colour'
import { ENCODED_STREAM_OUTPUT, EncodedStream } from './encoded-stream'
import { filmEncoding, holdsKeyPicture, LATE_SHARE, takePrecedence, TO_VIDEO, WAITING_SHARE, type FilmGrabber, type GrabberEvents } from './grabber'
import type { SharedPicture, SharedScreen } from './shared-screen'
import { placeWindow, type PictureSize } from './window-fit'

/** A picture that had no room is offered again after this long. */
const AGAIN_MS = 5

/** One run of FFmpeg that encodes what the user shares, as large as it is now. */
export class SharedGrabber implements FilmGrabber {
  readonly isSteady = false
  /** The pictures' times are our own. */
  readonly isOutOfTime = false
  readonly ended: Promise<{ output: string }>
  private readonly ffmpeg: ChildProcessByStdio<Writable, Readable, Readable>
  private readonly size: PictureSize
  /** Of the pictures that the encoder still has. */
  private readonly takenAtMs: number[] = []
  private beganAtMs: number | null = null
  /** The first frame since then that has no picture yet. */
  private freeFrame = 0
  private output = ''
  private release = () => {}
  private later: NodeJS.Timeout | undefined

  constructor(program: string, private readonly screen: SharedScreen, film: PictureSize, private readonly fps: number, events: GrabberEvents) {
    const { width, height, pixels } = screen.last
    this.size = { width, height }
    this.ffmpeg = spawn(program, [
      '-hide_banner', '-nostats', '-f', 'rawvideo', '-pixel_format', pixels, '-video_size', `${width}x${height}`, '-framerate', String(fps), '-i', 'pipe:0',
      '-vf', `${fitInto(film, this.size, edgeColour(screen.last))},${TO_VIDEO}`, ...filmEncoding(fps),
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
    this.letGo()
    this.ffmpeg.stdin.end()
  }

  kill(): void {
    this.letGo()
    this.ffmpeg.kill('SIGKILL')
  }

  private letGo(): void {
    this.release()
    clearTimeout(this.later)
  }

  private take({ width, height, data }: SharedPicture, atMs: number): void {
    clearTimeout(this.later)
    // Another grabber is on its way for the new size.
    if (width !== this.size.width || height !== this.size.height) return
    this.beganAtMs ??= atMs
    const passed = ((atMs - this.beganAtMs) * this.fps) / 1000
    // A screen may change more often than the film has frames, or than the encoder has time for. But when no other picture
    // follows, this is what it goes on showing.
    if (this.freeFrame - passed > WAITING_SHARE || this.ffmpeg.stdin.writableLength > data.length) {
      this.later = setTimeout(() => this.take(this.screen.last, steadyNow()), AGAIN_MS)
      return
    }
    this.freeFrame = Math.max(this.freeFrame, Math.ceil(passed - LATE_SHARE)) + 1
    this.takenAtMs.push(atMs)
    this.ffmpeg.stdin.write(data)
  }
}

/** A window that has another size than at first lies in the film as on other desktops, on a ground of its own colour. */
function fitInto(film: PictureSize, size: PictureSize, ground: string): string {
  const { x, y, width, height } = placeWindow(size, film)
  return width >= film.width && height >= film.height ? `crop=${film.width}:${film.height}:0:0` : `scale=${width}:${height}:flags=bilinear,pad=${film.width}:${film.height}:${x}:${y}:${ground}`
}
