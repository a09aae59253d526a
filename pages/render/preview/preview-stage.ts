import { deepEqual } from '../../model/deep-equal'
import { sourceToPlayedMs } from '../../model/played-timeline'
import type { SourceMs } from '../../model/time'
import { loadCursorAssets } from '../assets/cursor-assets'
import type { DeviceFrame } from '../assets/device-frame'
import type { StartedRenderer } from '../paint/renderer-start'
import { startRenderer } from '../paint/renderer-start'
import { ScenePainter } from '../paint/scene-painter'
import type { SourceZoom } from '../scene/active-zoom'
import type { FilmSizes } from '../scene/bubbles'
import type { FrameInsets, RenderLayout, Size } from '../scene/layout'
import type { SceneFrame, SceneProject } from '../scene/scene'
import { composeScene, createSceneState, layoutScene, resetSceneState } from '../scene/scene'

export interface PreviewMode {
  playing: boolean
  /** While a zoom is edited, the whole frame shows. */
  holdCamera: boolean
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

/** The drawn part of the preview: keeps the scene, and draws it whenever something about it has changed. */
export class PreviewStage {
  private project: SceneProject | null = null
  private heldProject: SceneProject | null = null
  private canvasSize: Size = { width: 0, height: 0 }
  private videoSize: Size = { width: 0, height: 0 }
  private frameInsets: FrameInsets | null | undefined
  private layout: RenderLayout | null = null
  private readonly state = createSceneState()
  private mode: PreviewMode = { playing: false, holdCamera: false, suspended: false }
  private timeMs = 0
  /** When the shown picture was taken. */
  private takenMs = 0
  private drawRequest: number | null = null
  /** How long the last frame took to draw. */
  private drawingMs = 0
  private drawnAt = 0
  private drawn: SceneFrame | null = null
  private uploading = false
  private waiting: { picture: VideoFrame; timeMs: number } | null = null
  private destroyed = false
  /** Told of every drawn frame. */
  onFrame: (frame: SceneFrame) => void = () => {}
  /** Asked for each frame, as films open when they can. */
  filmSizes: () => FilmSizes = () => ({})

  private constructor(
    readonly started: StartedRenderer,
    readonly painter: ScenePainter,
  ) {}

  static async start(): Promise<PreviewStage> {
    const [hasCursor, started] = await Promise.all([
      loadCursorAssets().then(
        () => true,
        () => false,
      ),
      startRenderer(
        ['webgl', 'webgpu'],
        { width: 16, height: 16, resolution: window.devicePixelRatio || 1 },
        'No supported preview renderer was available.',
      ),
    ])
    return new PreviewStage(started, new ScenePainter(started, hasCursor))
  }

  get canvas(): HTMLCanvasElement {
    return this.started.renderer.canvas
  }

  get currentLayout(): RenderLayout | null {
    return this.layout
  }

  setProject(project: SceneProject): void {
    const before = this.project
    this.project = project
    this.heldProject = { ...project, zoomRegions: noZooms }
    const samePlace =
      before &&
      before.padding === project.padding &&
      before.cropRegion === project.cropRegion &&
      before.borderRadius === project.borderRadius
    if (!samePlace) this.arrange()
    // At rest the camera and the cursor keep their place, unless what they follow is another.
    else if (!this.mode.playing && !followsSame(before, project)) resetSceneState(this.state)
    this.requestDraw()
  }

  setDeviceFrame(frame: DeviceFrame | null): void {
    this.frameInsets = frame?.insets
    this.painter.setDeviceFrame(frame?.picture ?? null)
    this.arrange()
  }

  resize(size: Size): void {
    if (size.width === this.canvasSize.width && size.height === this.canvasSize.height) return
    this.canvasSize = size
    if (size.width > 0 && size.height > 0) this.started.renderer.resize(size.width, size.height)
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
    if (!this.uploading) void this.showWaiting()
  }

  /** Carries what moves over a picture that stays, as fast as the machine draws and at most as fast as it shows. */
  showMoment(timeMs: number): void {
    const sinceMs = performance.now() - this.drawnAt
    if (this.uploading || sinceMs < shortestFrameMs || sinceMs < 2 * this.drawingMs) return
    this.timeMs = timeMs
    this.draw({ onlyMovement: true })
  }

  /** Draws at the next display frame. */
  requestDraw(): void {
    this.drawRequest ??= requestAnimationFrame(() => this.draw())
  }

  destroy(): void {
    this.destroyed = true
    if (this.drawRequest !== null) cancelAnimationFrame(this.drawRequest)
    this.onFrame = () => {}
    this.painter.destroy()
    this.started.renderer.destroy({ removeView: true })
  }

  private async showWaiting(): Promise<void> {
    this.uploading = true
    try {
      while (this.waiting) {
        const { picture, timeMs } = this.waiting
        this.waiting = null
        try {
          if (!this.destroyed && !this.mode.suspended) await this.show(picture, timeMs)
        } finally {
          picture.close()
        }
      }
    } finally {
      this.uploading = false
    }
  }

  private async show(picture: VideoFrame, timeMs: number): Promise<void> {
    await this.painter.video.show(picture)
    if (this.destroyed) return
    const { displayWidth: width, displayHeight: height } = picture
    if (width !== this.videoSize.width || height !== this.videoSize.height) {
      this.videoSize = { width, height }
      this.arrange()
    }
    this.timeMs = timeMs
    this.takenMs = picture.timestamp / 1000
    this.draw()
  }

  private arrange(): void {
    this.layout = this.project && layoutScene(this.project, this.sizes())
    // The carried positions are canvas pixels of the layout before.
    resetSceneState(this.state)
    this.requestDraw()
  }

  private sizes() {
    return { canvas: this.canvasSize, video: this.videoSize, frameInsets: this.frameInsets, films: this.filmSizes() }
  }

  private draw({ onlyMovement = false } = {}): void {
    if (this.drawRequest !== null) cancelAnimationFrame(this.drawRequest)
    this.drawRequest = null
    const project = this.mode.holdCamera && !this.mode.playing ? this.heldProject : this.project
    if (!project || !this.layout || this.destroyed || this.mode.suspended) return
    const playedMs = sourceToPlayedMs(this.timeMs as SourceMs, project.played)
    const moment = { timeMs: this.timeMs, playedMs, takenMs: this.takenMs, snap: !this.mode.playing }
    const frame = composeScene(project, this.sizes(), this.layout, this.state, moment)
    if (onlyMovement && this.drawn && looksSame(this.drawn, frame)) return
    const startedAt = performance.now()
    this.painter.paint(frame)
    this.started.renderer.render(this.painter.stage)
    this.drawnAt = performance.now()
    this.drawingMs = this.drawnAt - startedAt
    this.drawn = frame
    this.onFrame(frame)
  }
}
