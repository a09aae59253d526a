export interface Point {
  x: number
  y: number
}

export interface RoundedRect {
  x: number
  y: number
  width: number
  height: number
  radius: number
}

/** A 2D context or a path. */
interface OutlineTarget {
  beginPath(): void
  moveTo(x: number, y: number): void
  lineTo(x: number, y: number): void
  closePath(): void
}

const stepsPerCorner = 10
/** Exponent of the corner's superellipse: flatter than a circle, so that the sides run on into the corner. */
export const cornerExponent = 4.5
/** A square that is round all over is a circle. Up to it corners get rounder from this share of half the side on. */
export const roundingShare = 0.75

function exponentOf(radius: number, width: number, height: number): number {
  const share = radius / (Math.max(width, height) / 2)
  return cornerExponent - ((cornerExponent - 2) * Math.max(0, share - roundingShare)) / (1 - roundingShare)
}

/** The radius that a rectangle can take: opposite corners never overlap. */
function roundedRectRadius(width: number, height: number, radius: number): number {
  return Math.min(Math.max(0, radius || 0), width / 2, height / 2)
}

/** The outline of the rounded video, the webcam bubble and the preview's own box, clockwise. */
export function roundedRectPoints({ x, y, width, height, radius }: RoundedRect): Point[] {
  if (!(width > 0) || !(height > 0)) return []
  const r = roundedRectRadius(width, height, radius)
  const right = x + width
  const bottom = y + height
  if (r <= 0.5) {
    return [
      { x, y },
      { x: right, y },
      { x: right, y: bottom },
      { x, y: bottom },
    ]
  }
  const exponent = exponentOf(r, width, height)
  const points: Point[] = [{ x: x + r, y }]
  const corner = (centreX: number, centreY: number, start: number) => {
    for (let k = 1; k <= stepsPerCorner; k++) {
      points.push(squirclePoint(centreX, centreY, r, start + ((Math.PI / 2) * k) / stepsPerCorner, exponent))
    }
  }
  corner(right - r, y + r, -Math.PI / 2)
  corner(right - r, bottom - r, 0)
  corner(x + r, bottom - r, Math.PI / 2)
  corner(x + r, y + r, Math.PI)
  return points
}

function squirclePoint(centreX: number, centreY: number, radius: number, angle: number, exponent: number): Point {
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  return {
    x: centreX + Math.sign(cos) * radius * Math.abs(cos) ** (2 / exponent),
    y: centreY + Math.sign(sin) * radius * Math.abs(sin) ** (2 / exponent),
  }
}

/** An outline as text for a CSS or SVG path; empty without points. */
export const pathDataOf = (points: readonly Point[]): string =>
  points.length === 0 ? '' : points.map((point, index) => `${index === 0 ? 'M' : 'L'} ${point.x} ${point.y}`).join(' ') + ' Z'

export const roundedRectPathData = (rect: RoundedRect): string => pathDataOf(roundedRectPoints(rect))

export function traceRoundedRectOnCanvas(context: OutlineTarget, rect: RoundedRect): void {
  const [first, ...others] = roundedRectPoints(rect)
  if (!first) return
  context.beginPath()
  context.moveTo(first.x, first.y)
  for (const { x, y } of others) context.lineTo(x, y)
  context.closePath()
}
