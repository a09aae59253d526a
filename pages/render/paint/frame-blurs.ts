import type { CameraBlur } from '../scene/camera-blur'
import type { PlacedPicture, VideoLayer } from '../scene/layers'
import { lengthFactor, type Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'

/** One blur as a painter applies it to a whole canvas; lengths are canvas pixels. */
export type Blur =
  | { kind: 'soft'; strength: number }
  | ({ kind: 'move' } & Pick<CameraBlur, 'velocity' | 'kernelSize' | 'offset'>)
  | { kind: 'zoom'; strength: number; center: { x: number; y: number } }

/** How far outside the canvas blurred pictures are painted: as far as the strongest blur reaches. */
export const roomForBlurs = (canvas: Size): number => Math.ceil(96 * lengthFactor(canvas))

/** Leaves out what no eye would miss. */
const worthPainting = (blur: Blur) =>
  blur.kind === 'soft' ? blur.strength > 0.05 : blur.kind === 'move' ? Math.hypot(blur.velocity.x, blur.velocity.y) > 0.5 : blur.strength > 0.001

/** What blurs the video alone: its clip's look and the moving camera. */
export const videoBlurs = ({ cameraBlur: { zoomStrength, zoomCenter, ...move } }: SceneFrame, { blurPx }: VideoLayer): Blur[] =>
  ([{ kind: 'soft', strength: blurPx }, { kind: 'move', ...move }, { kind: 'zoom', strength: zoomStrength, center: zoomCenter }] as Blur[]).filter(worthPainting)

/** What a transition does to everything that the camera shows. */
export const transitionBlurs = ({ transition, canvas }: SceneFrame): Blur[] =>
  ([
    { kind: 'soft', strength: transition.blurPx },
    { kind: 'zoom', strength: transition.zoomBlurStrength, center: { x: canvas.width / 2, y: canvas.height / 2 } },
  ] as Blur[]).filter(worthPainting)

/**
 * A blur mixes in what lies beyond the canvas. Where the video covers it whole, that is its own rim, which the picture
 * repeats outside its bounds; nothing there would let the background in at the borders.
 */
export function overBorders(video: VideoLayer, { canvas, transition }: SceneFrame): PlacedPicture {
  const { x, y, width, height, radius } = video.outline
  const covers = x < 0.5 && y < 0.5 && x + width > canvas.width - 0.5 && y + height > canvas.height - 0.5
  if (!covers || radius > 0.5 || transition.scale < 1 || transition.offsetX !== 0) return video
  const room = canvas.height / 4
  return { ...video, outline: { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room, radius: 0 } }
}
