import type { BlurLayer } from '../scene/layers'
import type { Size } from '../scene/layout'

/** Blurs what lies beneath it on the page, as exports blur it in the film. */
export class BlurBox {
  readonly root = document.createElement('div')
  private paintedFor: BlurLayer | null = null

  constructor() {
    this.root.className = 'absolute'
  }

  paint(layer: BlurLayer, canvas: Size): void {
    if (this.paintedFor === layer) return
    this.paintedFor = layer
    const { outline: { x, y, width, height, radius }, blurPx } = layer
    // The page blurs only what lies beneath the element itself. With room around the box its surroundings count, too.
    const room = 3 * blurPx
    const [left, top] = [Math.max(0, x - room), Math.max(0, y - room)]
    const [right, bottom] = [Math.min(canvas.width, x + width + room), Math.min(canvas.height, y + height + room)]
    const insets = [y - top, right - x - width, bottom - y - height, x - left]
    Object.assign(this.root.style, {
      left: `${left}px`, top: `${top}px`, width: `${right - left}px`, height: `${bottom - top}px`,
      backdropFilter: `blur(${blurPx}px)`,
      clipPath: `inset(${insets.map((inset) => `${inset}px`).join(' ')} round ${radius}px)`,
    })
  }
}
