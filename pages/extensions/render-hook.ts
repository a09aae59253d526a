// How extensions see a frame that they draw into.

import type { Padding } from '../model/framing'

export type RenderHookPhase = 'post-video' | 'post-zoom' | 'post-cursor' | 'post-webcam' | 'post-annotations' | 'final'

/** The first three are drawn under the camera, the others over its picture. */
export const cameraHookPhases = ['post-video', 'post-zoom', 'post-cursor'] as const satisfies readonly RenderHookPhase[]
export const overlayHookPhases = ['post-webcam', 'post-annotations', 'final'] as const satisfies readonly RenderHookPhase[]

/** A place as fractions of the canvas. */
interface CanvasPoint {
  cx: number
  cy: number
}

/** One frame as renderers describe it. */
export interface RenderHookFrame {
  width: number
  height: number
  timeMs: number
  /** 0 in exports. */
  durationMs: number
  cursor: (CanvasPoint & { interactionType?: string }) | null
  smoothedCursor: (CanvasPoint & { trail: CanvasPoint[] }) | null
  /** Absent before there is a layout. */
  videoLayout?: {
    maskRect: { x: number; y: number; width: number; height: number }
    borderRadius: number
    padding: Padding | number
  }
  zoom: { scale: number; focusX: number; focusY: number; progress: number }
  shadow: { enabled: boolean; intensity: number }
  /** The camera: a move by x and y, then a scaling. */
  sceneTransform: { scale: number; x: number; y: number }
}

export interface PixelColor {
  r: number
  g: number
  b: number
  a: number
}

export interface DominantColor {
  r: number
  g: number
  b: number
  /** The share of the pixels. */
  frequency: number
}

export interface RenderHookContext extends RenderHookFrame {
  ctx: CanvasRenderingContext2D
  getPixelColor(x: number, y: number): PixelColor
  getAverageSceneColor(): PixelColor
  getEdgeAverageColor(band?: number): PixelColor
  getDominantColors(count?: number): DominantColor[]
}

export type RenderHook = (context: RenderHookContext) => void

export interface CursorEffectContext extends Partial<Pick<RenderHookFrame, 'zoom' | 'sceneTransform' | 'videoLayout'>>, CanvasPoint {
  timeMs: number
  interactionType: string
  width: number
  height: number
  ctx: CanvasRenderingContext2D
  /** Since the click. */
  elapsedMs: number
}

/** Answers true while it still has something to draw for the click. */
export type CursorEffect = (context: CursorEffectContext) => unknown
