/** A CSS cubic-bezier timing function: the eased value at a progress of 0 to 1. */
function solveCubicBezier(x1: number, y1: number, x2: number, y2: number, progress: number): number {
  const x = Math.min(1, Math.max(0, progress))
  let u = x
  for (let step = 0; step < 8; step++) {
    const error = bezier(x1, x2, u) - x
    const slope = bezierSlope(x1, x2, u)
    if (Math.abs(error) < 1e-6 || Math.abs(slope) < 1e-6) break
    u -= error / slope
  }
  // Newton may leave the curve where it is nearly flat; halving brings it back.
  u = Math.min(1, Math.max(0, u))
  let low = 0
  let high = 1
  for (let step = 0; step < 10; step++) {
    const at = bezier(x1, x2, u)
    if (Math.abs(at - x) < 1e-6) break
    if (at < x) low = u
    else high = u
    u = (low + high) / 2
  }
  return bezier(y1, y2, u)
}

function bezier(a: number, b: number, u: number): number {
  const v = 1 - u
  return 3 * a * v * v * u + 3 * b * v * u * u + u * u * u
}

function bezierSlope(a: number, b: number, u: number): number {
  const v = 1 - u
  return 3 * a * v * v + 6 * (b - a) * v * u + 3 * (1 - b) * u * u
}

/** Zooming in and out: leaves quickly, arrives softly. */
export const zoomEase = (progress: number): number => solveCubicBezier(0.16, 1, 0.3, 1, progress)

/** Moving from one zoom straight to the next. */
export const connectedZoomEase = (progress: number): number => solveCubicBezier(0.1, 0, 0.2, 1, progress)

/** From 0 to 1, level at both ends. */
export const smoothStep = (share: number): number => share * share * (3 - 2 * share)

export function easeInOutQuad(x: number): number {
  return x < 0.5 ? 2 * x * x : 1 - (2 - 2 * x) ** 2 / 2
}
