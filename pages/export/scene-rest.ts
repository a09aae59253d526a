import { layerOf } from '../render/scene/layers'
import type { SceneFrame } from '../render/scene/scene'

/** What follows the pointer comes to rest often. */
const SHORTEST_BETWEEN_SEC = 1
/** A zoom ends so softly that its last pixels take two seconds: to the eye it is over before. In widths of the film, for a frame. */
const HARDLY = 1 / 1000

type Pace = 'still' | 'hardly' | 'moving'
const paces: readonly Pace[] = ['still', 'hardly', 'moving']
type Moving = Pick<SceneFrame, 'camera' | 'canvas' | 'layers'>

function cameraPace({ camera, canvas }: Moving, { camera: last }: Moving): Pace {
  const way = (Math.abs(camera.x - last.x) + Math.abs(camera.y - last.y)) / canvas.width + Math.abs(camera.scale - last.scale)
  return way === 0 ? 'still' : way < HARDLY ? 'hardly' : 'moving'
}

function pointerPace(frame: Moving, last: Moving): Pace {
  const [now, before] = [frame, last].map((each) => layerOf(each, 'cursor'))
  return now?.x === before?.x && now?.y === before?.y ? 'still' : 'moving'
}

/**
 * A moving picture and a moving pointer leave traces in what stands still afterwards, and the encoder keeps them until the next
 * key frame. So one more is due as soon as either rests.
 */
export class SceneRest {
  private last: Moving | null = null
  /** The fastest that camera and pointer have been since the last such key frame. */
  private fastest = [0, 0]
  private lastSec = -Infinity

  /** Is told every frame in order, and answers whether a rest worth a key frame begins with it. */
  begins(frame: Moving, atSec: number): boolean {
    const last = this.last ?? frame
    this.last = frame
    const now = [cameraPace(frame, last), pointerPace(frame, last)].map((pace) => paces.indexOf(pace))
    const isSlower = now.some((pace, index) => pace < this.fastest[index]!)
    // One that comes while the camera moves, or too soon after the one before, is made up for afterwards.
    const isRest = isSlower && now[0]! < paces.indexOf('moving') && atSec - this.lastSec >= SHORTEST_BETWEEN_SEC
    this.fastest = isRest ? now : now.map((pace, index) => Math.max(pace, this.fastest[index]!))
    if (isRest) this.lastSec = atSec
    return isRest
  }
}
