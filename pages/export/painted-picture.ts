import { BufferImageSource, Rectangle, RenderTexture, Sprite, Texture, type Container, type Renderer } from 'pixi.js'
import { errorText } from '../../bridge/error-text'
import type { BlurLayer } from '../render/scene/layers'
import type { Rect, Size } from '../render/scene/layout'
import { blurReach, hideArea } from '../render/paint/area-blur'
import { channelsOf } from '../render/paint/css-color'
import { extentOf } from '../render/scene/convex-shape'

/** A picture in the making: what is painted on it can be blurred before more is painted over it. */
export class PaintedPicture {
  readonly texture: RenderTexture
  private readonly renderer: Renderer
  /** What blurred areas are laid on with, by their size. */
  private readonly patches = new Map<string, Sprite>()

  constructor(renderer: Renderer, { width, height }: Size) {
    this.renderer = renderer
    this.texture = RenderTexture.create({ width, height, antialias: false })
  }

  paint(scene: Container, { isOver = false } = {}): void {
    this.renderer.render({ container: scene, target: this.texture, clear: !isOver, clearColor: '#000000' })
  }

  /** Throws when it can't: nobody may take the picture for one in which the area is hidden. */
  hide(layer: BlurLayer): void {
    try {
      this.hideWithin(layer)
    } catch (error) {
      throw new Error(`A blurred area could not be drawn, and the video would show what it hides (${errorText(error)}). Please export it again.`, { cause: error })
    }
  }

  private hideWithin({ shape, blurPx, color }: BlurLayer): void {
    const room = blurReach(blurPx)
    const extent = extentOf(shape)
    const { x, y, width, height } = extent
    const box = within(this.texture, extent)
    const area = within(this.texture, { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room })
    if (box.width <= 0 || box.height <= 0) return
    const part = new Texture({ source: this.texture.source, frame: new Rectangle(area.x, area.y, area.width, area.height) })
    const read = this.renderer.texture.getPixels(part)
    part.destroy()
    // Some renderers hand out the whole picture whatever part is asked for.
    const isPart = read.width === area.width && read.height === area.height
    const [left, top] = isPart ? [area.x, area.y] : [0, 0]
    const place = shape.map((point) => ({ x: point.x - left, y: point.y - top }))
    const cover = color ? channelsOf(color) : null
    for (const offset of [0, 1, 2]) {
      const channel = { bytes: read.pixels, offset, step: 4, stride: 4 * read.width, width: read.width, height: read.height }
      hideArea(channel, place, blurPx, cover && { value: 255 * cover[offset]!, opacity: cover[3] })
    }
    this.lay(cut(read.pixels, read.width, { ...box, x: box.x - left, y: box.y - top }), box)
  }

  private lay(pixels: Uint8Array, { x, y, width, height }: Rect): void {
    const size = `${width} ${height}`
    let patch = this.patches.get(size)
    if (!patch) {
      const source = new BufferImageSource({ resource: pixels, width, height, format: 'rgba8unorm', scaleMode: 'nearest' })
      patch = new Sprite(new Texture({ source }))
      this.patches.set(size, patch)
    } else {
      patch.texture.source.resource = pixels
      patch.texture.source.update()
    }
    patch.position.set(x, y)
    this.paint(patch, { isOver: true })
  }

  destroy(): void {
    for (const patch of this.patches.values()) patch.destroy({ texture: true, textureSource: true })
    this.texture.destroy(true)
  }
}

/** The whole pixels of a picture that an area touches. */
function within({ width, height }: Size, area: Rect): Rect {
  const x = Math.max(0, Math.floor(area.x))
  const y = Math.max(0, Math.floor(area.y))
  return { x, y, width: Math.min(width, Math.ceil(area.x + area.width)) - x, height: Math.min(height, Math.ceil(area.y + area.height)) - y }
}

/** A part of a picture by itself, nothing of it see-through. */
function cut(pixels: Uint8ClampedArray, stride: number, { x, y, width, height }: Rect): Uint8Array {
  const part = new Uint8Array(4 * width * height)
  for (let row = 0; row < height; row += 1) {
    const from = 4 * ((y + row) * stride + x)
    part.set(pixels.subarray(from, from + 4 * width), 4 * row * width)
  }
  for (let alpha = 3; alpha < part.length; alpha += 4) part[alpha] = 255
  return part
}
