import { CanvasSource, Container, Graphics, Sprite, Texture, type WebGLRenderer } from 'pixi.js'
import { ForwardFrameSource } from '../media/forward-frame-source'
import { loadCursorAssets } from '../render/assets/cursor-assets'
import { loadBackground, paintBackground, type BackgroundPicture } from '../render/paint/background'
import { startRenderer, type RenderBackend, type StartedRenderer } from '../render/paint/renderer-start'
import { ScenePainter } from '../render/paint/scene-painter'
import type { RenderLayout, Size } from '../render/scene/layout'
import { composeScene, createSceneState, layoutScene, type SceneProject, type SceneSizes } from '../render/scene/scene'
import type { ExportRenderer } from './export-renderer'
import { PlanesReadback } from './planes-readback'

export interface ModernFrameRendererConfig extends Size {
  project: SceneProject
  preferredRenderBackend?: RenderBackend
}

/** Draws an export with the painter that also draws the preview. */
export class ModernFrameRenderer implements ExportRenderer {
  readonly missingMedia: string[] = []
  readonly #config: ModernFrameRendererConfig
  readonly #state = createSceneState()
  readonly #root = new Container()
  readonly #dip = new Graphics()
  #started: StartedRenderer | null = null
  #painter: ScenePainter | null = null
  #readback: PlanesReadback | null = null
  #background: ExportBackground | null = null
  #sizes: SceneSizes | null = null
  #layout: RenderLayout | null = null
  #destroyed = false

  constructor(config: ModernFrameRendererConfig) {
    this.#config = config
  }

  get backend(): string {
    return this.#started?.backend ?? ''
  }

  async initialize(video: Size): Promise<void> {
    const { project, width, height, preferredRenderBackend } = this.#config
    const canvas = { width, height }
    this.#sizes = { canvas, video }
    this.#layout = layoutScene(project, this.#sizes)
    if (!this.#layout) throw new Error('Renderer layout cache is unavailable')
    const hasCursor = await loadCursorAssets().then(() => true, () => false)
    if (!hasCursor) this.missingMedia.push('cursor')
    const order: RenderBackend[] = preferredRenderBackend === 'webgpu' ? ['webgpu', 'webgl'] : ['webgl', 'webgpu']
    const started = await startRenderer(order, canvas, 'No supported modern renderer was available.')
    if (this.#destroyed) {
      started.renderer.destroy({ removeView: true })
      return
    }
    this.#started = started
    this.#painter = new ScenePainter(started, hasCursor)
    this.#background = await ExportBackground.load(project.wallpaper, canvas, (name) => this.missingMedia.push(name))
    this.#root.addChild(this.#background.view, this.#painter.stage, this.#dip)
    if (started.backend === 'webgl' && started.isSoftware) this.#readback = new PlanesReadback(started.renderer as WebGLRenderer, canvas)
  }

  async renderFrame(picture: VideoFrame, { sourceMs, outputMs }: { sourceMs: number; outputMs: number }): Promise<void> {
    const started = this.#started
    const painter = this.#painter
    if (!started || !painter || !this.#background) throw new Error('Renderer not initialized')
    const frame = composeScene(this.#config.project, this.#sizes!, this.#layout!, this.#state, { timeMs: sourceMs })
    await Promise.all([painter.video.show(picture), this.#background.show(outputMs, frame.background.blurPx)])
    if (this.#destroyed) return
    painter.paint(frame)
    this.#paintDip(frame.transition.dip, frame.canvas)
    if (this.#readback) this.#readback.render(this.#root)
    else started.renderer.render(this.#root)
  }

  #paintDip(dip: { amount: number; color: string } | null | undefined, { width, height }: Size): void {
    this.#dip.clear()
    if (dip) this.#dip.rect(0, 0, width, height).fill({ color: dip.color, alpha: dip.amount })
  }

  capture(timestamp: number, duration: number): VideoFrame {
    if (!this.#started) throw new Error('Renderer not initialized')
    return this.#readback?.capture(timestamp, duration) ?? new VideoFrame(this.#started.renderer.canvas, { timestamp, duration })
  }

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.#background?.destroy()
    this.#readback?.destroy()
    this.#painter?.destroy()
    this.#root.destroy({ children: true })
    this.#started?.renderer.destroy({ removeView: true })
    this.#started = null
  }
}

/** The picture behind the video: painted once, or again for each frame of a moving wallpaper. */
class ExportBackground {
  readonly view: Sprite
  readonly #size: Size
  readonly #canvas: OffscreenCanvas
  readonly #source: CanvasSource
  readonly #still: BackgroundPicture | null
  readonly #url: string | null
  #frames: ForwardFrameSource | null = null
  #loopStartMs = 0
  #paintedBlurPx: number | null = null

  static async load(wallpaper: string, size: Size, onMissing: (name: string) => void): Promise<ExportBackground> {
    try {
      const background = await loadBackground(wallpaper)
      if (background.kind !== 'video') return new ExportBackground(size, background, null)
      const frames = new ForwardFrameSource()
      await frames.initialize(background.url)
      return new ExportBackground(size, null, background.url, frames)
    } catch {
      onMissing(wallpaper.split(/[\\/]/).pop()!.slice(0, 80))
      return new ExportBackground(size, { kind: 'style', value: '#000000' }, null)
    }
  }

  private constructor(size: Size, still: BackgroundPicture | null, url: string | null, frames: ForwardFrameSource | null = null) {
    this.#size = size
    this.#still = still
    this.#url = url
    this.#frames = frames
    this.#canvas = new OffscreenCanvas(size.width, size.height)
    this.#source = new CanvasSource({ resource: this.#canvas, ...size })
    this.view = new Sprite(new Texture({ source: this.#source }))
  }

  async show(outputMs: number, blurPx: number): Promise<void> {
    if (this.#still) {
      if (this.#paintedBlurPx === blurPx) return
      this.#paint(this.#still, blurPx)
      this.#paintedBlurPx = blurPx
      return
    }
    const frame = await this.#movingFrame(outputMs)
    if (!frame) return
    try {
      this.#paint({ kind: 'frame', frame, size: { width: frame.displayWidth, height: frame.displayHeight } }, blurPx)
    } finally {
      frame.close()
    }
  }

  /** A video that has ended starts over. */
  async #movingFrame(outputMs: number): Promise<VideoFrame | null> {
    const lengthMs = (this.#frames?.getResolvedDurationSec() ?? 0) * 1000
    if (lengthMs > 0 && outputMs - this.#loopStartMs >= lengthMs) {
      const next = new ForwardFrameSource()
      await next.initialize(this.#url!)
      void this.#frames?.destroy()
      this.#frames = next
      this.#loopStartMs += lengthMs
    }
    return (await this.#frames?.getFrameAtTime((outputMs - this.#loopStartMs) / 1000)) ?? null
  }

  #paint(picture: BackgroundPicture, blurPx: number): void {
    paintBackground(this.#canvas.getContext('2d')!, this.#size, picture, blurPx)
    this.#source.update()
  }

  destroy(): void {
    void this.#frames?.destroy()
    this.view.destroy({ texture: true, textureSource: true })
  }
}
