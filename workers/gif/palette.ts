// Finds the few colours that stand for the many of a picture: boxes of the colour cube are cut where that takes away most
// of their variance. The colours are counted in cells, and sums over all cells up to a corner make each box's own a matter
// of eight look-ups.

/** Along each side: 32 cells, and an empty one before them. */
const SIDE = 33
const CELLS = SIDE ** 3
/** Steps through the cells along red, green and blue. */
const steps = [SIDE * SIDE, SIDE, 1] as const

/** What is known of the colours in a cell or a box. */
interface Sums {
  count: Float64Array
  red: Float64Array
  green: Float64Array
  blue: Float64Array
  squares: Float64Array
}

/** The corners' cells: those after `from`, up to and with `to`. */
interface Box {
  from: [number, number, number]
  to: [number, number, number]
  variance: number
}

/** The sum over a box, from the sums at its eight corners. */
function within({ from, to }: Pick<Box, 'from' | 'to'>, sums: Float64Array): number {
  const [r0, r1] = [from[0] * steps[0], to[0] * steps[0]]
  const [g0, g1] = [from[1] * steps[1], to[1] * steps[1]]
  const [b0, b1] = [from[2], to[2]]
  return (
    sums[r1 + g1 + b1]! - sums[r1 + g1 + b0]! - sums[r1 + g0 + b1]! + sums[r1 + g0 + b0]! -
    sums[r0 + g1 + b1]! + sums[r0 + g1 + b0]! + sums[r0 + g0 + b1]! - sums[r0 + g0 + b0]!
  )
}

export class ColorCount {
  private readonly sums: Sums = {
    count: new Float64Array(CELLS), red: new Float64Array(CELLS), green: new Float64Array(CELLS), blue: new Float64Array(CELLS), squares: new Float64Array(CELLS),
  }

  clear(): void {
    for (const sums of Object.values(this.sums) as Float64Array[]) sums.fill(0)
  }

  add(r: number, g: number, b: number): void {
    const { count, red, green, blue, squares } = this.sums
    const at = ((r >> 3) + 1) * (SIDE * SIDE) + ((g >> 3) + 1) * SIDE + (b >> 3) + 1
    count[at]! += 1
    red[at]! += r
    green[at]! += g
    blue[at]! += b
    squares[at]! += r * r + g * g + b * b
  }

  /** At most so many colours, each as red, green and blue. Nothing can be added afterwards. */
  palette(most: number): Uint8Array {
    for (const sums of Object.values(this.sums) as Float64Array[]) accumulate(sums)
    const whole: Box = { from: [0, 0, 0], to: [SIDE - 1, SIDE - 1, SIDE - 1], variance: 0 }
    const boxes = [whole]
    whole.variance = this.varianceOf(whole)
    while (boxes.length < most) {
      const widest = boxes.reduce((best, box) => (box.variance > best.variance ? box : best))
      if (widest.variance <= 0) break
      const other = this.cut(widest)
      if (other) boxes.push(other)
      else widest.variance = 0
    }
    const colors = new Uint8Array(3 * boxes.length)
    boxes.forEach((box, index) => {
      const count = within(box, this.sums.count)
      colors[3 * index] = Math.round(within(box, this.sums.red) / count)
      colors[3 * index + 1] = Math.round(within(box, this.sums.green) / count)
      colors[3 * index + 2] = Math.round(within(box, this.sums.blue) / count)
    })
    return colors
  }

  /** Larger means that the box's colours lie closer to their mean. */
  private strength(box: Pick<Box, 'from' | 'to'>): number {
    const { count, red, green, blue } = this.sums
    const pixels = within(box, count)
    return pixels === 0 ? 0 : (within(box, red) ** 2 + within(box, green) ** 2 + within(box, blue) ** 2) / pixels
  }

  private varianceOf(box: Box): number {
    return within(box, this.sums.squares) - this.strength(box)
  }

  /** Makes the box smaller and answers the rest of it. Null when it holds one cell of colours only. */
  private cut(box: Box): Box | null {
    const { count } = this.sums
    let best = this.strength(box)
    let place: { side: 0 | 1 | 2; at: number } | null = null
    for (const side of [0, 1, 2] as const) {
      const low = { from: box.from, to: [...box.to] as Box['to'] }
      const high = { from: [...box.from] as Box['from'], to: box.to }
      for (let at = box.from[side] + 1; at < box.to[side]; at += 1) {
        low.to[side] = high.from[side] = at
        if (within(low, count) === 0) continue
        if (within(high, count) === 0) break
        const strength = this.strength(low) + this.strength(high)
        if (strength > best) [best, place] = [strength, { side, at }]
      }
    }
    if (!place) return null
    const rest: Box = { from: [...box.from], to: [...box.to], variance: 0 }
    rest.from[place.side] = box.to[place.side] = place.at
    box.variance = this.varianceOf(box)
    rest.variance = this.varianceOf(rest)
    return rest
  }
}

/** Afterwards each cell has the sum of all cells up to it. */
function accumulate(sums: Float64Array): void {
  for (const step of steps) for (let at = step; at < CELLS; at += 1) if (Math.floor(at / step) % SIDE !== 0) sums[at]! += sums[at - step]!
}
