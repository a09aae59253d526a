/*
 * Keeps one set of display objects for the cursor and rewrites their properties on every paint, so
 * a frame creates no new sprites. A null layer hides the whole view and leaves the rest as it was.
 * The motion blur hangs on the view, so rings, shadow and image blur together.
 */
import { AlphaFilter, Container, Graphics, Sprite } from 'pixi.js'
import { MotionBlurFilter } from 'pixi-filters/motion-blur'
import { cursorAsset } from '../assets/cursor-assets'
import { cursorShadowAlpha, cursorShadowReach } from '../scene/cursor-box'
import type { CursorLayer } from '../scene/cursor-motion'

/** Draws the cursor layer: click rings under the shadow, the shadow under the cursor. */
export class CursorPainter {
  readonly view = new Container({ label: 'cursor', visible: false })
  private readonly rings = new Graphics()
  private readonly shadow = new Sprite({ alpha: cursorShadowAlpha })
  private readonly image = new Sprite()
  /** The renderer itself smooths no edges of plain shapes. */
  private readonly smoothing = new AlphaFilter({ alpha: 1, antialias: 'on', resolution: 'inherit' })
  private readonly blur = new MotionBlurFilter({ kernelSize: 5 })

  constructor() {
    this.rings.filters = [this.smoothing]
    this.view.addChild(this.rings, this.shadow, this.image)
  }

  paint(layer: CursorLayer | null): void {
    this.view.visible = layer !== null
    if (!layer) return
    this.paintRings(layer)

    const asset = cursorAsset(layer.style, layer.shape)
    const width = layer.height * asset.aspectRatio
    // Textures belong to the loaded assets and are only borrowed here; destroying the view leaves
    // them alone.
    this.image.texture = asset.texture
    this.image.anchor.set(asset.anchorX, asset.anchorY)
    this.image.setSize(width, layer.height)
    this.image.position.set(layer.x, layer.y)
    this.image.rotation = layer.rotation
    this.image.alpha = layer.alpha

    this.shadow.visible = layer.style !== 'figma'
    const room = cursorShadowReach * layer.height
    const shadowWidth = width + 2 * room
    const shadowHeight = layer.height + 2 * room
    this.shadow.texture = asset.shadow
    // The shadow picture has room on all sides, so its anchor is worked out anew to fall on the
    // same point as the cursor's, and both turn about it. With a width of 20, a room of 5 and an
    // anchor of 0.2 it is (4 + 5) / 30 = 0.3.
    this.shadow.anchor.set((asset.anchorX * width + room) / shadowWidth, (asset.anchorY * layer.height + room) / shadowHeight)
    this.shadow.setSize(shadowWidth, shadowHeight)
    this.shadow.position.set(layer.x, layer.y + layer.shadowOffset)
    this.shadow.rotation = layer.rotation

    const { velocity, kernelSize, offset } = layer.blur
    // A velocity of 0.3 and 0.3 has a length of about 0.42, too little for a blur.
    const blurs = Math.hypot(velocity.x, velocity.y) > 0.5
    if (blurs) {
      this.blur.velocity = velocity
      this.blur.kernelSize = kernelSize
      this.blur.offset = offset
    }
    // The list is written only when blurring starts or stops; in between, the same filter just
    // gets new settings.
    if (blurs !== Boolean(this.view.filters?.length)) this.view.filters = blurs ? [this.blur] : []
  }

  destroy(): void {
    // Filters are taken off first, so that no container still refers to one that is destroyed.
    this.view.filters = []
    this.rings.filters = []
    this.smoothing.destroy()
    this.blur.destroy()
    this.view.destroy({ children: true })
  }

  private paintRings({ click }: CursorLayer): void {
    // Empty ones would stretch the cursor's bounds, and with them its blur, to the canvas's corner.
    this.rings.visible = click !== null
    if (!click) return
    this.rings.clear()
    for (const { radius, strokeWidth, alpha } of click.circles) {
      this.rings.circle(click.x, click.y, radius)
      // No stroke width means a filled disc instead of a ring.
      if (strokeWidth === null) this.rings.fill({ color: click.color, alpha })
      else this.rings.stroke({ color: click.color, alpha, width: strokeWidth })
    }
  }
}
