import type { Point, Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { edgeColour } from './edge-colour'
import { BYTES_PER_PIXEL, SOLID } from './opaque-part'
import { fillRoundCorners, LARGEST_CORNER } from './round-corners'

const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
const OPAQUE = 0xff000000

/** What a film shows where its window is not: black would catch the eye. */
export interface WindowGround {
  /** The commonest colour along the window's edge, as the X server takes it. */
  colour: number
  /** The four corners of a window that is round there, put together in one picture that is see-through but for what they leave free. */
  corners: { reach: number; pixels: Buffer } | null
}

/** Reads the colours of a window from the part of a pixmap that shows it. `outline`: the window's own, as rectangles in the pixmap, where it is not all of it. `blurPx`: so far its pixels run into each other in the film. */
export async function readGround(display: XDisplay, pixmap: number, { x, y, width, height }: Rectangle, outline: Rectangle[] | null, blurPx: number): Promise<WindowGround> {
  const { depth } = await display.geometry(pixmap)
  const read = async (left: number, top: number, columns: number, rows: number) =>
    (await display.ask<{ data: Buffer }>('GetImage', Z_PIXMAP, pixmap, x + left, y + top, columns, rows, ALL_PLANES)).data
  const edge = Buffer.concat(await Promise.all([
    read(0, 0, width, 1), read(0, height - 1, width, 1), read(0, 0, 1, height), read(width - 1, 0, 1, height),
  ]))
  const colour = (Number(edgeColour({ data: edge, width: edge.length / BYTES_PER_PIXEL, height: 1, pixels: 'bgr0' })) | OPAQUE) >>> 0
  const reach = Math.min(LARGEST_CORNER, width >> 1, height >> 1)
  if ((depth !== 32 && !outline) || reach === 0) return { colour, corners: null }
  const blocks = await Promise.all([[0, 0], [width - reach, 0], [0, height - reach], [width - reach, height - reach]].map(async ([left, top]) => {
    const block = await read(left, top, reach, reach)
    return outline ? cutOut(block, reach, { x: x + left, y: y + top }, outline, depth === 32 ? 0 : OPAQUE) : block
  }))
  return { colour, corners: filledCorners(blocks, reach, blurPx) }
}

/** Makes see-through what lies beyond a window's outline: the pixmap tells it only of windows that are see-through themselves. */
function cutOut(block: Buffer, side: number, corner: Point, outline: Rectangle[], opacity: number): Buffer {
  const cut = Buffer.alloc(block.length)
  for (const { x, y, width, height } of outline) {
    const [left, right] = [x, x + width].map((edge) => Math.min(side, Math.max(0, edge - corner.x)))
    for (let row = Math.max(0, y - corner.y); row < Math.min(side, y + height - corner.y); row++) {
      for (let column = left; column < right; column++) {
        const at = (row * side + column) * BYTES_PER_PIXEL
        cut.writeUInt32LE((block.readUInt32LE(at) | opacity) >>> 0, at)
      }
    }
  }
  return cut
}

function filledCorners(blocks: Buffer[], reach: number, blurPx: number): WindowGround['corners'] {
  const side = 2 * reach
  const line = reach * BYTES_PER_PIXEL
  const before = Buffer.concat([0, 2].flatMap((left) => Array.from({ length: reach }, (_, row) =>
    [blocks[left], blocks[left + 1]].map((block) => block.subarray(row * line, (row + 1) * line)))).flat())
  const pixels = Buffer.from(before)
  fillRoundCorners(pixels, { width: side, height: side }, SOLID)
  const isFilled = Array.from({ length: side * side }, (_, pixel) => pixels.readUInt32LE(pixel * BYTES_PER_PIXEL) !== before.readUInt32LE(pixel * BYTES_PER_PIXEL))
  if (!isFilled.includes(true)) return null
  const near = Array.from({ length: 2 * blurPx + 1 }, (_, step) => step - blurPx)
  for (let pixel = 0; pixel < isFilled.length; pixel++) {
    const isCovered = near.some((rows) => near.some((columns) => isFilled[pixel + rows * side + columns]))
    const at = pixel * BYTES_PER_PIXEL
    pixels.writeUInt32LE(isCovered ? (pixels.readUInt32LE(at) | OPAQUE) >>> 0 : 0, at)
  }
  return { reach, pixels }
}
