import { frozen } from './frozen'
import { clampFinite, isRecord, oneOfOrDefault, toNumber } from './values'

export const clipEffectPresets = frozen(['none', 'bw', 'sepia', 'vivid', 'warm', 'cool', 'faded', 'dramatic', 'vintage'])
export type ClipEffectPreset = (typeof clipEffectPresets)[number]

export const clipEffectPresetLabels: Readonly<Record<ClipEffectPreset, string>> = frozen({
  none: 'Original',
  bw: 'B&W',
  sepia: 'Sepia',
  vivid: 'Vivid',
  warm: 'Warm',
  cool: 'Cool',
  faded: 'Faded',
  dramatic: 'Drama',
  vintage: 'Vintage',
})

/** The look of one clip. Brightness, contrast and saturation run from -1 to 1 about a neutral 0, blur from 0 to 1. */
export interface ClipEffect {
  readonly preset: ClipEffectPreset
  readonly brightness: number
  readonly contrast: number
  readonly saturation: number
  readonly blur: number
}

export const neutralClipEffect: ClipEffect = frozen({ preset: 'none', brightness: 0, contrast: 0, saturation: 0, blur: 0 })

export const clipEffectRanges = frozen({
  brightness: { min: -1, max: 1, step: 0.05 },
  contrast: { min: -1, max: 1, step: 0.05 },
  saturation: { min: -1, max: 1, step: 0.05 },
  blur: { min: 0, max: 1, step: 0.05 },
})

const visibleAdjustment = 0.001

/** Whether the effect changes anything that can be seen. */
export const isClipEffectActive = (effect: ClipEffect | null | undefined): effect is ClipEffect =>
  !!effect &&
  (effect.preset !== 'none' ||
    [effect.brightness, effect.contrast, effect.saturation].some((value) => Math.abs(value) > visibleAdjustment) ||
    effect.blur > visibleAdjustment)

/** The stored look of a clip, or nothing where it is neutral. */
export function normalizeClipEffect(value: unknown): ClipEffect | undefined {
  if (!isRecord(value)) return undefined
  const adjustment = (key: keyof typeof clipEffectRanges) => {
    const { min, max } = clipEffectRanges[key]
    return clampFinite(toNumber(value[key] ?? 0), min, max) + 0
  }
  const effect: ClipEffect = {
    preset: oneOfOrDefault(value.preset, clipEffectPresets, 'none'),
    brightness: adjustment('brightness'),
    contrast: adjustment('contrast'),
    saturation: adjustment('saturation'),
    blur: adjustment('blur'),
  }
  return isClipEffectActive(effect) ? effect : undefined
}

/** Equal for looks that cannot be told apart. */
export const clipEffectFingerprint = (effect: ClipEffect | null | undefined) =>
  isClipEffectActive(effect)
    ? [effect.preset, ...[effect.brightness, effect.contrast, effect.saturation, effect.blur].map((value) => value.toFixed(3))].join('|')
    : 'none'
