import { cursorAsset } from '../assets/cursor-assets'
import type { DeviceFrame } from '../assets/device-frame'
import { StillCanvas } from '../overlays/still-painter'
import { loadBackgroundOrBlack, paintBackground } from '../paint/background'
import type { BackgroundLayer, LayerOf, SceneLayer, StillLayer } from '../scene/layers'
import type { Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import {
  backgroundKey, cursorKey, cursorShadowKey, deviceFrameKey, stillKey, type PreparedFrame, type ScenePicture,
} from './prepared-frame'

/** Pictures that come back soon, like the shapes of the cursor, are kept for so many frames. A background fills the canvas, and goes at once. */
const KEPT_FRAMES = 600
const keptFrames = (key: string) => (key.startsWith('background') ? 0 : KEPT_FRAMES)
/** A picture that a project holds as text is megabytes long: comparing or copying it takes longer than painting a frame. */
const LONGEST_NAME = 1000

/**
 * Paints what only a page can paint, and knows which of it a painter in planes already has. One for each painter. Cursors
 * need `loadCursorAssets` before.
 */
export class ScenePictures {
  private readonly deviceFrame: DeviceFrame['picture'] | null
  /** The frame in which each was last needed. */
  private readonly handedOver = new Map<string, number>()
  private frames = 0
  private readonly names = new Map<string, string>()

  constructor(deviceFrame: DeviceFrame['picture'] | null = null) {
    this.deviceFrame = deviceFrame
  }

  /** One frame after the other, in the order in which the painter gets them. */
  async prepare(frame: SceneFrame): Promise<PreparedFrame> {
    this.frames += 1
    const wanted = new Map(frame.layers.flatMap((layer) => this.picturesOf(layer, frame)))
    const missing = [...wanted].filter(([key]) => !this.handedOver.has(key))
    const painted = await Promise.all(missing.map(async ([key, paint]) => ({ key, ...(await paint()) })))
    const fresh = painted.filter((picture): picture is ScenePicture => 'pixels' in picture)
    for (const { key } of fresh) this.handedOver.set(key, this.frames)
    for (const key of wanted.keys()) if (this.handedOver.has(key)) this.handedOver.set(key, this.frames)
    const gone = [...this.handedOver].filter(([key, last]) => this.frames - last > keptFrames(key)).map(([key]) => key)
    for (const key of gone) this.handedOver.delete(key)
    return { frame: { ...frame, layers: frame.layers.map((layer) => this.withoutContents(layer)) }, fresh, gone }
  }

  private picturesOf(layer: SceneLayer, { canvas, lengthFactor }: SceneFrame): [string, () => Promise<Painted | null>][] {
    if (layer.kind === 'background') return [[backgroundKey(this.named(layer)), () => backgroundPicture(layer, canvas)]]
    if (layer.kind === 'still') return [[stillKey(layer, lengthFactor), () => stillPicture(layer, lengthFactor)]]
    if (layer.kind === 'device-frame') return [[deviceFrameKey, async () => this.deviceFrame && pictureOf(this.deviceFrame)]]
    return layer.kind === 'cursor' ? cursorPictures(layer) : []
  }

  /** Nobody reads a picture's text once the picture is painted. */
  private withoutContents(layer: SceneLayer): SceneLayer {
    if (layer.kind === 'background') return this.named(layer)
    return layer.kind === 'still' && layer.content.type === 'image' ? { ...layer, content: { type: 'image', source: '' } } : layer
  }

  private named(layer: BackgroundLayer): BackgroundLayer {
    const { wallpaper } = layer
    if (wallpaper.length <= LONGEST_NAME) return layer
    const name = this.names.get(wallpaper) ?? `picture ${this.names.size}`
    this.names.set(wallpaper, name)
    return { ...layer, wallpaper: name }
  }
}

type Painted = Omit<ScenePicture, 'key'>

/** Without its blur, which the painter adds. A moving wallpaper has none: its film's pictures go to the painter. */
async function backgroundPicture({ wallpaper }: BackgroundLayer, canvas: Size): Promise<Painted | null> {
  const background = await loadBackgroundOrBlack(wallpaper)
  if (background.kind === 'video') return null
  const context = newContext(canvas)
  paintBackground(context, canvas, background)
  return { ...pixelsOf(context), isOpaque: true }
}

async function stillPicture(layer: StillLayer, lengthFactor: number): Promise<Painted> {
  const still = new StillCanvas(new OffscreenCanvas(1, 1))
  await still.show(layer, lengthFactor)
  return pixelsOf(still.canvas.getContext('2d')!)
}

function cursorPictures(layer: LayerOf<'cursor'>): [string, () => Promise<Painted>][] {
  const asset = () => cursorAsset(layer.style, layer.shape)
  return [
    [cursorKey(layer), async () => ({ ...pictureOf(asset().image), anchor: { x: asset().anchorX, y: asset().anchorY } })],
    [cursorShadowKey(layer), async () => pictureOf(asset().shadowImage)],
  ]
}

function pictureOf(image: HTMLImageElement | HTMLCanvasElement): Painted {
  const size = image instanceof HTMLImageElement ? { width: image.naturalWidth, height: image.naturalHeight } : image
  const context = newContext(size)
  context.drawImage(image, 0, 0)
  return pixelsOf(context)
}

const newContext = ({ width, height }: Size) => new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!

function pixelsOf(context: OffscreenCanvasRenderingContext2D): Painted {
  const { canvas } = context
  const { width, height } = canvas
  const pixels = context.getImageData(0, 0, width, height).data as Uint8ClampedArray<ArrayBuffer>
  // Until it is collected, a canvas holds its own pixels and those of every image that was drawn on it.
  canvas.width = canvas.height = 0
  return { width, height, pixels }
}
