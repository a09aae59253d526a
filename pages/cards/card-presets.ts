/*
 * Holds the ready-made card movements and the choices offered for a card, built once on loading
 * and frozen. Two small builders turn numbers into keyframes and tracks, and a table gives each
 * preset id its label and movement. The id list from the model completes the entries and sets
 * their order. Looking up a preset falls back to `fade`, so callers that find no usable animation
 * still get something to play.
 */
import { cardAnimationPresetIds, type CardAnimationPresetId, type CardLayout, type CardLogoContainer, type CardPosition } from '../model/cards'
import { frozen } from '../model/frozen'
import type { CardAnimatableProperty, CardAnimationPreset, CardEasingName, CardKeyframe, CardPropertyTrack } from './card-animation'

/**
 * The easing shapes the way that arrives at this key, not the one that leaves it. Without one the
 * field is absent rather than undefined.
 */
const key = (t: number, value: number, easing?: CardEasingName): CardKeyframe => (easing ? { t, value, easing } : { t, value })
/**
 * The keys have to be given in order of time: unlike those of a pasted design, they are neither
 * sorted nor clamped here.
 */
const track = (property: CardAnimatableProperty, ...keyframes: CardKeyframe[]): CardPropertyTrack => ({ property, keyframes })

/** In by the given time, fully there until 0.82, out by the end. */
const standardOpacityTrack = (fadeInT: number): CardPropertyTrack =>
  track('opacity', key(0, 0), key(fadeInT, 1, 'easeOut'), key(0.82, 1), key(1, 0, 'easeIn'))

/**
 * Times are shares of the card's length. `scale-pop`, for example, grows from 0 to 1.12 at 0.45
 * and settles at 1 by 0.6, well before the fade-out from 0.82. The type demands an entry for each
 * preset id.
 */
const presets: Readonly<Record<CardAnimationPresetId, Omit<CardAnimationPreset, 'id'>>> = {
  fade: { label: 'Fade', tracks: [standardOpacityTrack(0.25)] },
  'zoom-in': {
    label: 'Zoom in',
    tracks: [standardOpacityTrack(0.2), track('scale', key(0, 0.55), key(0.5, 1, 'easeOutBack'))],
    glow: { color: '#7c83ff', keyframes: [key(0.05, 0), key(0.45, 0.85, 'easeOut'), key(0.75, 0.3), key(1, 0)] },
    reveal: { target: 'name', mode: 'word', start: 0.22, durationFrac: 0.4 },
    shine: { target: 'name', start: 0.72, durationFrac: 0.34, intensity: 0.55 },
  },
  'scale-pop': {
    label: 'Pop',
    tracks: [standardOpacityTrack(0.15), track('scale', key(0, 0), key(0.45, 1.12, 'easeOutBack'), key(0.6, 1, 'easeOut'))],
  },
  slide: { label: 'Slide in', tracks: [standardOpacityTrack(0.2), track('x', key(0, -0.7), key(0.5, 0, 'easeOutCubic'))] },
  'slide-up': { label: 'Slide up', tracks: [standardOpacityTrack(0.2), track('y', key(0, 0.5), key(0.5, 0, 'easeOutCubic'))] },
  rise: { label: 'Rise', tracks: [standardOpacityTrack(0.35), track('y', key(0, 0.18), key(0.6, 0, 'easeOut'))] },
  bounce: { label: 'Bounce', tracks: [standardOpacityTrack(0.15), track('y', key(0, -0.6), key(0.6, 0, 'easeOutBounce'))] },
  'zoom-out': { label: 'Zoom out', tracks: [standardOpacityTrack(0.2), track('scale', key(0, 1.6), key(0.5, 1, 'easeOutExpo'))] },
  'spin-in': {
    label: 'Spin in',
    tracks: [
      standardOpacityTrack(0.2),
      track('rotate', key(0, -160), key(0.55, 0, 'easeOutBack')),
      track('scale', key(0, 0.4), key(0.55, 1, 'easeOut')),
    ],
  },
  reveal: {
    label: 'Reveal',
    tracks: [
      standardOpacityTrack(0.3),
      track('scale', key(0, 0.92), key(0.6, 1, 'easeOut')),
      track('blur', key(0, 12), key(0.5, 0, 'easeOut')),
    ],
  },
  glitch: {
    label: 'Glitch',
    tracks: [
      track('opacity', key(0, 0), key(0.05, 1), key(0.1, 0.3), key(0.15, 1), key(0.82, 1), key(1, 0, 'easeIn')),
      track('x', key(0, 0.04), key(0.06, -0.03), key(0.12, 0.02), key(0.2, 0, 'easeOut')),
    ],
  },
  drop: {
    label: 'Drop',
    tracks: [
      standardOpacityTrack(0.12),
      track('y', key(0, -0.5), key(0.5, 0, 'easeOutBounce')),
      track('scale', key(0, 1.1), key(0.55, 1, 'easeOut')),
    ],
  },
}

/**
 * Frozen because callers share these objects; a change by one would show on other cards with the
 * same preset.
 */
const cardAnimationPresets = frozen(
  Object.fromEntries(cardAnimationPresetIds.map((id) => [id, { id, ...presets[id] }])) as Record<CardAnimationPresetId, CardAnimationPreset>,
)

/**
 * The own-property check keeps inherited names such as `toString` from passing as presets. The id
 * may be any text, also one from an old or foreign project.
 */
export const cardPresetById = (id: string): CardAnimationPreset =>
  Object.hasOwn(cardAnimationPresets, id) ? cardAnimationPresets[id as CardAnimationPresetId] : cardAnimationPresets.fade

/** What the studio offers, in its order. */
export interface CardOption<Value extends string> {
  /**
   * What the card stores and the design reader compares with; rewording a label leaves it alone.
   */
  readonly value: Value
  readonly label: string
}

/**
 * Labels come from the table above, so a new preset id shows up here without a second entry.
 */
export const cardAnimationOptions: readonly CardOption<CardAnimationPresetId>[] = frozen(
  cardAnimationPresetIds.map((value) => ({ value, label: presets[value].label })),
)

/**
 * The type rejects a value that is no layout, but does not notice a layout that is missing from
 * the list.
 */
export const cardLayoutOptions: readonly CardOption<CardLayout>[] = frozen([
  { value: 'logo-top', label: 'Logo + text' },
  { value: 'logo-left', label: 'Side by side' },
  { value: 'logo-only', label: 'Logo only' },
  { value: 'text-only', label: 'Text only' },
])

/**
 * Kept by hand as well: a position added to the model needs its line here to be offered.
 */
export const cardPositionOptions: readonly CardOption<CardPosition>[] = frozen([
  { value: 'center', label: 'Center' },
  { value: 'top', label: 'Top' },
  { value: 'bottom', label: 'Bottom' },
  { value: 'left', label: 'Left' },
  { value: 'right', label: 'Right' },
])

/**
 * Labels may differ from values: `panel` is shown as "Card".
 */
export const cardContainerOptions: readonly CardOption<CardLogoContainer>[] = frozen([
  { value: 'panel', label: 'Card' },
  { value: 'rounded', label: 'Rounded' },
  { value: 'none', label: 'None' },
])
