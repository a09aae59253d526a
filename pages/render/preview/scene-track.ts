/*
 * Turns each scene frame into prepared data, hands it to a worker and waits for the reply, so that
 * one request is open at a time. The worker is started by the first draw and kept while size,
 * colours or device frame change; a failure ends it, and the next draw starts another. Each
 * frame's number travels as its timestamp through the track and comes back from the video element,
 * which tells which frame is on the page. Where a draw gives false, the caller has to draw the
 * frame by other means.
 */
import { deepEqual } from '../../model/deep-equal'
import { imageRenewals, isVideoPath } from '../assets/asset-sources'
import type { DeviceFrame } from '../assets/device-frame'
import { completeColorSpace } from '../processor/colors'
import { transferOf } from '../processor/prepared-frame'
import { ScenePictures } from '../processor/scene-pictures'
import type { Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import type { PreviewPictures, PreviewSurface } from './preview-surface'
import type { TrackReply, TrackRequest } from './scene-track-protocol'

/** A worker that fails this often in a row will go on failing. */
const mostFailures = 3
/** Frames are told apart by their times in the track. */
const stepUs = 1000
const againMs = 30

interface PaintingFor {
  size: Size
  colorSpace: VideoColorSpaceInit
  deviceFrame: DeviceFrame['picture'] | null
  renewals: number
}

interface Painting {
  for: PaintingFor
  worker: Worker
  pictures: ScenePictures
}

/** Draws without a graphics card and beside the page's thread: a worker paints the frames into a video track, which an element plays. */
export class SceneTrack implements PreviewSurface {
  readonly view = document.createElement('video')
  readonly pixelRatio = window.devicePixelRatio || 1
  readonly heldMs = 0
  private painting: Painting | null = null
  private answer: (reply: TrackReply) => void = () => {}
  private failures = 0
  /**
   * Goes on counting when a worker is replaced, so that no two frames share a number.
   */
  private lastNumber = 0
  private hasShown = false
  /**
   * Callbacks of frames sent but not yet seen, in rising order of their numbers.
   */
  private readonly unseen = new Map<number, () => void>()
  deviceFrame: DeviceFrame['picture'] | null = null

  /** @param hasCursor false when the cursor's pictures could not be loaded */
  constructor(private readonly hasCursor: boolean) {
    this.view.muted = true
    this.view.className = 'absolute top-0 left-0 max-w-none'
    this.awaitPicture()
  }

  async draw(frame: SceneFrame, { recording, wallpaper }: PreviewPictures, onShown: () => void): Promise<boolean> {
    // The count returns to zero only after a reply without an error, so once the limit is reached
    // no worker is started again.
    if (this.failures === mostFailures) return false
    try {
      const { pictures } = await this.open({ size: frame.canvas, colorSpace: completeColorSpace(recording), deviceFrame: this.deviceFrame, renewals: imageRenewals() })
      const prepared = await pictures.prepare(this.drawable(frame, wallpaper !== null))
      // Transferring a VideoFrame takes it away from the page, but the stage may draw the same
      // picture again. The worker therefore gets clones, and closes them.
      const own = { recording: recording.clone(), wallpaper: wallpaper?.clone() ?? null }
      const number = ++this.lastNumber
      this.unseen.set(number, onShown)
      const missing = await this.ask({ timestampUs: number * stepUs, paint: { prepared, pictures: own } }, [
        own.recording, ...(own.wallpaper ? [own.wallpaper] : []), ...transferOf(prepared),
      ])
      // A reply that names missing things still comes from a working worker, and does not count as
      // a failure.
      this.failures = 0
      if (missing.length === 0) await this.repeatUntilShown(number)
      return missing.length === 0
    } catch (error) {
      console.warn('[preview] The compositor has failed:', error)
      this.failures += 1
      this.end()
      return false
    }
  }

  destroy(): void {
    this.end()
    this.view.srcObject = null
    this.view.remove()
  }

  /** The page itself shows the colour that a transition dips the picture into. */
  private drawable(frame: SceneFrame, hasWallpaperPicture: boolean): SceneFrame {
    const layers = frame.layers.filter((layer) => this.hasCursor || layer.kind !== 'cursor').map((layer) =>
      // Black until the film has opened.
      layer.kind === 'background' && isVideoPath(layer.wallpaper) && !hasWallpaperPicture ? { ...layer, wallpaper: '#000000', blurPx: 0 } : layer)
    return { ...frame, transition: { ...frame.transition, dip: null }, layers }
  }

  private async open(wanted: PaintingFor): Promise<Painting> {
    const before = this.painting
    // The device frame's picture is compared by identity, everything else by value.
    if (before && before.for.deviceFrame === wanted.deviceFrame && deepEqual({ ...before.for, deviceFrame: null }, { ...wanted, deviceFrame: null })) return before
    const { size, colorSpace, deviceFrame } = wanted
    // A worker that begins anew has lost the pictures handed to it, so the record of them starts
    // afresh too.
    const painting = { for: wanted, worker: before?.worker ?? this.startWorker(), pictures: new ScenePictures(deviceFrame) }
    // Has to be set before asking, because the request goes to the worker found here.
    this.painting = painting
    // Whole pixels, or every line would be a little blurred.
    Object.assign(this.view.style, { width: `${size.width / this.pixelRatio}px`, height: `${size.height / this.pixelRatio}px` })
    if (before) await this.ask({ size, colorSpace })
    else {
      // The writable end moves to the worker, which then feeds the track without the page's
      // thread. It can be moved only once, so later changes of size send none.
      const generator = new MediaStreamTrackGenerator({ kind: 'video' })
      this.hasShown = false
      this.view.srcObject = new MediaStream([generator])
      this.view.play().catch(() => {})
      await this.ask({ size, colorSpace, writable: generator.writable }, [generator.writable])
    }
    return painting
  }

  private startWorker(): Worker {
    const worker = new Worker(new URL('./scene-track.worker.ts', import.meta.url), { type: 'module', name: 'preview' })
    worker.onmessage = ({ data }: MessageEvent<TrackReply>) => this.answer(data)
    worker.onerror = (event) => {
      event.preventDefault()
      this.answer({ error: event.message || 'The worker stopped' })
    }
    return worker
  }

  private ask(request: TrackRequest, moved: Transferable[] = []): Promise<string[]> {
    return new Promise((resolve, reject) => {
      // There is one place for an answer, so a second request before the reply would leave the
      // first one unsettled.
      this.answer = (reply) => ('error' in reply ? reject(new Error(reply.error)) : resolve(reply.missing))
      this.painting!.worker.postMessage(request, moved)
    })
  }

  /** An element shows nothing of what the track brings before it has opened it, and nobody tells when that is. */
  private async repeatUntilShown(number: number): Promise<void> {
    // Gives up after 30 attempts, at least 900 ms. Frame 7 is repeated at 7000 to 7029 µs, which
    // stays below the 8000 of frame 8 and so still counts as frame 7.
    for (let attempt = 0; !this.hasShown && attempt < 30 && this.painting; attempt += 1) {
      await this.ask({ timestampUs: number * stepUs + attempt })
      await new Promise((resolve) => setTimeout(resolve, againMs))
    }
  }

  private awaitPicture(): void {
    // The browser calls back for one picture only, so each call asks for the next.
    this.view.requestVideoFrameCallback((_, { mediaTime }) => {
      this.awaitPicture()
      this.hasShown = true
      // Half a microsecond makes up for rounding in the seconds: 6999.9999 µs still gives 7, not
      // 6.
      const shown = Math.floor((mediaTime * 1e6 + 0.5) / stepUs)
      // With 5, 6 and 7 waiting and 6 shown, 5 is dropped unheard, 6 is told and 7 goes on
      // waiting.
      for (const [number, onShown] of this.unseen) {
        if (number > shown) break
        this.unseen.delete(number)
        if (number === shown) onShown()
      }
    })
  }

  private end(): void {
    // Also stops the repeating, which looks for a painting before each attempt.
    this.painting?.worker.terminate()
    this.painting = null
    this.unseen.clear()
    this.answer = () => {}
  }
}
