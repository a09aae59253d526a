/*
 * Paints an export's wallpaper onto a single canvas that Pixi shows as a sprite. Loading settles
 * whether the wallpaper is a still picture or a film; after that, show is called with the blur and
 * time of a frame. A still is painted again only when its blur changes, a film whenever it yields
 * a picture.
 */
import { CanvasSource, Sprite, Texture } from 'pixi.js'
import { loadBackground, paintBackground, type BackgroundPicture } from '../render/paint/background'
import type { BackgroundLayer } from '../render/scene/layers'
import type { Size } from '../render/scene/layout'
import type { Film, OpenFilm } from './film'
import type { MissingMedia } from './missing-media'

/** The picture behind the video: painted once, or again for each frame of a moving wallpaper. */
export class ExportBackground {
  readonly view: Sprite
  private readonly size: Size
  private readonly canvas: OffscreenCanvas
  private readonly source: CanvasSource
  private readonly picture: BackgroundPicture | Film
  /**
   * Null differs from every number, so the first show paints even with a blur of 0.
   */
  private paintedBlurPx: number | null = null

  static async load(wallpaper: string, size: Size, openFilm: OpenFilm, missing: MissingMedia): Promise<ExportBackground> {
    const open = async () => {
      const background = await loadBackground(wallpaper)
      return background.kind === 'video' ? openFilm('wallpaper', background.url) : background
    }
    // Covers loading and opening the film alike; if neither yields anything, the background is
    // black.
    return new ExportBackground(size, (await missing.orMissing(open(), wallpaper)) ?? { kind: 'style', value: '#000000' })
  }

  private constructor(size: Size, picture: BackgroundPicture | Film) {
    this.size = size
    this.picture = picture
    this.canvas = new OffscreenCanvas(size.width, size.height)
    this.source = new CanvasSource({ resource: this.canvas, ...size })
    this.view = new Sprite({ texture: new Texture({ source: this.source }), label: 'background' })
  }

  async show({ blurPx, timeMs }: BackgroundLayer): Promise<void> {
    // Only a BackgroundPicture has a kind; a Film is told by its pictureAt.
    if ('kind' in this.picture) {
      if (this.paintedBlurPx !== blurPx) this.paint(this.picture, blurPx)
      this.paintedBlurPx = blurPx
      return
    }
    const frame = await this.picture.pictureAt(timeMs / 1000)
    // Without a new picture the canvas keeps the last one.
    if (!frame) return
    try {
      this.paint({ kind: 'frame', frame, size: { width: frame.displayWidth, height: frame.displayHeight } }, blurPx)
    } finally {
      frame.close()
    }
  }

  private paint(picture: BackgroundPicture, blurPx: number): void {
    paintBackground(this.canvas.getContext('2d')!, this.size, picture, blurPx)
    // Pixi does not notice drawing on the canvas; without this the old texture would stay on
    // screen.
    this.source.update()
  }

  destroy(): void {
    if ('pictureAt' in this.picture) this.picture.destroy()
    // A sprite leaves its texture and source alone unless told otherwise.
    this.view.destroy({ texture: true, textureSource: true })
  }
}
