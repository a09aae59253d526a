import { CanvasSource, Sprite, Texture } from 'pixi.js'
import type { RoundedRect } from '../scene/rounded-rect'
import { traceRoundedRectOnCanvas } from '../scene/rounded-rect'
import type { ShadowLayer } from '../scene/shadow'

/** The shadow under the video: drawn once for a layout, then only moved by the camera. */
export class ShadowPainter {
  readonly view = new Sprite({ label: 'video-shadow', visible: false })
  private drawnFor = ''

  paint(layer: { outline: RoundedRect; shadows: readonly ShadowLayer[] } | null): void {
    this.view.visible = layer !== null
    if (!layer) return
    const key = JSON.stringify(layer)
    if (key === this.drawnFor) return
    this.drawnFor = key

    const { outline, shadows } = layer
    const room = Math.ceil(Math.max(...shadows.map(({ blur, offsetY }) => 2 * blur + offsetY)))
    // Soft as it is, the shadow needs no more detail than this.
    const detail = Math.min(1, 960 / outline.width)
    const canvas = new OffscreenCanvas(Math.ceil((outline.width + 2 * room) * detail), Math.ceil((outline.height + 2 * room) * detail))
    const context = canvas.getContext('2d')!
    context.scale(detail, detail)
    for (const shadow of shadows) paintShadow(context, { ...outline, x: room, y: room }, shadow, detail)

    const before = this.view.texture
    this.view.texture = new Texture({ source: new CanvasSource({ resource: canvas as unknown as HTMLCanvasElement }) })
    if (before !== Texture.EMPTY) before.destroy(true)
    this.view.position.set(outline.x - room, outline.y - room)
    this.view.setSize(canvas.width / detail, canvas.height / detail)
  }

  destroy(): void {
    const { texture } = this.view
    this.view.destroy()
    if (texture !== Texture.EMPTY) texture.destroy(true)
  }
}

/** Draws one soft shadow. A canvas blurs in its own pixels, whatever it is scaled by: `detail` says how many make one of ours. */
function paintShadow(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  outline: RoundedRect,
  { offsetY, blur, alpha }: ShadowLayer,
  detail = 1,
): void {
  context.save()
  context.filter = blur > 0 ? `blur(${blur * detail}px)` : 'none'
  context.fillStyle = `rgba(0, 0, 0, ${alpha})`
  traceRoundedRectOnCanvas(context, { ...outline, y: outline.y + offsetY })
  context.fill()
  context.restore()
}
