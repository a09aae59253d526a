/*
 * Builds the sliders for numeric settings out of two tables, one with ranges and one with
 * wordings. `slidersOf` joins them into a component that looks up its setting by name, reads the
 * value from `of` and reports a change as an object with that one key. The four exports differ
 * just in their tables, so a new slider usually needs an entry there and no new component.
 */
import { useCallback } from 'react'
import { webcamSettingRanges } from '../model/bubble'
import { captionSettingRanges } from '../model/captions'
import { clipEffectRanges } from '../model/clip-look'
import { numberSettings } from '../model/editor-state'
import type { SteppedRange } from '../model/values'
import type { TextKeyOf } from '../../locales/keys'
import { useScopedTranslator, type Translator } from '../shell/i18n'
import { swaySliderValue } from '../render/scene/cursor-motion'
import { ValueSlider } from './value-slider'
import { milliseconds, percent, pixels, signedPercent, times, wholePercent, wholePixels } from './value-texts'

/**
 * Limited to the `settings` texts, so labels leave out that prefix and a misspelt key does not
 * compile.
 */
type Translate = Translator<TextKeyOf<'settings'>>

/** What a setting is called, and how its value is written. */
interface Wording {
  label: TextKeyOf<'settings'>
  /**
   * Gets the translator because a value can be written as a word: a `cursorSway` of 0 reads as the
   * text for off, while other values are converted by `swaySliderValue` before they are written.
   */
  text: (value: number, t: Translate) => string
}

export interface SettingSliderProps<Name extends string> {
  /** Brings the label, the range and the step. */
  name: Name
  /** What holds the setting. */
  of: Readonly<Record<Name, number>>
  /**
   * Called with the changed setting alone, such as `{ borderRadius: 12 }`; the owner merges it.
   */
  onChange: (settings: Partial<Record<Name, number>>) => void
}

/**
 * `NoInfer` lets the wordings alone decide which names exist. The ranges must cover all of these
 * but may hold more. Call it at module level: a call during rendering would make a new component
 * type each time, and React would remount the slider, even in the middle of a drag.
 */
function slidersOf<Name extends string>(ranges: Readonly<Record<NoInfer<Name>, SteppedRange>>, wordings: Readonly<Record<Name, Wording>>) {
  return function SettingSlider({ name, of, onChange }: SettingSliderProps<Name>) {
    const t = useScopedTranslator('settings')
    const { label, text } = wordings[name]
    const { min, max, step } = ranges[name]
    // A computed key widens to `string` in the type, hence the cast. Both callbacks stay the same
    // between renders as long as what they depend on does, so `onChange` should be stable too.
    const change = useCallback((value: number) => onChange({ [name]: value } as Partial<Record<Name, number>>), [name, onChange])
    const formatValue = useCallback((value: number) => text(value, t), [text, t])
    return <ValueSlider label={t(label)} value={of[name]} min={min} max={max} step={step} formatValue={formatValue} onChange={change} />
  }
}

/** The sliders of the project's plain numbers. */
export const SettingSlider = slidersOf(numberSettings, {
  backgroundBlur: { label: 'effects.backgroundBlur', text: (value) => `${value.toFixed(1)}px` },
  shadowIntensity: { label: 'effects.shadow', text: percent },
  borderRadius: { label: 'effects.radius', text: pixels },
  cursorSize: { label: 'effects.cursorSize', text: times },
  cursorMotionBlur: { label: 'effects.cursorMotionBlur', text: times },
  cursorSway: { label: 'effects.cursorSway', text: (value, t) => (value === 0 ? t('effects.off') : times(swaySliderValue(value))) },
  cursorClickEffectScale: { label: 'effects.cursorClickEffects.size', text: times },
  cursorClickEffectOpacity: { label: 'effects.cursorClickEffects.opacity', text: percent },
  cursorClickEffectDurationMs: { label: 'effects.cursorClickEffects.duration', text: milliseconds },
  cursorClickBounce: { label: 'effects.cursorClickBounce', text: times },
  cursorClickBounceDuration: { label: 'effects.cursorClickBounceDuration', text: milliseconds },
})

/**
 * The text functions must fit the scale of the range: `size` is written with `wholePercent`, the
 * positions with `percent`.
 */
export const WebcamSlider = slidersOf(webcamSettingRanges, {
  size: { label: 'effects.webcamSize', text: wholePercent },
  cornerRadius: { label: 'effects.webcamRoundness', text: wholePixels },
  shadow: { label: 'effects.webcamShadow', text: percent },
  positionX: { label: 'effects.webcamHorizontal', text: percent },
  positionY: { label: 'effects.webcamVertical', text: percent },
  margin: { label: 'effects.webcamMargin', text: wholePixels },
})

/**
 * Rounding `maxRows` affects the text alone; the value passed on stays as the slider gave it.
 */
export const CaptionSlider = slidersOf(captionSettingRanges, {
  fontSize: { label: 'captions.fontSize', text: wholePixels },
  maxRows: { label: 'captions.rowCount', text: (value) => String(Math.round(value)) },
  bottomOffset: { label: 'captions.bottomOffset', text: wholePercent },
  maxWidth: { label: 'captions.maxWidth', text: wholePercent },
  boxRadius: { label: 'captions.boxRadius', text: pixels },
  backgroundOpacity: { label: 'captions.backgroundOpacity', text: percent },
})

/**
 * A name without an entry here is refused by the compiler, even if `clipEffectRanges` has a range
 * for it.
 */
export const ClipLookSlider = slidersOf(clipEffectRanges, {
  brightness: { label: 'clipLook.brightness', text: signedPercent },
  contrast: { label: 'clipLook.contrast', text: signedPercent },
  saturation: { label: 'clipLook.saturation', text: signedPercent },
  blur: { label: 'clipLook.blur', text: percent },
})
