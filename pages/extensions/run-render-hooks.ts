import { extensionHost } from './extension-host'
import { pixelHelpers, type ReadPixels } from './pixel-colors'
import type { DrawingRegistrations } from './registrations'
import type { RenderHookFrame, RenderHookPhase } from './render-hook'

/** Gives the finished picture that extensions draw over, which is made only when one of them looks at it. */
export type PictureBeneath = () => CanvasImageSource

/** Lets the extensions draw that have registered for a phase. Without a picture beneath, they see only what they drew. */
export function runRenderHooks(
  phase: RenderHookPhase, context: CanvasRenderingContext2D, frame: RenderHookFrame, beneath?: PictureBeneath, extensions: DrawingRegistrations = extensionHost,
): void {
  if (!extensions.hasRenderHooks(phase)) return
  const scene = frame.videoLayout?.maskRect ?? { x: 0, y: 0, width: context.canvas.width, height: context.canvas.height }
  extensions.executeRenderHooks(phase, { ...frame, ctx: context, ...pixelHelpers(beneath ? readComposed(context, beneath) : readDrawn(context), scene) })
}

const readDrawn = (context: CanvasRenderingContext2D): ReadPixels => ({ x, y, width, height }) => context.getImageData(x, y, width, height)

const readComposed = ({ canvas }: CanvasRenderingContext2D, beneath: PictureBeneath): ReadPixels => ({ x, y, width, height }) => {
  const composed = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
  for (const picture of [beneath(), canvas]) composed.drawImage(picture, -x, -y)
  return composed.getImageData(0, 0, width, height)
}
