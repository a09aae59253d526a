import { frozen } from './frozen'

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
