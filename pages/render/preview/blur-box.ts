import { pathDataOf } from '../../model/rounded-rect'
import { channelsOf } from '../paint/css-color'
import { extentOf } from '../scene/convex-shape'
import type { BlurLayer } from '../scene/layers'
import type { Size } from '../scene/layout'

/** Hides what lies beneath it on the page, as exports hide it in the film. */
export class BlurBox {
  readonly root = document.createElement('div')
  private paintedFor: BlurLayer | null = null

  constructor() {
    this.root.className = 'absolute'
  }

  paint(layer: BlurLayer, canvas: Size): void {
    const before = this.paintedFor
    if (before === layer) return
    this.paintedFor = layer
    const { shape, blurPx, color } = layer
    const { x, y, width, height } = extentOf(shape)
    // The page blurs only what lies beneath the element itself. With room around the shape its surroundings count, too.
    const room = 3 * blurPx
    const [left, top] = [Math.max(0, x - room), Math.max(0, y - room)]
    const [right, bottom] = [Math.min(canvas.width, x + width + room), Math.min(canvas.height, y + height + room)]
    const { style } = this.root
    Object.assign(style, {
      left: `${left}px`, top: `${top}px`, width: `${right - left}px`, height: `${bottom - top}px`,
      backdropFilter: `blur(${blurPx}px)`,
      clipPath: `path('${pathDataOf(shape.map((point) => ({ x: point.x - left, y: point.y - top })))}')`,
    })
    if (before?.color === color) return
    const [red, green, blue, opacity] = color ? channelsOf(color) : [0, 0, 0, 0]
    style.backgroundColor = `rgb(${255 * red} ${255 * green} ${255 * blue} / ${opacity})`
  }
}
