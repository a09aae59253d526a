import { frozen } from './frozen'
import type { SourceMs } from './time'

export const cursorClickEffects = frozen(['none', 'spotlight', 'ripple', 'echo'])
export type CursorClickEffect = (typeof cursorClickEffects)[number]

export const defaultCursorStyle = 'tahoe'
export const defaultClickEffect: CursorClickEffect = 'none'
export const defaultClickEffectColor = '#2563EB'
export const defaultClickEffectDurationMs = 600
export const defaultCursorSway = 0.4

export type CursorInteraction = 'move' | 'click' | 'double-click' | 'right-click' | 'middle-click' | 'mouseup'

export type CursorShape =
  | 'arrow' | 'text' | 'pointer' | 'crosshair' | 'open-hand' | 'closed-hand' | 'resize-ew' | 'resize-ns' | 'not-allowed'

/** Where the cursor was at one moment of the recording, as fractions of the captured screen or window. */
export interface CursorTelemetrySample {
  readonly timeMs: SourceMs
  readonly cx: number
  readonly cy: number
  readonly interactionType?: CursorInteraction
  readonly cursorType?: CursorShape
}
