/*
 * Sends a worker the film and then segments to make, and answers what it asks for on the way. A
 * `prepare` request has the scene computed, remembered and its pictures sent; later `draw` and
 * `extend` requests find that scene again by its frame number. Finished chunks go to the callback
 * of the current `make`, whose promise settles with the `made` reply. Errors take another way,
 * through `onError`.
 */
import type { DeviceFrame } from '../../render/assets/device-frame'
import { transferOf } from '../../render/processor/prepared-frame'
import { ScenePictures } from '../../render/processor/scene-pictures'
import type { SceneFrame } from '../../render/scene/scene'
import type { ExtensionLayer } from '../extension-layer'
import type { SceneWalk } from './scene-walk'
import { FRAMES_AHEAD, type SegmentedFilm, type SegmentFigures, type SegmentReply, type SegmentRequest } from './segment-messages'
import type { Segment } from './segment-plan'

const startWorker = () => new Worker(new URL('./segment.worker.ts', import.meta.url), { type: 'module', name: 'segment' })

type Reply<Kind extends SegmentReply['kind']> = Extract<SegmentReply, { kind: Kind }>

export interface SegmentWorkerInit {
  film: SegmentedFilm
  scenes: SceneWalk
  deviceFrame: DeviceFrame['picture'] | null
  extensions: ExtensionLayer | null
  /** Draws with the scene library what the worker's painter cannot. */
  draw(scene: SceneFrame, request: Reply<'draw'>): Promise<VideoFrame>
  onError(error: unknown): void
}

/** The page's end of a worker that makes segments, one after the other. */
export class SegmentWorker {
  /**
   * Null until the first segment is made, then replaced as a whole by each `made` reply.
   */
  figures: SegmentFigures | null = null
  private readonly worker = startWorker()
  private readonly init: SegmentWorkerInit
  private readonly pictures: ScenePictures
  /** Frames that the worker has asked for and not yet painted. */
  private readonly asked: { frame: number; scene: SceneFrame }[] = []
  /** Frames are prepared in the order in which they are asked for. */
  private preparing: Promise<void> = Promise.resolve()
  /**
   * There is one pair of callbacks, so `make` must not be called again before its last promise has
   * settled.
   */
  private onChunk: (output: Reply<'chunk'>) => void = () => {}
  private onMade: () => void = () => {}

  constructor(init: SegmentWorkerInit) {
    this.init = init
    this.pictures = new ScenePictures(init.deviceFrame)
    this.worker.onmessage = ({ data }: MessageEvent<SegmentReply>) => this.receive(data)
    // Catches what the worker cannot report itself, such as a script that does not load; such an
    // event may have no message.
    this.worker.onerror = (event) => {
      event.preventDefault()
      init.onError(new Error(event.message || 'The worker that draws the film stopped'))
    }
    // Has to be the first message, as the worker creates its maker from it.
    this.post({ kind: 'film', film: init.film })
  }

  /** Settles when all of its pictures have been handed to `onChunk`. A failure goes to the owner. */
  make(segment: Segment, onChunk: (output: Reply<'chunk'>) => void): Promise<void> {
    this.onChunk = onChunk
    return new Promise((resolve) => {
      this.onMade = resolve
      this.post({ kind: 'make', segment })
    })
  }

  private receive(reply: SegmentReply): void {
    const { onError } = this.init
    switch (reply.kind) {
      case 'prepare':
        // The worker pairs answers with requests by their order alone, so a preparation begins
        // only when the one before it is over.
        this.preparing = this.preparing.then(() => this.prepare(reply)).catch(onError)
        return
      case 'draw':
        this.drawHere(reply).then((picture) => this.post({ kind: 'drawn', picture }, [picture]), onError)
        return
      case 'extend':
        this.extend(reply).catch(onError)
        return
      case 'chunk':
        return this.onChunk(reply)
      case 'made':
        this.figures = reply.figures
        return this.onMade()
      case 'error':
        return onError(new Error(reply.message))
    }
  }

  private async prepare({ frame, takenMs }: Reply<'prepare'>): Promise<void> {
    const scene = this.init.scenes.at(frame, takenMs)
    this.asked.push({ frame, scene })
    // No message tells when a frame has been painted, so scenes are dropped by count. A `draw` or
    // `extend` has to arrive before 2 * FRAMES_AHEAD later frames have been asked for, or
    // `sceneOf` finds nothing.
    if (this.asked.length > 2 * FRAMES_AHEAD) this.asked.shift()
    const prepared = await this.pictures.prepare(scene)
    const over = this.init.extensions?.drawAhead(scene)
    // The listed objects are moved, not copied, and cannot be used on the page afterwards.
    this.post({ kind: 'prepared', prepared, over }, [...transferOf(prepared), ...(over ? [over.pixels.buffer] : [])])
  }

  /**
   * Being async, it turns a throw from `sceneOf` into a rejection that reaches `onError`.
   */
  private async drawHere(request: Reply<'draw'>): Promise<VideoFrame> {
    return this.init.draw(this.sceneOf(request.frame), request)
  }

  private async extend({ frame, picture }: Reply<'extend'>): Promise<void> {
    const over = this.init.extensions!.drawPixels(this.sceneOf(frame), () => picture)
    // The picture was moved here, so the page has to close it.
    picture.close()
    this.post({ kind: 'extended', over }, over ? [over.pixels.buffer] : [])
  }

  private sceneOf(asked: number): SceneFrame {
    return this.asked.find(({ frame }) => frame === asked)!.scene
  }

  private post(request: SegmentRequest, moved: Transferable[] = []): void {
    this.worker.postMessage(request, moved)
  }

  /**
   * A `make` in progress never settles after this, so its caller must not wait for that promise
   * alone.
   */
  destroy(): void {
    this.worker.terminate()
  }
}
