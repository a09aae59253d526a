import { roundedRectPoints, type Point } from '../../../pages/model/rounded-rect'

const sampleOffsets = [0.25, 0.75]

/** Where the outline crosses a height, from left to right: the inside lies between each two. */
function crossingsAt(outline: Point[], y: number): number[] {
  return outline.flatMap((to, index) => {
    const from = outline.at(index - 1)!
    return from.y > y === to.y > y ? [] : [from.x + ((y - from.y) / (to.y - from.y)) * (to.x - from.x)]
  }).sort((a, b) => a - b)
}

/** A grey picture (PGM) of what the recording's rounded shape covers, with soft edges: four samples for each pixel. */
export function drawLayoutMask(width: number, height: number, radius: number): Buffer {
  const columns = Math.max(1, Math.round(width))
  const rows = Math.max(1, Math.round(height))
  const outline = roundedRectPoints({ x: 0, y: 0, width: columns, height: rows, radius })
  const header = Buffer.from(`P5\n${columns} ${rows}\n255\n`, 'ascii')
  const covered = new Uint8Array(columns * rows)
  for (let row = 0; row < rows; row++) {
    for (const offset of sampleOffsets) {
      const crossings = crossingsAt(outline, row + offset)
      for (let side = 0; side + 1 < crossings.length; side += 2) {
        const [left, right] = [crossings[side], crossings[side + 1]]
        for (let column = Math.max(0, Math.floor(left)); column < Math.min(columns, Math.ceil(right)); column++) {
          for (const sample of sampleOffsets) if (column + sample >= left && column + sample < right) covered[row * columns + column]++
        }
      }
    }
  }
  return Buffer.concat([header, covered.map((count) => Math.round((count / 4) * 255))])
}
