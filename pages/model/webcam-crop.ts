// The part of the webcam's picture that fills its bubble: always as wide as it is high, in pixels. `aspect` is the picture's
// width by its height, so that a square has a height of `aspect` times its width, both in fractions.

import type { BoxHandle } from './dragged-box'
import { normalizeCropRegion, type CropRegion } from './framing'
import { clampRange } from './values'

const LEAST_WIDTH = 0.08

const largestWidth = (aspect: number) => Math.min(1, 1 / aspect)
const leastWidth = (aspect: number) => Math.min(LEAST_WIDTH, largestWidth(aspect))
const usableAspect = (aspect: number) => (Number.isFinite(aspect) && aspect > 0 ? aspect : 1)

/** The largest square about the same middle. */
export function squareWebcamCrop(crop: CropRegion, givenAspect: number): CropRegion {
  const aspect = usableAspect(givenAspect)
  const { x, y, width, height } = normalizeCropRegion(crop)
  const side = clampRange(Math.min(width, height / aspect), leastWidth(aspect), largestWidth(aspect))
  const down = side * aspect
  return {
    x: clampRange(x + width / 2 - side / 2, 0, Math.max(0, 1 - side)),
    y: clampRange(y + height / 2 - down / 2, 0, Math.max(0, 1 - down)),
    width: side,
    height: down,
  }
}

/** The same part in a picture that is turned left to right. */
export function mirrorWebcamCrop(crop: CropRegion, aspect: number): CropRegion {
  const square = squareWebcamCrop(crop, aspect)
  return { ...square, x: Math.max(0, 1 - square.x - square.width) }
}

/** Moves the square, or pulls a corner while the opposite one stays. It grows with the larger of both movements outwards. */
export function resizeWebcamCrop(crop: CropRegion, handle: BoxHandle, by: { x: number; y: number }, givenAspect: number): CropRegion {
  const aspect = usableAspect(givenAspect)
  const { x, y, width, height } = squareWebcamCrop(crop, aspect)
  if (handle.length === 0) {
    return { x: clampRange(x + by.x, 0, Math.max(0, 1 - width)), y: clampRange(y + by.y, 0, Math.max(0, 1 - height)), width, height }
  }
  const [pullsLeft, pullsTop] = [handle.includes('left'), handle.includes('top')]
  const outwards = Math.max(pullsLeft ? -by.x : by.x, (pullsTop ? -by.y : by.y) / aspect)
  const room = Math.min(pullsLeft ? x + width : 1 - x, (pullsTop ? y + height : 1 - y) / aspect)
  const side = Math.min(room, Math.max(leastWidth(aspect), width + outwards))
  const down = side * aspect
  return squareWebcamCrop({ x: pullsLeft ? x + width - side : x, y: pullsTop ? y + height - down : y, width: side, height: down }, aspect)
}
