import { deepEqual } from '../../model/deep-equal'
import { sourceToPlayedMs } from '../../model/played-timeline'
import type { SourceMs } from '../../model/time'
import { isVideoPath } from '../assets/asset-sources'
import { loadCursorAssets } from '../assets/cursor-assets'
import type { DeviceFrame } from '../assets/device-frame'
import { hasGraphicsCard } from '../graphics-card/graphics-card'
import type { SourceZoom } from '../scene/active-zoom'
import type { FilmSizes } from '../scene/bubbles'
import { isOverlay } from '../scene/layers'
import type { RenderLayout, Size } from '../scene/layout'
import type { SceneFrame, SceneMoment, SceneProject, SceneSizes } from '../scene/scene'
import { composeScene, createSceneState, layoutScene, resetSceneState } from '../scene/scene'
import { hiddenInPicture } from './hidden-in-picture'
import type { PreviewSurface } from './preview-surface'
import { SceneCanvas } from './scene-canvas'
import { SceneTrack } from './scene-track'

export interface PreviewMode {
  playing: boolean
  /** While a zoom's frame is moved, the whole picture shows. */
  holdCamera: boolean
  /** While an annotation is edited, it shows at every moment at which the preview rests. */
  heldAnnotationId?: string | null
  /** Nothing is drawn until this ends. */
  suspended: boolean
}

const noZooms: readonly SourceZoom[] = []

const followsSame = (before: SceneProject, project: SceneProject) =>
  before.cursorTelemetry === project.cursorTelemetry && deepEqual(before.zoomRegions, project.zoomRegions)

/** Display frames come 60 times a second, or more often than eyes need. */
const shortestFrameMs = 14

/** Films play by themselves and count only by their place. */
const looksSame = (one: SceneFrame, other: SceneFrame) => {
  const look = ({ camera, cameraBlur, transition, layers }: SceneFrame) => ({
    camera, cameraBlur, transition, layers: layers.map((layer) => (layer.kind === 'film' ? layer.outline : layer.kind === 'background' ? null : layer)),
  })
  return deepEqual(look(one), look(other))
}

/** The scene on a canvas of one size, carried on from frame to frame. */
class SteppedScene {
  layout: RenderLayout | null = null
  private readonly state = createSceneState()
  private sizes: SceneSizes | null = null

  arrange(project: SceneProject | null, sizes: SceneSizes): void {
    this.sizes = sizes
    this.layout = project && layoutScene(project, sizes)
    // The carried positions are canvas pixels of the layout before.
    this.reset()
  }

  reset(): void {
    resetSceneState(this.state)
  }

  compose(project: SceneProject, films: FilmSizes, moment: SceneMoment): SceneFrame {
    return composeScene(project, { ...this.sizes!, films }, this.layout!, this.state, moment)
  }
}

/** What a surface draws, and the same in page pixels, for everybody else. */
interface ComposedFrame {
  frame: SceneFrame
  /** In the screen's own pixels. */
  fine: SceneFrame
}

/**
 * The drawn part of the preview: keeps the scene, and has it drawn whenever something about it has changed. Without a
 * graphics card that is done beside the page's thread, and the scene library draws only what is not possible there.
 */
export class PreviewStage {
  private project: SceneProject | null = null
  private heldProject: SceneProject | null = null
  private canvasSize: Size = { width: 0, height: 0 }
  private shape = 1
  private videoSize: Size = { width: 0, height: 0 }
  private deviceFrame: DeviceFrame | null = null
  private readonly scene = new SteppedScene()
  private readonly fineScene = new SteppedScene()
  private mode: PreviewMode = { playing: false, holdCamera: false, suspended: false }
  private timeMs = 0
  private picture: VideoFrame | null = null
  private waiting: { picture: VideoFrame; timeMs: number } | null = null
  private drawRequest: number | null = null
  private isDue = false
  private isDrawing = false
  private drawnAt = 0
  private drawn: SceneFrame | null = null
  private destroyed = false
  private shownSurface: PreviewSurface | null = null
  /** Told of every drawn frame as it shows. */
  onFrame: (frame: SceneFrame) => void = () => {}
  /** Asked for each frame, as films open when they can. */
  filmSizes: () => FilmSizes = () => ({})
  /** The present picture of a moving wallpaper, which becomes the caller's. */
  wallpaperPicture: () => VideoFrame | null = () => null
  /** What was drawn has gone, as after a crash of the engine's drawing process. */
  onLost: () => void = () => {}
  onFailure: (error: unknown) => void = () => {}
  /** Whether the page has to show the background. */
  onSurface: (isSeeThrough: boolean) => void = () => {}

  /** @param place the element that the drawn picture is put into */
  static async start(place: HTMLElement): Promise<PreviewStage> {
    const hasCursor = await loadCursorAssets().then(
      () => true,
      () => false,
    )
    if (!hasGraphicsCard()) return new PreviewStage(place, hasCursor, new SceneTrack(hasCursor))
    return new PreviewStage(place, hasCursor, null, await SceneCanvas.start(hasCursor))
  }

  private constructor(
    private readonly place: HTMLElement,
    private readonly hasCursor: boolean,
    private readonly track: SceneTrack | null,
    private canvas: SceneCanvas | null = null,
  ) {
    if (track) place.append(track.view)
    if (canvas) this.takeCanvas(canvas)
  }

  /** Shows the drawn picture. */
  get view(): HTMLCanvasElement | HTMLVideoElement {
    return (this.shownSurface ?? this.track ?? this.canvas!).view
  }

  setProject(project: SceneProject): void {
    const before = this.project
    this.project = project
    this.heldProject = { ...project, zoomRegions: noZooms }
    const samePlace =
      before &&
      before.padding === project.padding &&
      before.aspectRatio === project.aspectRatio &&
      before.cropRegion === project.cropRegion &&
      before.borderRadius === project.borderRadius
    if (!samePlace) this.arrange()
    // At rest the camera and the cursor keep their place, unless what they follow is another.
    else if (!this.mode.playing && !followsSame(before, project)) this.resetMovements()
    this.requestDraw()
  }

  setDeviceFrame(frame: DeviceFrame | null): void {
    this.deviceFrame = frame
    if (this.track) this.track.deviceFrame = frame?.picture ?? null
    this.canvas?.setDeviceFrame(frame)
    this.arrange()
  }

  /** @param shape the film's width by its height */
  resize(size: Size, shape: number): void {
    if (size.width === this.canvasSize.width && size.height === this.canvasSize.height && shape === this.shape) return
    this.canvasSize = size
    this.shape = shape
    if (size.width > 0 && size.height > 0) this.canvas?.resize(size)
    this.arrange()
  }

  setMode(mode: PreviewMode): void {
    this.mode = mode
    this.requestDraw()
  }

  /** Takes over a picture of the recording. When they come faster than they can be drawn, the newest one counts. */
  showPicture(picture: VideoFrame, timeMs: number): void {
    this.waiting?.picture.close()
    this.waiting = { picture, timeMs }
    void this.drawAll()
  }

  /** Carries what moves over a picture that stays, as fast as the machine draws and at most as fast as it shows. */
  showMoment(timeMs: number): void {
    const sinceMs = performance.now() - this.drawnAt
    if (this.isDrawing || sinceMs < shortestFrameMs || sinceMs < 2 * (this.shownSurface?.heldMs ?? 0)) return
    this.timeMs = timeMs
    const composed = this.compose()
    if (!composed) return
    const isStill = !(this.track && isVideoPath(this.project!.wallpaper)) && this.drawn !== null && looksSame(this.drawn, composed.frame)
    if (!isStill) void this.drawAll(composed)
  }

  /** Draws what has changed: at once where that holds nothing up, else at the next display frame. */
  requestDraw(): void {
    if (this.track) {
      if (!this.isDue) queueMicrotask(() => void this.drawAll())
      this.isDue = true
      return
    }
    this.drawRequest ??= requestAnimationFrame(() => {
      this.drawRequest = null
      this.isDue = true
      void this.drawAll()
    })
  }

  destroy(): void {
    this.destroyed = true
    if (this.drawRequest !== null) cancelAnimationFrame(this.drawRequest)
    this.onFrame = () => {}
    this.waiting?.picture.close()
    this.picture?.close()
    this.track?.destroy()
    this.canvas?.destroy()
  }

  /** Goes on until nothing new is there. */
  private async drawAll(first: ComposedFrame | null = null): Promise<void> {
    if (this.isDrawing) return
    this.isDrawing = true
    try {
      if (first) await this.draw(first)
      while ((this.waiting || this.isDue) && !this.destroyed) {
        this.isDue = false
        this.takeWaiting()
        const composed = this.compose()
        if (composed) await this.draw(composed)
      }
    } catch (error) {
      if (!this.destroyed) this.onFailure(error)
    } finally {
      this.isDrawing = false
    }
  }

  private takeWaiting(): void {
    if (!this.waiting) return
    this.picture?.close()
    const { picture, timeMs } = this.waiting
    this.picture = picture
    this.timeMs = timeMs
    this.waiting = null
    const { displayWidth: width, displayHeight: height } = picture
    if (width === this.videoSize.width && height === this.videoSize.height) return
    this.videoSize = { width, height }
    this.arrange()
  }

  private arrange(): void {
    const { width, height } = this.canvasSize
    const sizes = { video: this.videoSize, frameInsets: this.deviceFrame?.insets, shape: this.shape }
    this.scene.arrange(this.project, { ...sizes, canvas: this.canvasSize })
    const ratio = this.track?.pixelRatio ?? 1
    if (ratio !== 1) this.fineScene.arrange(this.project, { ...sizes, canvas: { width: Math.round(width * ratio), height: Math.round(height * ratio) } })
    this.requestDraw()
  }

  private resetMovements(): void {
    this.scene.reset()
    this.fineScene.reset()
  }

  private compose(): ComposedFrame | null {
    const project = this.mode.holdCamera && !this.mode.playing ? this.heldProject : this.project
    if (!project || !this.scene.layout || !this.picture || this.destroyed || this.mode.suspended) return null
    const playedMs = sourceToPlayedMs(this.timeMs as SourceMs, project.played)
    const { playing, heldAnnotationId } = this.mode
    const moment = { timeMs: this.timeMs, playedMs, takenMs: this.picture.timestamp / 1000, snap: !playing, heldAnnotationId: playing ? null : heldAnnotationId }
    const films = this.filmSizes()
    const frame = this.scene.compose(project, films, moment)
    return { frame, fine: this.fineScene.layout ? this.fineScene.compose(project, films, moment) : frame }
  }

  private async draw({ frame, fine }: ComposedFrame): Promise<void> {
    const wallpaper = this.track && this.wallpaperPicture()
    const pictures = { recording: this.picture!, wallpaper }
    const onShown = () => this.onFrame(frame)
    const hidden = hiddenInPicture(frame)
    const withoutOverlays = (shown: SceneFrame, besides: (id: string) => boolean) =>
      ({ ...shown, layers: shown.layers.filter((layer) => !isOverlay(layer) || besides(layer.id)) })
    try {
      const onPictureShown = () => this.onFrame(withoutOverlays(frame, (id) => !hidden.has(id)))
      if (await this.track?.draw(withoutOverlays(fine, (id) => hidden.has(id)), pictures, onPictureShown)) this.bring(this.track!)
      else if (!this.destroyed) {
        if (!this.canvas) {
          const canvas = await SceneCanvas.start(this.hasCursor)
          if (this.destroyed) return canvas.destroy()
          this.canvas = this.takeCanvas(canvas)
        }
        this.bring(this.canvas)
        await this.canvas.draw(frame, pictures, onShown)
      }
    } finally {
      wallpaper?.close()
    }
    this.drawnAt = performance.now()
    this.drawn = frame
  }

  private bring(surface: PreviewSurface): void {
    if (this.shownSurface === surface || this.destroyed) return
    // An element that was hidden has told of no picture.
    if (this.shownSurface && surface === this.track) this.requestDraw()
    this.shownSurface = surface
    this.onSurface(surface === this.canvas)
    for (const { view } of [this.track, this.canvas].filter((each) => each !== null)) view.hidden = view !== surface.view
  }

  private takeCanvas(canvas: SceneCanvas): SceneCanvas {
    canvas.view.addEventListener('webglcontextlost', () => this.destroyed || this.onLost())
    canvas.setDeviceFrame(this.deviceFrame)
    if (this.canvasSize.width > 0 && this.canvasSize.height > 0) canvas.resize(this.canvasSize)
    this.place.append(canvas.view)
    return canvas
  }
}
