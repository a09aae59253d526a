import { frozen } from './frozen'
import type { SourceMs } from './time'
import { isNonBlankText, oneOfOrDefault, textOr } from './values'

export const cursorClickEffects = frozen(['none', 'spotlight', 'ripple', 'echo'])
export type CursorClickEffect = (typeof cursorClickEffects)[number]

const defaultCursorStyle = 'tahoe'
const defaultClickEffect: CursorClickEffect = 'none'
const defaultClickEffectColor = '#2563EB'
export const defaultClickEffectDurationMs = 600
export const defaultCursorSway = 0.4

export const cursorInteractions = frozen(['move', 'click', 'double-click', 'right-click', 'middle-click', 'mouseup'])
export type CursorInteraction = (typeof cursorInteractions)[number]

/** A button going down, whichever and however often. */
export const isClickInteraction = (interaction: CursorInteraction | undefined) =>
  interaction === 'click' || interaction === 'double-click' || interaction === 'right-click' || interaction === 'middle-click'

/** In the order of the atlas that exporters are handed. */
export const cursorShapes = frozen([
  'arrow', 'text', 'pointer', 'crosshair', 'open-hand', 'closed-hand', 'resize-ew', 'resize-ns', 'not-allowed',
])
export type CursorShape = (typeof cursorShapes)[number]

/** Where the cursor was at one moment of the recording, without pauses, as fractions of the captured screen or window. */
export interface CursorTelemetrySample {
  readonly timeMs: SourceMs
  readonly cx: number
  readonly cy: number
  readonly interactionType?: CursorInteraction
  readonly cursorType?: CursorShape
  /** Beside the captured window, at whose edge its place is held. */
  readonly isOutside?: boolean
}

/** "burst" is how earlier versions named "echo". */
export const normalizeClickEffect = (value: unknown, fallback: CursorClickEffect = defaultClickEffect): CursorClickEffect =>
  value === 'burst' ? 'echo' : oneOfOrDefault(value, cursorClickEffects, fallback)

/** "#" and six digits in upper case; a colour of three digits is spelt out. */
export function normalizeHexColor(value: unknown, fallback = defaultClickEffectColor): string {
  const [, digits] = /^#([0-9a-f]{3}|[0-9a-f]{6})$/i.exec(textOr(value, '').trim()) ?? []
  if (!digits) return fallback
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`.toUpperCase()
}

/** Extensions bring styles of their own, so any id will do. "mono" is how earlier versions named "tahoe-inverted". */
export const normalizeCursorStyle = (value: unknown) =>
  value === 'mono' ? 'tahoe-inverted' : isNonBlankText(value) ? value : defaultCursorStyle
