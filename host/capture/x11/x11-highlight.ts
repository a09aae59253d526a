// A violet ring that runs once around a window or screen. It needs no compositor: the window is cut to the ring, and
// clicks pass through it.

import type { Rectangle } from '../../../desktop/desktop'
import { XDisplay } from '../../../desktop/x11/x-display'

const RING = 3
const SHOWN_MS = 1700
const ROUND_MS = 1200
const FRAME_MS = 33
const violet = [0.49, 0.36, 0.96, 1]
const bright = [0.89, 0.85, 1, 1]

/** Gives how far the ring's corner has moved in at each of its first rows. */
const cornerInsets = (radius: number) =>
  Array.from({ length: radius }, (_, row) => Math.round(radius - Math.sqrt(radius ** 2 - (radius - row - 0.5) ** 2)))

/** The ring as rectangles, one or two for each row near the corners. */
function ringRectangles({ width, height }: { width: number; height: number }, radius: number): [number, number, number, number][] {
  const [outer, inner] = [cornerInsets(radius), cornerInsets(Math.max(0, radius - RING))]
  const rows: [number, number, number, number][] = []
  for (let row = 0; row < radius; row++) {
    const left = outer[row]
    const parts = row < RING
      ? [[left, width - 2 * left]]
      : [[left, RING + inner[row - RING] - left], [width - RING - inner[row - RING], RING + inner[row - RING] - left]]
    for (const [x, length] of parts) rows.push([x, row, length, 1], [x, height - 1 - row, length, 1])
  }
  if (radius === 0) rows.push([0, 0, width, RING], [0, height - RING, width, RING])
  const straight = Math.max(radius, RING)
  rows.push([0, straight, RING, height - 2 * straight], [width - RING, straight, RING, height - 2 * straight])
  return rows
}

/** `area` in physical pixels. Settles when the ring is up; it goes by itself. */
export async function flashRing(area: Rectangle, radius: number): Promise<void> {
  const display = await XDisplay.open()
  const { client, root } = display
  const [shape, render] = await Promise.all([display.extension('shape'), display.extension('render')])
  if (!shape || !render) {
    display.close()
    throw new Error('The display cannot show an outline')
  }
  const [window, picture] = [client.AllocID(), client.AllocID()]
  const { x, y, width, height } = area
  client.CreateWindow(window, root, x, y, width, height, 0, 0, 0, 0, { overrideRedirect: 1, backgroundPixel: 0x7c5cf5 })
  shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, ringRectangles(area, radius))
  shape.Rectangles(shape.Op.Set, shape.Kind.Input, window, 0, 0, [])
  const { visual } = await display.ask<{ visual: number }>('GetWindowAttributes', window)
  render.CreatePicture(picture, window, render.findVisualFormat(visual))
  client.MapWindow(window)

  const startedAt = performance.now()
  const draw = () => {
    const turn = Math.min(1, (performance.now() - startedAt) / ROUND_MS)
    const gradient = client.AllocID()
    const light = turn < 1 ? bright : violet
    render.ConicalGradient(gradient, [width / 2, height / 2], 90 - turn * 360, [[0, light], [0.12, violet], [0.97, violet], [1, light]])
    render.Composite(render.PictOp.Src, gradient, 0, picture, 0, 0, 0, 0, 0, 0, width, height)
    render.FreePicture(gradient)
  }
  draw()
  const drawing = setInterval(() => {
    if (display.isOpen) draw()
  }, FRAME_MS)
  setTimeout(() => {
    clearInterval(drawing)
    display.close()
  }, SHOWN_MS)
}
