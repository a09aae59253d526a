import { frozen } from './frozen'
import { booleanOr, clampOrDefault, clampRange, finiteOr, isFiniteNumber, isRecord, recordOrEmpty } from './values'

/** Space around the video in percent. While `linked`, every side equals `top`. */
export interface Padding {
  readonly top: number
  readonly bottom: number
  readonly left: number
  readonly right: number
  readonly linked: boolean
}

/** What a device frame covers around its screen, as fractions of the frame's picture. */
export interface FrameInsets {
  readonly top: number
  readonly right: number
  readonly bottom: number
  readonly left: number
}

/** The shown part of a picture, as fractions of it; never reaches outside. */
export interface CropRegion {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export const defaultPadding: Padding = frozen({ top: 20, bottom: 20, left: 20, right: 20, linked: true })
export const defaultCropRegion: CropRegion = frozen({ x: 0, y: 0, width: 1, height: 1 })

export const aspectRatioPresets = frozen(['native', '16:9', '9:16', '1:1', '4:3', '4:5', '16:10', '10:16'])

/** "native" follows the recording; any two positive whole numbers joined by a colon will do besides the presets. */
export type AspectRatio = 'native' | `${number}:${number}`

export const paddingRange = frozen({ min: 0, max: 100, step: 1 })

/** Earlier versions stored one number for all sides. */
export function normalizePadding(value: unknown): Padding {
  const side = (stored: unknown) => clampOrDefault(stored, paddingRange, defaultPadding.top)
  const stored = isRecord(value) ? value : isFiniteNumber(value) ? { top: value } : {}
  const top = side(stored.top)
  if (booleanOr(stored.linked, true)) return { top, bottom: top, left: top, right: top, linked: true }
  return { top, bottom: side(stored.bottom), left: side(stored.left), right: side(stored.right), linked: false }
}

export function normalizeCropRegion(value: unknown): CropRegion {
  const stored = recordOrEmpty(value)
  const x = clampRange(finiteOr(stored.x, 0), 0, 0.99)
  const y = clampRange(finiteOr(stored.y, 0), 0, 0.99)
  return {
    x,
    y,
    width: clampRange(finiteOr(stored.width, 1), 0.01, 1 - x),
    height: clampRange(finiteOr(stored.height, 1), 0.01, 1 - y),
  }
}

/** The recording alone, in its own shape: its background has been removed. */
export const isEdgeToEdge = ({ aspectRatio, padding }: { aspectRatio: AspectRatio; padding: Padding }) =>
  aspectRatio === 'native' && [padding.top, padding.bottom, padding.left, padding.right].every((side) => side === 0)

const isPreset = (text: unknown) => (aspectRatioPresets as readonly unknown[]).includes(text)

/** Beyond this a picture is a line that shows nothing. */
const mostExtremeRatio = 50

/** Width by height of a text of two whole numbers, or nothing where they make no shape. */
function quotientOf(text: string): number | undefined {
  const [, width, height] = /^(\d+):(\d+)$/.exec(text) ?? []
  const quotient = Number(width) / Number(height)
  return quotient >= 1 / mostExtremeRatio && quotient <= mostExtremeRatio ? quotient : undefined
}

const isCustomAspectRatio = (text: unknown): text is AspectRatio =>
  typeof text === 'string' && !isPreset(text) && quotientOf(text) !== undefined

export const normalizeAspectRatio = (value: unknown): AspectRatio =>
  isPreset(value) || isCustomAspectRatio(value) ? (value as AspectRatio) : '16:9'

const widescreen = 16 / 9

/** Width divided by height. */
export const aspectRatioToNumber = (value: string, nativeRatio = widescreen) =>
  value === 'native' ? (nativeRatio > 0 ? nativeRatio : widescreen) : (quotientOf(value) ?? widescreen)

export const aspectRatioLabel = (value: string) =>
  value === 'native' ? 'Native' : isCustomAspectRatio(value) ? `Custom ${value}` : value

/** For a style sheet's `aspect-ratio`. */
export const aspectRatioCssValue = (value: string, nativeRatio = widescreen) =>
  value === 'native' ? String(aspectRatioToNumber(value, nativeRatio)) : value.replace(':', '/')
