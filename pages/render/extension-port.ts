/*
 * Supplies the drawing calls through which extensions take part in a picture. The one shared
 * object behind the accessor does nothing in each of its four calls, so callers can run them at
 * any point of a frame without a null check.
 */
import type { RenderHookFrame, RenderHookPhase } from '../extensions/render-hook'

/** How what extensions have registered comes into a picture. */
export interface ExtensionDrawing {
  runRenderHooks(phase: RenderHookPhase, context: CanvasRenderingContext2D, frame: RenderHookFrame): void
  queueCursorEffectInteraction(timeMs: number, cx: number, cy: number, interactionType: string): void
  clearCursorEffects(): void
  runCursorEffects(
    context: CanvasRenderingContext2D,
    timeMs: number,
    width: number,
    height: number,
    frame: Pick<RenderHookFrame, 'zoom' | 'sceneTransform' | 'videoLayout'>,
  ): void
}

const ignore = () => {}

const drawing: ExtensionDrawing = {
  runRenderHooks: ignore,
  queueCursorEffectInteraction: ignore,
  clearCursorEffects: ignore,
  runCursorEffects: ignore,
}

export const extensionDrawing = (): ExtensionDrawing => drawing
