import type { CameraTransform } from '../render/scene/camera-transform'

/** A camera that follows the pointer comes to rest often. */
const SHORTEST_BETWEEN_SEC = 1

/**
 * A moving picture leaves traces in what stands still afterwards, and the encoder keeps them until the next key frame. So
 * one more is due as soon as the camera rests.
 */
export class CameraRest {
  private last: CameraTransform | null = null
  private isMoving = false
  private lastSec = -Infinity

  /** Is told every frame in order, and answers whether a rest worth a key frame begins with it. */
  begins(camera: CameraTransform, atSec: number): boolean {
    const { last } = this
    const hasMoved = last !== null && (camera.scale !== last.scale || camera.x !== last.x || camera.y !== last.y)
    this.last = camera
    const isRest = this.isMoving && !hasMoved && atSec - this.lastSec >= SHORTEST_BETWEEN_SEC
    // A rest that comes too soon after the one before is made up for when its second is over.
    this.isMoving = hasMoved || (this.isMoving && !isRest)
    if (isRest) this.lastSec = atSec
    return isRest
  }
}
