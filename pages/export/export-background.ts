import { CanvasSource, Sprite, Texture } from 'pixi.js'
import { ForwardFrameSource } from '../media/forward-frame-source'
import { loadBackground, paintBackground, type BackgroundPicture } from '../render/paint/background'
import type { Size } from '../render/scene/layout'

/** The picture behind the video: painted once, or again for each frame of a moving wallpaper. */
export class ExportBackground {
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

  /** Painted once for the whole export. */
  get isStill(): boolean {
    return this.#still !== null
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
