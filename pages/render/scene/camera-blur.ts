/*
 * Turns two successive camera transforms into the settings of a motion blur. Each transform is
 * first applied to the video rectangle, and the differences between the two resulting quads drive
 * everything else. The movement is classed as a pan, a zoom or neither, so a computed blur never
 * has both a velocity and a zoom strength. Nothing is remembered between calls: the caller
 * supplies both transforms and the time between them.
 */
import type { ZoomMotionBlurTuning } from '../../model/motion'
import { defaultZoomMotionBlurTuning } from '../../model/motion'
import type { CameraTransform } from './camera-transform'
import type { Rect, Size } from './layout'
import type { Point } from '../../model/rounded-rect'

/** How the picture smears while the camera moves: along a line, or out from a centre. */
export interface CameraBlur {
  velocity: Point
  kernelSize: number
  offset: number
  zoomStrength: number
  /** Canvas pixels. */
  zoomCenter: Point
}

/**
 * One shared value, frozen at both levels so that no holder can change a point that others read.
 */
export const noCameraBlur: Readonly<CameraBlur> = Object.freeze({
  velocity: Object.freeze({ x: 0, y: 0 }),
  kernelSize: 5,
  offset: 0,
  zoomStrength: 0,
  zoomCenter: Object.freeze({ x: 0, y: 0 }),
})

const movingKernelSize = 13

/** The video rectangle as the camera shows it. */
interface CameraQuad {
  corners: [Point, Point, Point, Point]
  center: Point
  diagonal: number
  sides: Point
}

function cameraQuad(mask: Rect, { scale, x, y }: CameraTransform): CameraQuad {
  const left = x + mask.x * scale
  const top = y + mask.y * scale
  const width = mask.width * scale
  const height = mask.height * scale
  return {
    corners: [
      { x: left, y: top },
      { x: left + width, y: top },
      { x: left + width, y: top + height },
      { x: left, y: top + height },
    ],
    center: { x: left + width / 2, y: top + height / 2 },
    diagonal: Math.hypot(width, height),
    sides: { x: width, y: height },
  }
}

export interface CameraMove {
  stageSize: Size
  mask: Rect
  from: CameraTransform
  to: CameraTransform
  /** Source time between the two. */
  elapsedMs: number
  amount: number
  tuning?: Partial<ZoomMotionBlurTuning>
}

export function cameraMoveBlur({ stageSize, mask, from, to, elapsedMs, amount, tuning }: CameraMove): CameraBlur {
  const limits = { ...defaultZoomMotionBlurTuning, ...tuning }
  const seconds = Math.min(80, Math.max(1, elapsedMs)) / 1000
  const before = cameraQuad(mask, from)
  const now = cameraQuad(mask, to)
  const shift = { x: now.center.x - before.center.x, y: now.center.y - before.center.y }

  // The smear follows the speed, not the frame rate: a longer frame moves further but counts for less.
  const frames = 1 / Math.max(1 / 240, seconds) / 60
  // A frame of 1/60 s gives `frames` = 1 and one of 1/30 s gives 0.5. The pixel limit enters as a
  // ratio to its default, so it is a gain and not a cap on the speed.
  const moveGain = (amount * frames * limits.maxDirectionalBlurPx) / defaultZoomMotionBlurTuning.maxDirectionalBlurPx
  const zoomGain = amount * frames * limits.maxRadialBlurStrength

  const mode = classifyCameraMotion(before, now, shift, seconds, limits)
  const velocity = { x: shift.x * moveGain, y: shift.y * moveGain }
  const speed = Math.hypot(velocity.x, velocity.y)
  const moves = mode === 'move' && speed >= 0.01
  return {
    velocity: moves ? velocity : { x: 0, y: 0 },
    kernelSize: movingKernelSize,
    offset: moves ? -speed / 32 : 0,
    zoomStrength: mode === 'zoom' ? Math.abs(1 - now.diagonal / Math.max(1e-4, before.diagonal)) * zoomGain : 0,
    zoomCenter: zoomBlurCenter(before, now, stageSize),
  }
}

function classifyCameraMotion(
  before: Pick<CameraQuad, 'diagonal' | 'sides'>,
  now: Pick<CameraQuad, 'diagonal' | 'sides'>,
  shift: Point,
  seconds: number,
  limits: Pick<ZoomMotionBlurTuning, 'panVelocityThreshold' | 'zoomVelocityThreshold'>,
): 'move' | 'zoom' | null {
  const distance = Math.hypot(shift.x, shift.y)
  // The logarithm makes doubling and halving the size count as equally fast.
  const growth = Math.abs(Math.log(Math.max(1e-4, now.diagonal) / Math.max(1e-4, before.diagonal)))
  const pans = distance / Math.max(1e-4, seconds) >= limits.panVelocityThreshold
  const zooms = growth / Math.max(1e-4, seconds) >= limits.zoomVelocityThreshold
  if (pans && zooms) {
    // When both thresholds are passed, the larger change in pixels decides: sides that grow by
    // more than the centre shifts make it a zoom, and a tie is a move.
    const grown = Math.hypot(now.sides.x - before.sides.x, now.sides.y - before.sides.y)
    return grown > distance ? 'zoom' : 'move'
  }
  return pans ? 'move' : zooms ? 'zoom' : null
}

/** The point that stays where it is while everything else moves away from it. */
function zoomBlurCenter(before: CameraQuad, now: CameraQuad, stage: Size): Point {
  const still = (a: number, b: number) => Math.abs(a - b) <= 0.001
  if (still(before.center.x, now.center.x) && still(before.center.y, now.center.y) && still(before.diagonal, now.diagonal)) {
    return before.center
  }
  // Corners that travel less than half a pixel are dropped, because their direction is too
  // uncertain to extend into a line.
  const paths = before.corners
    .map((from, index) => ({ from, dx: now.corners[index]!.x - from.x, dy: now.corners[index]!.y - from.y }))
    .filter(({ dx, dy }) => Math.hypot(dx, dy) >= 0.5)
  for (const [index, a] of paths.entries()) {
    for (const b of paths.slice(index + 1)) {
      const cross = a.dx * b.dy - a.dy * b.dx
      if (Math.abs(cross) < 1e-4) continue
      // Where the two corner paths meet. For corners going from (100, 100) to (200, 200) and from
      // (200, 100) to (400, 200), `cross` is -10000 and `along` is -1, which gives (0, 0).
      const along = ((b.from.x - a.from.x) * b.dy - (b.from.y - a.from.y) * b.dx) / cross
      return {
        x: Math.min(2 * stage.width, Math.max(-stage.width, a.from.x + a.dx * along)),
        y: Math.min(2 * stage.height, Math.max(-stage.height, a.from.y + a.dy * along)),
      }
    }
  }
  // In a pure pan all paths are parallel and never meet, so the centre has to do.
  return now.center
}
