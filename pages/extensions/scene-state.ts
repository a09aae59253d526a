// What the editor tells extensions of its scene between frames.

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

export interface SceneState {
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

export const emptyScene = (): SceneState => ({
  videoInfo: null,
  videoLayout: null,
  zoom: null,
  shadow: { enabled: false, intensity: 0 },
  cursorTelemetry: [],
  smoothedCursor: null,
  activeFrame: null,
  playback: null,
})

/** The cursor at a time, between two samples on the straight line that joins them. */
export function cursorAt(samples: readonly ExtensionCursorSample[], timeMs: number): ExtensionCursorSample | null {
  const first = samples[0]
  const last = samples.at(-1)
  if (!first || !last) return null
  if (timeMs <= first.timeMs) return { ...first, timeMs }
  if (timeMs >= last.timeMs) return { ...last, timeMs }
  let low = 0
  let high = samples.length - 1
  while (high - low > 1) {
    const middle = (low + high) >> 1
    if (samples[middle]!.timeMs <= timeMs) low = middle
    else high = middle
  }
  const before = samples[low]!
  const after = samples[high]!
  const share = (timeMs - before.timeMs) / (after.timeMs - before.timeMs || 1)
  const between = (from: number, to: number) => from + (to - from) * share
  return { ...before, timeMs, cx: between(before.cx, after.cx), cy: between(before.cy, after.cy) }
}
