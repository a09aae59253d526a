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

/** What an outline is drawn on: a 2D canvas context or a vector graphics object of the scene library. */
export interface OutlineTarget {
  moveTo(x: number, y: number): unknown
  lineTo(x: number, y: number): unknown
  closePath(): unknown
}

const stepsPerCorner = 10
/** Exponent of the corner's superellipse: flatter than a circle, so that the sides run on into the corner. */
export const cornerExponent = 4.5

/** The radius that a rectangle can take: opposite corners never overlap. */
export function roundedRectRadius(width: number, height: number, radius: number): number {
  return Math.min(Math.max(0, radius || 0), width / 2, height / 2)
}

/** The outline of the rounded video, the webcam bubble and the preview's own box. */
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
  const points: Point[] = [{ x: x + r, y }]
  const corner = (centreX: number, centreY: number, start: number) => {
    for (let k = 1; k <= stepsPerCorner; k++) {
      points.push(squirclePoint(centreX, centreY, r, start + ((Math.PI / 2) * k) / stepsPerCorner))
    }
  }
  corner(right - r, y + r, -Math.PI / 2)
  corner(right - r, bottom - r, 0)
  corner(x + r, bottom - r, Math.PI / 2)
  corner(x + r, y + r, Math.PI)
  return points
}

function squirclePoint(centreX: number, centreY: number, radius: number, angle: number): Point {
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  return {
    x: centreX + Math.sign(cos) * radius * Math.abs(cos) ** (2 / cornerExponent),
    y: centreY + Math.sign(sin) * radius * Math.abs(sin) ** (2 / cornerExponent),
  }
}

/** The outline as text for a CSS or SVG path; empty when the rectangle has no area. */
export function roundedRectPathData(rect: RoundedRect): string {
  const points = roundedRectPoints(rect)
  if (points.length === 0) return ''
  return points.map((point, index) => `${index === 0 ? 'M' : 'L'} ${point.x} ${point.y}`).join(' ') + ' Z'
}

export function traceRoundedRectOnCanvas(context: OutlineTarget & { beginPath(): void }, rect: RoundedRect): void {
  const points = roundedRectPoints(rect)
  if (points.length === 0) return
  context.beginPath()
  trace(context, points)
}

export function traceRoundedRectOnGraphics(graphics: OutlineTarget, rect: RoundedRect): void {
  trace(graphics, roundedRectPoints(rect))
}

function trace(target: OutlineTarget, points: Point[]): void {
  points.forEach((point, index) => {
    if (index === 0) target.moveTo(point.x, point.y)
    else target.lineTo(point.x, point.y)
  })
  if (points.length > 0) target.closePath()
}
