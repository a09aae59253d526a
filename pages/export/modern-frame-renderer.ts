/*
 * Turns one decoded video frame at a time into a finished picture of the project. initialize has
 * to finish first: it starts a graphics backend, loads what the scene needs and stacks the layers
 * under one root. Each frame is then composed, waits for its media, is painted, and is fetched
 * with capture before the next one is rendered. Video frames on software WebGL go through
 * PlanesReadback in place of the canvas. destroy may come during a wait, so the code checks for it
 * afterwards.
 */
import { CanvasSource, Container, Graphics, Sprite, Texture, type WebGLRenderer } from 'pixi.js'
import { loadCursorAssets } from '../render/assets/cursor-assets'
import { loadDeviceFrame } from '../render/assets/device-frame'
import { assertNotLost, startRenderer, type RenderBackend, type StartedRenderer } from '../render/graphics-card/renderer-start'
import { ScenePainter } from '../render/graphics-card/scene-painter'
import { filmPathsOf } from '../render/scene/bubbles'
import { croppedRatio, filmShape } from '../render/scene/film-shape'
import { filmIds, layerOf } from '../render/scene/layers'
import type { RenderLayout, Size } from '../render/scene/layout'
import { composeScene, createSceneState, layoutScene, type SceneFrame, type SceneProject, type SceneSizes } from '../render/scene/scene'
import { SceneRest } from './scene-rest'
import { ExportBackground } from './export-background'
import { ExportOverlays } from './export-overlays'
import type { ExportMoment, ExportRenderer } from './export-renderer'
import type { ExtensionLayer } from './extension-layer'
import { openFilmFile, type OpenFilm } from './film'
import { MissingMedia } from './missing-media'
import { PaintedPicture } from './painted-picture'
import { paintingSteps } from './painting-steps'
import { PlanesReadback } from './planes-readback'

export interface ModernFrameRendererConfig extends Size {
  project: SceneProject
  preferredRenderBackend?: RenderBackend
  openFilm?: OpenFilm
  /** A picture keeps the colour of every pixel; a video's frames share one among four. */
  isPicture?: boolean
  /** What the video's frames are to be in, where it can be chosen. */
  colorSpace?: VideoColorSpaceInit
  extensions?: Pick<ExtensionLayer, 'draw'> | null
}

/** Draws whole frames of a project, with the painters that also draw the preview. */
export class ModernFrameRenderer implements ExportRenderer {
  private readonly missing = new MissingMedia()
  private readonly config: ModernFrameRendererConfig
  /**
   * Handed to composeScene again for every frame, so one renderer serves one run of frames.
   */
  private readonly state = createSceneState()
  private readonly root = new Container()
  /** Of extensions, over all layers. */
  private readonly extended = new Sprite()
  private readonly dip = new Graphics()
  private started: StartedRenderer | null = null
  private painter: ScenePainter | null = null
  private readback: PlanesReadback | null = null
  /** For frames that are painted in steps, where nobody else needs the picture. */
  private picture: PaintedPicture | null = null
  private background: ExportBackground | null = null
  private overlays: ExportOverlays | null = null
  private sizes: SceneSizes | null = null
  private layout: RenderLayout | null = null
  private readonly rest = new SceneRest()
  /**
   * Set by renderFrame; calling renderScene directly leaves it as it was.
   */
  isAtRest = false
  private destroyed = false

  constructor(config: ModernFrameRendererConfig) {
    this.config = config
  }

  get missingMedia(): readonly string[] {
    return this.missing.names
  }

  get backend(): string {
    return this.started?.backend ?? ''
  }

  async initialize(video: Size): Promise<void> {
    const { project, width, height, preferredRenderBackend, openFilm = openFilmFile, isPicture = false, colorSpace } = this.config
    const canvas = { width, height }
    const { missing } = this
    const deviceFrame = await missing.orMissing(loadDeviceFrame(project.frame, croppedRatio(video, project)), project.frame ?? '')
    const hasCursor = await missing.orMissing(loadCursorAssets().then(() => true), 'cursor')
    // The second backend is the fallback; without a preference WebGL is tried first.
    const order: RenderBackend[] = preferredRenderBackend === 'webgpu' ? ['webgpu', 'webgl'] : ['webgl', 'webgpu']
    const started = await startRenderer(order, canvas, 'No supported modern renderer was available.')
    // Stored before the check below: a destroy during the wait found no renderer to free, so the
    // second letGo has to find it here.
    this.started = started
    if (this.destroyed) return this.letGo()

    this.painter = new ScenePainter(started, hasCursor === true)
    this.painter.setDeviceFrame(deviceFrame?.picture ?? null)
    this.background = await ExportBackground.load(project.wallpaper, canvas, openFilm, missing)
    this.overlays = new ExportOverlays(started)
    for (const id of filmIds) {
      const path = filmPathsOf(project)[id]
      const film = path ? await missing.orMissing(openFilm(id, path), path) : null
      // Cancelled while the film opened: nobody else knows of it.
      if (this.destroyed) {
        film?.destroy()
        return this.letGo()
      }
      if (film) this.overlays.addFilm(id, film)
    }
    if (this.destroyed) return this.letGo()

    // Needs the sizes of the overlay films, so it comes after they have been opened.
    this.sizes = { canvas, video, frameInsets: deviceFrame?.insets, films: this.overlays.filmSizes, shape: filmShape(video, project) }
    this.layout = layoutScene(project, this.sizes)
    if (!this.layout) throw new Error('Renderer layout cache is unavailable')
    // This is the drawing order: the background lies lowest, and the dip covers everything,
    // extensions included.
    this.root.addChild(this.background.view, this.painter.stage, this.overlays.view, this.extended, this.dip)
    // Only video frames drawn by software WebGL are read back as planes; a single picture would
    // lose colour by it.
    if (isPicture || started.backend !== 'webgl' || !started.isSoftware) return
    this.readback = new PlanesReadback(started.renderer as WebGLRenderer, canvas, colorSpace)
  }

  /** @param snap for a single frame: nothing is on its way from where it stood before */
  async renderFrame(picture: VideoFrame, { sourceMs, outputMs }: ExportMoment, snap = false): Promise<void> {
    if (!this.layout) throw new Error('Renderer not initialized')
    // A VideoFrame's timestamp is in microseconds: 33,333 becomes 33.333 ms. It can differ from
    // sourceMs, the moment that was asked for.
    const moment = { timeMs: sourceMs, playedMs: outputMs, takenMs: picture.timestamp / 1000, snap }
    const frame = composeScene(this.config.project, this.sizes!, this.layout, this.state, moment)
    this.isAtRest = this.rest.begins(frame, outputMs / 1000)
    await this.renderScene(frame, picture)
  }

  /** Draws a frame that somebody else has worked out. */
  async renderScene(frame: SceneFrame, picture: VideoFrame): Promise<void> {
    const { started, painter, background, overlays } = this
    if (!started || !painter || !background || !overlays) throw new Error('Renderer not initialized')
    // All three need their pictures before painting starts, or layers of different moments would
    // mix. A destroy during this wait frees the painters, hence the check that follows.
    await Promise.all([painter.video.show(picture), background.show(layerOf(frame, 'background')!), overlays.show(frame)])
    if (this.destroyed) return
    painter.paint(frame)
    // Extensions come before the dip, as their draw may ask for the picture beneath, and that
    // clears the dip.
    this.extend(frame, started.renderer)
    this.paintDip(frame)
    this.paint(frame, started.renderer)
  }

  /** Has extensions draw over what is shown. */
  private extend(frame: SceneFrame, renderer: StartedRenderer['renderer']): void {
    const { extended, dip } = this
    // If draw calls this back, the scene is painted once more without the extensions' own layer
    // and the dip, and captured for it.
    const canvas = this.config.extensions?.draw(frame, () => {
      extended.visible = false
      dip.clear()
      this.paint(frame, renderer)
      return this.capture(0, 0)
    })
    if (!canvas) return
    // Texture.EMPTY means that no canvas has come yet. Later frames only upload the first canvas
    // again, so draw has to return the same one each time.
    if (extended.texture === Texture.EMPTY) extended.texture = new Texture({ source: new CanvasSource({ resource: canvas }) })
    else extended.texture.source.update()
    extended.visible = true
  }

  private paint(frame: SceneFrame, renderer: StartedRenderer['renderer']): void {
    const steps = paintingSteps(frame)
    if (steps.length === 1 && !this.readback) return renderer.render(this.root)
    const picture = this.readback?.begin() ?? (this.picture ??= new PaintedPicture(renderer, frame.canvas))
    const beneath = [this.background!.view, this.painter!.stage]
    // Of three steps, the first draws background and stage, the last adds extensions and dip, and
    // each brings its own overlays over what is there. The blur is applied before its step paints,
    // so that step's own overlays stay out of it.
    steps.forEach((step, index) => {
      if (step.blur) picture.hide(step.blur)
      for (const view of beneath) view.renderable = index === 0
      this.extended.renderable = this.dip.renderable = index === steps.length - 1
      this.overlays!.only(step, () => picture.paint(this.root, { isOver: index > 0 }))
    })
    // The next frame may have a single step and be rendered directly, which needs both views.
    for (const view of beneath) view.renderable = true
    // capture takes the picture from the readback, so the canvas need not be painted.
    if (this.readback) return
    const whole = new Sprite(picture.texture)
    renderer.render(whole)
    whole.destroy()
  }

  private paintDip({ transition: { dip }, canvas }: SceneFrame): void {
    // Without clearing, an earlier dip would stay on later frames. The amount is its alpha: at
    // 0.4, 60% of the picture still shows.
    this.dip.clear()
    if (dip) this.dip.rect(0, 0, canvas.width, canvas.height).fill({ color: dip.color, alpha: dip.amount })
  }

  /**
   * Gives the frame painted last, stamped in microseconds. The caller has to close it.
   */
  capture(timestamp: number, duration: number): VideoFrame {
    if (!this.started) throw new Error('Renderer not initialized')
    if (this.readback) return this.readback.capture(timestamp, duration)
    const { renderer } = this.started
    // After a lost context the canvas no longer holds the picture, and the export would go on with
    // blank frames.
    assertNotLost(renderer)
    return new VideoFrame(renderer.canvas, { timestamp, duration })
  }

  destroy(): void {
    if (this.destroyed) return
    // Set before anything is freed, so that an initialize still waiting knows to free what it gets
    // afterwards.
    this.destroyed = true
    this.letGo()
  }

  /**
   * Can run twice, from destroy and from a cancelled initialize, hence the optional calls and the
   * fields set to null. The renderer goes last, after what was made with it.
   */
  private letGo(): void {
    this.background?.destroy()
    this.overlays?.destroy()
    this.readback?.destroy()
    this.picture?.destroy()
    this.painter?.destroy()
    // Texture.EMPTY is shared throughout PixiJS and must not be destroyed.
    if (this.extended.texture !== Texture.EMPTY) this.extended.texture.destroy(true)
    if (!this.root.destroyed) this.root.destroy({ children: true })
    this.started?.renderer.destroy({ removeView: true })
    this.background = this.overlays = this.readback = this.picture = this.painter = this.started = null
  }
}
