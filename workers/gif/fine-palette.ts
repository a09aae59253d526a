// Cells of the colour cube are too coarse for a smooth background: it gets stripes. Where a palette has room left, the
// colours within each cell are told apart.

type Color = readonly [red: number, green: number, blue: number, count: number, pixel: number]

interface Group {
  colors: readonly Color[]
  mean: readonly number[]
  /** The channel in which they differ most, and by how much for all pixels together. */
  side: number
  spread: number
}

export interface FinePalette {
  palette: Uint8Array
  /** Each pixel's colour in it, counted from one. */
  places: ReadonlyMap<number, number>
}

/** `counts` says how often each pixel comes. Its colours lie in fewer cells than the palette may have colours. */
export function finePalette(counts: ReadonlyMap<number, number>, most: number): FinePalette {
  const cells = new Map<number, Color[]>()
  for (const [pixel, count] of counts) {
    const cell = pixel & 0xf8f8f8
    const color: Color = [pixel & 255, (pixel >> 8) & 255, (pixel >> 16) & 255, count, pixel]
    const others = cells.get(cell)
    if (others) others.push(color)
    else cells.set(cell, [color])
  }
  const groups = [...cells.values()].map(groupOf)
  while (groups.length < most) {
    const widest = groups.reduce((best, group) => (group.spread > best.spread ? group : best))
    const { side, mean } = widest
    if (widest.spread === 0) break
    const isLow = (color: Color) => color[side]! <= mean[side]!
    groups[groups.indexOf(widest)] = groupOf(widest.colors.filter(isLow))
    groups.push(groupOf(widest.colors.filter((color) => !isLow(color))))
  }
  return {
    palette: new Uint8Array(groups.flatMap(({ mean }) => mean.map(Math.round))),
    places: new Map(groups.flatMap(({ colors }, index) => colors.map((color) => [color[4], index + 1] as const))),
  }
}

function groupOf(colors: readonly Color[]): Group {
  const sum = (valueOf: (color: Color) => number) => colors.reduce((total, color) => total + color[3] * valueOf(color), 0)
  const pixels = sum(() => 1)
  const mean = [0, 1, 2].map((side) => sum((color) => color[side]!) / pixels)
  const spreads = mean.map((middle, side) => sum((color) => (color[side]! - middle) ** 2))
  const spread = Math.max(...spreads)
  return { colors, mean, side: spreads.indexOf(spread), spread }
}
