import type { Point, RoundedRect } from '../../model/rounded-rect'
import type { Rect } from './layout'

/** A shape without dents, given by its corners, clockwise. */
export type ConvexShape = readonly Point[]

const stepsPerCorner = 10

/** A box whose corners are quarters of a circle. */
export function boxShape({ x, y, width, height, radius }: RoundedRect): ConvexShape {
  const round = Math.min(radius, width / 2, height / 2)
  const [left, top, right, bottom] = [x + round, y + round, x + width - round, y + height - round]
  return [[right, top, 3], [right, bottom, 0], [left, bottom, 1], [left, top, 2]].flatMap(([centerX, centerY, quarter]) =>
    Array.from({ length: round > 0 ? stepsPerCorner + 1 : 1 }, (_, step) => {
      const angle = (Math.PI / 2) * (quarter! + step / stepsPerCorner)
      return { x: centerX! + round * Math.cos(angle), y: centerY! + round * Math.sin(angle) }
    }),
  )
}

/** What two shapes have in common; no points when that is nothing. */
export function commonPart(shape: ConvexShape, other: ConvexShape): ConvexShape {
  return other.reduce<ConvexShape>((left, from, index) => {
    const to = other[(index + 1) % other.length]!
    /** How far a point lies on the inner side of this edge. */
    const depth = ({ x, y }: Point) => (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x)
    return left.flatMap((point, at) => {
      const next = left[(at + 1) % left.length]!
      const [here, there] = [depth(point), depth(next)]
      const kept = here >= 0 ? [point] : []
      if (here >= 0 === there >= 0) return kept
      const share = here / (here - there)
      return [...kept, { x: point.x + (next.x - point.x) * share, y: point.y + (next.y - point.y) * share }]
    })
  }, shape)
}

export function extentOf(shape: ConvexShape): Rect {
  const [xs, ys] = [shape.map(({ x }) => x), shape.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }
}

/** From where to where a shape reaches at a height; null where it is not. */
export function spanAt(shape: ConvexShape, y: number): [left: number, right: number] | null {
  let [left, right] = [Infinity, -Infinity]
  // Painters ask for every row of a picture.
  for (let index = 0, from = shape.at(-1)!; index < shape.length; index += 1) {
    const to = shape[index]!
    if (from.y <= y !== to.y <= y) {
      const x = from.x + ((to.x - from.x) * (y - from.y)) / (to.y - from.y)
      left = Math.min(left, x)
      right = Math.max(right, x)
    }
    from = to
  }
  return left <= right ? [left, right] : null
}
