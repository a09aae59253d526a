import { loadBackground, paintBackground, type BackgroundPicture } from '../paint/background'
import { layerOf } from '../scene/layers'
import type { SceneFrame } from '../scene/scene'
import { backgroundKey, type PreparedFrame, type ScenePicture } from './scene-picture'

/** Paints what only a page can paint, and knows which of it a painter in planes already has. One for each painter. */
export class ScenePictures {
  private readonly handedOver = new Set<string>()

  /** One frame after the other, in the order in which the painter takes them. */
  async prepare(frame: SceneFrame): Promise<PreparedFrame> {
    const wanted = new Map<string, () => Promise<ScenePicture>>()
    const background = layerOf(frame, 'background')!
    wanted.set(backgroundKey(background), async () => {
      const { width, height } = frame.canvas
      const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
      paintBackground(context, frame.canvas, (await loadBackground(background.wallpaper)) as BackgroundPicture, background.blurPx)
      return { key: backgroundKey(background), width, height, pixels: context.getImageData(0, 0, width, height).data as Uint8ClampedArray<ArrayBuffer> }
    })

    const fresh = await Promise.all([...wanted].filter(([key]) => !this.handedOver.has(key)).map(([, paint]) => paint()))
    for (const { key } of fresh) this.handedOver.add(key)
    const gone = [...this.handedOver].filter((key) => !wanted.has(key))
    for (const key of gone) this.handedOver.delete(key)
    return { frame, fresh, gone }
  }
}
