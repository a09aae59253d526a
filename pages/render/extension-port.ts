import type { CursorTelemetrySample } from '../model/cursor'
import type { Padding } from '../model/framing'
import type { CameraTransform } from './scene/camera-transform'
import type { CursorPoint, CursorSnapshot } from './scene/cursor-point'
import type { FrameInsets, Rect } from './scene/layout'

/** One frame as extensions see it: positions as fractions of the canvas. */
export interface RenderHookFrame {
  width: number
  height: number
  timeMs: number
  /** 0 in exports. */
  durationMs: number
  cursor: (CursorPoint & { interactionType?: string }) | null
  smoothedCursor: CursorSnapshot | null
  /** Absent before there is a layout. */
  videoLayout?: { maskRect: Rect; borderRadius: number; padding: Padding | number }
  zoom: { scale: number; focusX: number; focusY: number; progress: number }
  shadow: { enabled: boolean; intensity: number }
  sceneTransform: CameraTransform
}

export type RenderHookPhase = 'post-video' | 'post-zoom' | 'post-cursor' | 'post-webcam' | 'post-annotations' | 'final'

/** The first three are drawn under the camera, the others over its picture. */
export const cameraHookPhases = ['post-video', 'post-zoom', 'post-cursor'] as const satisfies readonly RenderHookPhase[]
export const overlayHookPhases = ['post-webcam', 'post-annotations', 'final'] as const satisfies readonly RenderHookPhase[]

export interface ContributedFrame {
  id: string
  filePath: string
  thumbnailPath: string
  appearance?: string
  screenInsets?: FrameInsets
  draw?(context: CanvasRenderingContext2D, width: number, height: number): void
}

export interface ContributedCursorStyle {
  id: string
  extensionId: string
  cursorStyle: { id: string; defaultImage: string; clickImage?: string; hotspot?: { x: number; y: number } }
  resolvedDefaultUrl: string
  resolvedClickUrl?: string
}

export interface SceneEvent {
  type: string
  timeMs?: number
  data?: unknown
}

/**
 * What rendering asks of the page's extension host and tells it. The host lies above rendering, so it registers itself
 * here with `setRenderExtensions`.
 */
export interface RenderExtensions {
  getFrames(): ContributedFrame[]
  getContributedCursorStyles(): ContributedCursorStyle[]
  onChange(listener: () => void): () => void
  emitEvent(event: SceneEvent): void

  hasRenderHooks(phase: RenderHookPhase): boolean
  runRenderHooks(phase: RenderHookPhase, context: CanvasRenderingContext2D, frame: RenderHookFrame): void
  hasCursorEffects(): boolean
  queueCursorEffectInteraction(timeMs: number, cx: number, cy: number, interactionType: string): void
  clearCursorEffects(): void
  runCursorEffects(
    context: CanvasRenderingContext2D,
    timeMs: number,
    width: number,
    height: number,
    frame: Pick<RenderHookFrame, 'zoom' | 'sceneTransform' | 'videoLayout'>,
  ): void

  setVideoInfo(info: { width: number; height: number; durationMs: number; fps: number }): void
  setVideoLayout(
    layout: { maskRect: Rect; canvasWidth: number; canvasHeight: number; borderRadius: number; padding: Padding | number } | null,
  ): void
  setShadowConfig(shadow: RenderHookFrame['shadow']): void
  setZoomState(zoom: RenderHookFrame['zoom']): void
  setSmoothedCursor(cursor: (CursorSnapshot & { timeMs: number }) | null): void
  setCursorTelemetry(samples: readonly CursorTelemetrySample[]): void
  setActiveFrame(id: string | null): void
  setPlaybackState(state: { currentTimeMs: number; durationMs: number; isPlaying: boolean }): void
}

const ignore = () => {}

const withoutExtensions: RenderExtensions = {
  getFrames: () => [],
  getContributedCursorStyles: () => [],
  onChange: () => ignore,
  emitEvent: ignore,
  hasRenderHooks: () => false,
  runRenderHooks: ignore,
  hasCursorEffects: () => false,
  queueCursorEffectInteraction: ignore,
  clearCursorEffects: ignore,
  runCursorEffects: ignore,
  setVideoInfo: ignore,
  setVideoLayout: ignore,
  setShadowConfig: ignore,
  setZoomState: ignore,
  setSmoothedCursor: ignore,
  setCursorTelemetry: ignore,
  setActiveFrame: ignore,
  setPlaybackState: ignore,
}

let host = withoutExtensions

export const renderExtensions = (): RenderExtensions => host

export function setRenderExtensions(extensions: RenderExtensions | null): void {
  host = extensions ?? withoutExtensions
}
