/*
 * Turns moments of a project into finished 2D frames. create() loads the assets, lays out the
 * scene and paints the wallpaper once; each render() then moves the kept scene state on, has the
 * renderer draw the video with its shadow, device frame and cursor, and lays that over the stored
 * wallpaper on the output canvas. Renders share the painter, the renderer and the output, so await
 * each one and read the canvas before starting the next.
 */
import type { SceneFrame, SceneMoment, SceneProject, SceneSizes } from '../scene/scene'
import { composeScene, createSceneState, layoutScene } from '../scene/scene'
import type { RenderLayout, Size } from '../scene/layout'
import { loadCursorAssets } from '../assets/cursor-assets'
import { loadDeviceFrame } from '../assets/device-frame'
import type { BackgroundPicture } from './background'
import { loadBackground, paintBackground } from './background'
import type { RenderBackend, StartedRenderer } from './renderer-start'
import { startRenderer, withHighQualitySmoothing } from './renderer-start'
import { ScenePainter } from './scene-painter'

export interface FrameCompositorOptions {
  project: SceneProject
  /** The finished picture. */
  canvas: Size
  /** The recording's own size. */
  video: Size
  backends?: readonly RenderBackend[]
}

/**
 * Draws whole frames of a project without a preview: for still pictures and wherever a frame is needed as pixels. Frames
 * come in order of time; the camera and the cursor carry on from one to the next.
 */
export class FrameCompositor {
  readonly canvas: HTMLCanvasElement
  private readonly context: CanvasRenderingContext2D
  private readonly state = createSceneState()

  private constructor(
    private readonly project: SceneProject,
    private readonly sizes: SceneSizes,
    private readonly layout: RenderLayout,
    private readonly started: StartedRenderer,
    private readonly painter: ScenePainter,
    private readonly background: HTMLCanvasElement,
  ) {
    const output = makeCanvas(sizes.canvas)
    this.canvas = output.canvas
    this.context = output.context
  }

  static async create({ project, canvas, video, backends = ['webgl', 'webgpu'] }: FrameCompositorOptions): Promise<FrameCompositor> {
    const deviceFrame = await loadDeviceFrame(project.frame)
    const sizes: SceneSizes = { canvas, video, frameInsets: deviceFrame?.insets }
    const layout = layoutScene(project, sizes)
    // Checked before the renderer is started, so that failing here leaves none to destroy.
    if (!layout) throw new Error('A frame needs a canvas and a video with a size')
    // A failed load of the cursor's pictures costs only the cursor: the painter is told to do
    // without it.
    const withCursor = await loadCursorAssets().then(
      () => true,
      () => false,
    )
    const started = await startRenderer(backends, canvas, 'No supported renderer was available for drawing frames.')
    const background = makeCanvas(canvas)
    const picture = await loadStillBackground(project.wallpaper)
    // Only the blur is wanted, so a throwaway state keeps the compositor's own untouched. The blur
    // at time 0 holds for every frame, as the wallpaper is not painted again.
    const { blurPx } = composeScene(project, sizes, layout, createSceneState(), { timeMs: 0 }).background
    paintBackground(background.context, canvas, picture, blurPx)
    const painter = new ScenePainter(started, withCursor)
    painter.setDeviceFrame(deviceFrame?.picture ?? null)
    return new FrameCompositor(project, sizes, layout, started, painter, background.canvas)
  }

  /** Moves the scene on to a moment without drawing it. */
  advance(moment: SceneMoment): SceneFrame {
    return composeScene(this.project, this.sizes, this.layout, this.state, moment)
  }

  /** Draws the moment with the given picture of the recording, which stays the caller's. */
  async render(picture: VideoFrame, moment: SceneMoment): Promise<SceneFrame> {
    const frame = this.advance(moment)
    await this.painter.video.show(picture)
    this.painter.paint(frame)
    this.started.renderer.render(this.painter.stage)

    const { context } = this
    const { width, height } = frame.canvas
    context.drawImage(this.background, 0, 0)
    context.drawImage(this.started.renderer.canvas, 0, 0, width, height)
    const { dip } = frame.transition
    if (dip) {
      // The dip lies over wallpaper and scene alike: at 0.25 an opaque colour counts for a
      // quarter. The alpha must return to 1 because the context is kept, or the next wallpaper
      // would let this frame show through.
      context.globalAlpha = dip.amount
      context.fillStyle = dip.color
      context.fillRect(0, 0, width, height)
      context.globalAlpha = 1
    }
    return frame
  }

  destroy(): void {
    // The painter gives up its textures and filters while the renderer still exists. The output
    // canvas is separate and keeps its last frame.
    this.painter.destroy()
    this.started.renderer.destroy({ removeView: true })
  }
}

/** A video wallpaper gives its first picture. A background that cannot be loaded is black. */
async function loadStillBackground(wallpaper: string): Promise<BackgroundPicture> {
  const black: BackgroundPicture = { kind: 'style', value: '#000000' }
  try {
    const background = await loadBackground(wallpaper)
    if (background.kind !== 'video') return background
    const video = document.createElement('video')
    // Must come before `src`: a video from another origin loaded without it would taint the
    // canvas, and toDataURL() would throw.
    video.crossOrigin = 'anonymous'
    video.muted = true
    video.src = background.url
    await new Promise((resolve, reject) => {
      video.onloadeddata = resolve
      video.onerror = reject
    })
    return { kind: 'frame', frame: video, size: { width: video.videoWidth, height: video.videoHeight } }
  } catch {
    return black
  }
}

function makeCanvas({ width, height }: Size) {
  const canvas = document.createElement('canvas')
  // The size comes first, since setting it later would reset the context, smoothing included.
  canvas.width = width
  canvas.height = height
  const context = withHighQualitySmoothing(canvas.getContext('2d'))
  if (!context) throw new Error('Failed to get 2D context for composite canvas')
  return { canvas, context }
}
