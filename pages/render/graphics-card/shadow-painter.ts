/*
 * Turns a shadow layer into a sprite's texture. The layer's JSON text serves as the key: an equal
 * one keeps the texture, even after the shadow was hidden for a while, and a different one has it
 * drawn again and the old texture freed.
 */
import { CanvasSource, Sprite, Texture } from 'pixi.js'
import { drawShadow, type CastShadow } from '../paint/shadow-image'

/** The shadow under the video: drawn once for a layout, then only moved by the camera. */
export class ShadowPainter {
  readonly view = new Sprite({ label: 'video-shadow', visible: false })
  private drawnFor = ''

  paint(layer: CastShadow | null): void {
    this.view.visible = layer !== null
    if (!layer) return
    const key = JSON.stringify(layer)
    if (key === this.drawnFor) return
    this.drawnFor = key

    const { image, place } = drawShadow(layer)
    const canvas = new OffscreenCanvas(image.width, image.height)
    canvas.getContext('2d')!.putImageData(image, 0, 0)
    const before = this.view.texture
    this.view.texture = new Texture({ source: new CanvasSource({ resource: canvas as unknown as HTMLCanvasElement }) })
    // The empty texture is shared by the whole library and must survive; true frees the pixel
    // source as well.
    if (before !== Texture.EMPTY) before.destroy(true)
    this.view.position.set(place.x, place.y)
    this.view.setSize(place.width, place.height)
  }

  destroy(): void {
    // Read before the sprite is destroyed, which drops its reference.
    const { texture } = this.view
    this.view.destroy()
    if (texture !== Texture.EMPTY) texture.destroy(true)
  }
}
