// What the editor tells extensions of its scene between frames.

import { sampleCursorAt, sampleIndexAt } from '../model/cursor-path'
import type { Padding } from '../model/framing'
import type { RenderHookFrame } from './render-hook'

export interface ExtensionVideoInfo {
  width: number
  height: number
  durationMs: number
  fps: number
}

export interface ExtensionVideoLayout {
  maskRect: { x: number; y: number; width: number; height: number }
  canvasWidth: number
  canvasHeight: number
  borderRadius: number
  padding: number | Pick<Padding, 'top' | 'right' | 'bottom' | 'left'>
}

export type ExtensionZoomState = RenderHookFrame['zoom']
export type ExtensionShadowConfig = RenderHookFrame['shadow']

/** The cursor as it is drawn, as fractions of the canvas. */
export type SmoothedCursorSnapshot = NonNullable<RenderHookFrame['smoothedCursor']> & { timeMs: number }

export interface ExtensionPlaybackState {
  currentTimeMs: number
  durationMs: number
  isPlaying: boolean
}

/** Where the cursor was, as fractions of what was recorded. */
export interface ExtensionCursorSample {
  timeMs: number
  cx: number
  cy: number
  interactionType?: string
}

export interface SceneForExtensions {
  videoInfo: ExtensionVideoInfo | null
  videoLayout: ExtensionVideoLayout | null
  zoom: ExtensionZoomState | null
  shadow: ExtensionShadowConfig
  /** In order of time. */
  cursorTelemetry: readonly ExtensionCursorSample[]
  smoothedCursor: SmoothedCursorSnapshot | null
  activeFrame: string | null
  playback: ExtensionPlaybackState | null
}

export const emptyScene = (): SceneForExtensions => ({
  videoInfo: null,
  videoLayout: null,
  zoom: null,
  shadow: { enabled: false, intensity: 0 },
  cursorTelemetry: [],
  smoothedCursor: null,
  activeFrame: null,
  playback: null,
})

/** The last sample before the time, with the cursor's place at that time. */
export function cursorAt(samples: readonly ExtensionCursorSample[], timeMs: number): ExtensionCursorSample | null {
  const place = sampleCursorAt(samples, timeMs)
  return place && { ...samples[Math.max(0, sampleIndexAt(samples, timeMs))]!, ...place, timeMs }
}
