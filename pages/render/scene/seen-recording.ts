import type { SeenRecording } from '../../model/annotation-place'
import { roundedRectPoints, type Point, type RoundedRect } from '../../model/rounded-rect'
import type { CameraBlur } from './camera-blur'
import { seenBy, type CameraTransform } from './camera-transform'
import type { ClipTransitionLook } from './clip-look-state'
import type { ConvexShape } from './convex-shape'
import { lengthFactor, pictureScale, type Rect, type RenderLayout, type Size } from './layout'

/** What takes the recording from where it rests on the canvas to where a frame shows it. */
export interface RecordingView {
  canvas: Size
  layout: RenderLayout
  camera: CameraTransform
  cameraBlur: Readonly<CameraBlur>
  transition: ClipTransitionLook
}

/** How a transition moves and enlarges what the camera shows. */
export const transitionCamera = ({ canvas: { width, height }, transition: { scale, offsetX } }: Pick<RecordingView, 'canvas' | 'transition'>): CameraTransform => ({
  scale,
  x: (width / 2) * (1 - scale) + offsetX * width,
  y: (height / 2) * (1 - scale),
})

/** The recording's whole picture at rest, also what is cut off. */
function wholePicture({ maskRect: { sourceCrop, ...shown } }: RenderLayout): Rect {
  const [width, height] = [shown.width / sourceCrop.width, shown.height / sourceCrop.height]
  return { x: shown.x - sourceCrop.x * width, y: shown.y - sourceCrop.y * height, width, height }
}

const seenIn = (view: RecordingView, box: Rect) => seenBy(transitionCamera(view), seenBy(view.camera, box))

/** Canvas pixels for each pixel of a length on the recording, which keeps its share of the picture however that is shown. */
export const recordingFactor = (view: RecordingView): number => pictureScale(seenIn(view, wholePicture(view.layout)))

/** Where a frame shows the recording. */
export function seenRecording(view: RecordingView): SeenRecording {
  const { canvas, layout, camera, transition } = view
  const inFrame = (box: Rect) => {
    const { x, y, width, height } = seenIn(view, box)
    return { x: x / canvas.width, y: y / canvas.height, width: width / canvas.width, height: height / canvas.height }
  }
  return {
    whole: inFrame(wholePicture(layout)),
    shown: inFrame(layout.outline),
    blurOnFrame: (lengthFactor(canvas) * camera.scale * transition.scale) / recordingFactor(view),
  }
}

/** The farthest copy that a moving camera's blur makes, as a share of the way. */
const FARTHEST_COPY = 0.5

/** A zoom blur carries things away from its centre; one of full strength, over everything. */
function drawnOut({ x, y, width, height }: Rect, center: Point, strength: number): Rect {
  const farther = 1 / Math.max(0.01, 1 - strength)
  const side = (start: number, length: number, from: number) => {
    const low = Math.min(start, from + (start - from) * farther)
    return [low, Math.max(start + length, from + (start + length - from) * farther) - low] as const
  }
  const [[left, across], [top, down]] = [side(x, width, center.x), side(y, height, center.y)]
  return { x: left, y: top, width: across, height: down }
}

/** Where what lies in a part of the resting picture gets to: a fast camera and transitions smear it beyond where it is seen. */
export function reachOf(view: RecordingView, box: Rect): Rect {
  const { canvas, camera, cameraBlur: { velocity, zoomStrength, zoomCenter }, transition } = view
  const { x, y, width, height } = drawnOut(seenBy(camera, box), zoomCenter, zoomStrength)
  const [across, down] = [Math.abs(velocity.x) * FARTHEST_COPY, Math.abs(velocity.y) * FARTHEST_COPY]
  const smeared = { x: x - across, y: y - down, width: width + 2 * across, height: height + 2 * down }
  return drawnOut(seenBy(transitionCamera(view), smeared), { x: canvas.width / 2, y: canvas.height / 2 }, transition.zoomBlurStrength)
}

/** A part of the recording's picture, given by fractions of it. */
export function partOfRecording({ layout }: Pick<RecordingView, 'layout'>, part: Rect): Rect {
  const whole = wholePicture(layout)
  return { x: whole.x + part.x * whole.width, y: whole.y + part.y * whole.height, width: part.width * whole.width, height: part.height * whole.height }
}

/** The outline at which the recording ends on the canvas, with as much around it as its smears take. */
export function reachOfRecording(view: RecordingView): ConvexShape {
  const { layout: { outline: { radius, ...box }, isSquareAbove }, camera, transition } = view
  const reach: RoundedRect = { ...reachOf(view, box), radius: radius * camera.scale * transition.scale }
  if (!isSquareAbove) return roundedRectPoints(reach)
  // The upper corners of one that begins further up are cut off.
  const room = reach.radius
  return roundedRectPoints({ ...reach, y: reach.y - room, height: reach.height + room }).map(({ x, y }) => ({ x, y: Math.max(y, reach.y) }))
}
