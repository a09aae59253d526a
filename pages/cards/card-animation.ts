// How a card moves: tracks of keyframes over its length, from 0 (its first frame) to 1 (its last).

import { frozen } from '../model/frozen'
import { clampRange, clampUnit, type Range } from '../model/values'
import { easeInOutQuad } from '../render/scene/easing'

export const cardAnimatableProperties = frozen(['opacity', 'scale', 'x', 'y', 'rotate', 'blur'])
export type CardAnimatableProperty = (typeof cardAnimatableProperties)[number]

/** `x` and `y` are fractions of the frame's width and height, `rotate` degrees, `blur` pixels. */
export type CardPropertyValues = Record<CardAnimatableProperty, number>

const cardRestValues: Readonly<CardPropertyValues> = frozen({ opacity: 1, scale: 1, x: 0, y: 0, rotate: 0, blur: 0 })

const propertyRanges: Readonly<Record<CardAnimatableProperty, Range>> = frozen({
  opacity: { min: 0, max: 1 },
  scale: { min: 0, max: 4 },
  x: { min: -2, max: 2 },
  y: { min: -2, max: 2 },
  rotate: { min: -720, max: 720 },
  blur: { min: 0, max: 40 },
})

export function clampCardPropertyValue(property: CardAnimatableProperty, value: number): number {
  const { min, max } = propertyRanges[property]
  return clampRange(value, min, max) + 0
}

export const cardEasingNames = frozen([
  'linear', 'easeIn', 'easeOut', 'easeInOut', 'easeOutCubic', 'easeOutBack', 'easeOutExpo', 'easeOutBounce',
])
export type CardEasingName = (typeof cardEasingNames)[number]

export interface CardKeyframe {
  readonly t: number
  readonly value: number
  /** The curve along which the value arrives here from the key before. */
  readonly easing?: CardEasingName
}

export interface CardPropertyTrack {
  readonly property: CardAnimatableProperty
  /** In order of their times. */
  readonly keyframes: readonly CardKeyframe[]
}

export const cardElements = frozen(['logo', 'name', 'tagline'])
export type CardElement = (typeof cardElements)[number]
export type CardTextTarget = 'name' | 'tagline' | 'both'

/** A text comes in unit by unit. */
export interface CardRevealSpec {
  readonly target: CardTextTarget
  readonly mode: 'word' | 'char'
  readonly start: number
  /** The span over which the units begin. */
  readonly durationFrac: number
}

/** A band of light runs over a text once. */
export interface CardShineSpec {
  readonly target: CardTextTarget
  readonly start: number
  readonly durationFrac: number
  readonly intensity: number
}

/** A halo behind the logo; the keys give its strength. */
export interface CardGlowSpec {
  readonly color: string
  readonly keyframes: readonly CardKeyframe[]
}

/** A type, so that a project takes it as it stands. */
export type CardAnimationPreset = {
  readonly id: string
  readonly label: string
  /** They move the card's content as a whole. */
  readonly tracks: readonly CardPropertyTrack[]
  /** They move one element within it. */
  readonly elements?: { readonly [Element in CardElement]?: readonly CardPropertyTrack[] }
  readonly reveal?: CardRevealSpec
  readonly shine?: CardShineSpec
  readonly glow?: CardGlowSpec
}

const bounce = (p: number) => {
  const steepness = 7.5625
  const width = 2.75
  if (p < 1 / width) return steepness * p * p
  if (p < 2 / width) return steepness * (p - 1.5 / width) ** 2 + 0.75
  if (p < 2.5 / width) return steepness * (p - 2.25 / width) ** 2 + 0.9375
  return steepness * (p - 2.625 / width) ** 2 + 0.984375
}

const easings: Readonly<Record<CardEasingName, (p: number) => number>> = {
  linear: (p) => p,
  easeIn: (p) => p * p,
  easeOut: (p) => 1 - (1 - p) ** 2,
  easeInOut: easeInOutQuad,
  easeOutCubic: (p) => 1 - (1 - p) ** 3,
  easeOutBack: (p) => 1 + 2.70158 * (p - 1) ** 3 + 1.70158 * (p - 1) ** 2,
  easeOutExpo: (p) => (p >= 1 ? 1 : 1 - 2 ** (-10 * p)),
  easeOutBounce: bounce,
}

const applyCardEasing = (easing: CardEasingName | undefined, t: number) => easings[easing ?? 'linear'](clampUnit(t))

export function sampleKeyframeTrack({ property, keyframes }: CardPropertyTrack, progress: number): number {
  const first = keyframes[0]
  const last = keyframes.at(-1)
  if (!first || !last) return cardRestValues[property]
  if (progress <= first.t) return first.value
  if (progress >= last.t) return last.value
  const index = keyframes.findIndex(({ t }, at) => at > 0 && t >= progress)
  const from = keyframes[index - 1]!
  const to = keyframes[index]!
  const span = to.t - from.t
  return from.value + (to.value - from.value) * applyCardEasing(to.easing, span > 0 ? (progress - from.t) / span : 1)
}

/** A later track of the same property replaces an earlier one. */
export function evaluateCardTracks(tracks: readonly CardPropertyTrack[] | undefined, progress: number): CardPropertyValues {
  const values = { ...cardRestValues }
  for (const track of tracks ?? []) values[track.property] = sampleKeyframeTrack(track, progress)
  return values
}
