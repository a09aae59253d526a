// What the prompt for a card's design shows: palettes to choose from, and whole answers for brands of different kinds.

import type { CardBackground, CardText, IntroOutroSide } from '../model/cards'
import type { CardAnimationPreset } from './card-animation'

/** What a chat assistant is asked for. */
export interface CardDesign extends Pick<IntroOutroSide, 'layout' | 'logoContainer' | 'logoPadding' | 'size' | 'position' | 'durationMs'> {
  /**
   * The examples fill in every field for a solid background too: "Salt & Season" is solid and
   * still has a color2 and an angle, so an answer modelled on them has the same shape for both
   * types.
   */
  background: CardBackground
  /**
   * The color is set here apart from the background, so whoever changes one has to look at the
   * contrast with the other.
   */
  text: CardText
  /**
   * A preset also needs an id, which has to be added before a design can serve as one. The rest
   * has the preset's form, with times as fractions of the card's length: at 3000 ms a key at 0.16
   * comes after about 480 ms.
   */
  animation: Omit<CardAnimationPreset, 'id'>
}

/**
 * Here `glow` is a color, while the `glow` of a design's background is a number such as 0.08; the
 * color belongs in the animation's glow, as Graphite's #9aa3b2 does in the film company's example.
 * The examples below repeat palette values as literals: Midnight's #0b1020, #1c2a4a and #f4f6fb
 * are those of the security product. A change to a palette they use has to be made there as well.
 */
export const designPalettes = [
  { name: 'Midnight', color1: '#0b1020', color2: '#1c2a4a', text: '#f4f6fb', glow: '#6f8cff', mood: 'calm, technical, trusted' },
  { name: 'Paper', color1: '#f6f3ec', color2: '#e9e2d3', text: '#1d1b18', glow: '#d8b98a', mood: 'editorial, human, quiet' },
  { name: 'Evergreen', color1: '#0c1f1a', color2: '#1d4a3c', text: '#eef7f1', glow: '#6fd3a4', mood: 'natural, steady, fresh' },
  { name: 'Ember', color1: '#1a0d0a', color2: '#5a1f12', text: '#fff3ea', glow: '#ff8a5c', mood: 'warm, bold, physical' },
  { name: 'Porcelain', color1: '#ffffff', color2: '#eaf0f7', text: '#14202e', glow: '#9cc3ef', mood: 'clinical, precise, light' },
  { name: 'Plum', color1: '#190f24', color2: '#43245c', text: '#f8f1ff', glow: '#c08bff', mood: 'artful, nightly, lush' },
  { name: 'Signal', color1: '#ffd60a', color2: '#ffb703', text: '#141414', glow: '#fff1a8', mood: 'loud, playful, fast' },
  { name: 'Graphite', color1: '#111214', color2: '#2a2c31', text: '#f2f2f0', glow: '#9aa3b2', mood: 'neutral, cinematic, adult' },
]

/**
 * Fades the whole card in until `inBy`, holds it and fades it out from `outFrom`. An easing
 * belongs to the key at which the value arrives, so the hold needs none. With fades(0.16, 0.86),
 * progress 0.08 is half of the way in and easeOut gives 1 - 0.5² = 0.75; progress 0.93 is half of
 * the way out and easeIn gives 1 - 0.5² = 0.75 again. `inBy` must not exceed `outFrom`, since
 * sampling expects the keys in order of time.
 */
const fades = (inBy: number, outFrom: number): CardAnimationPreset['tracks'][number] => ({
  property: 'opacity',
  keyframes: [{ t: 0, value: 0 }, { t: inBy, value: 1, easing: 'easeOut' }, { t: outFrom, value: 1 }, { t: 1, value: 0, easing: 'easeIn' }],
})

/**
 * Element tracks reach their rest values before the card fades out and hold them, because sampling
 * returns the last value after the last key; before the first key it returns the first, so the
 * name in "Pogo Club" has scale 0 until 0.24. Times are matched by hand: the letters of "Harbor"
 * begin between 0.12 and 0.12 + 0.22 = 0.34, just where its tagline starts to appear. Beside
 * `fades`, `tracks` may hold other properties but no second opacity track, which would replace the
 * fade.
 */
export const designExamples: { brand: string; design: CardDesign }[] = [
  {
    brand: 'a security product for companies (calm, exact)',
    design: {
      background: { type: 'gradient', color1: '#0b1020', color2: '#1c2a4a', angle: 120, glow: 0.08, vignette: 0.18 },
      text: { brandName: 'Harbor', tagline: 'Keys that stay yours', color: '#f4f6fb' },
      layout: 'logo-left', logoContainer: 'none', logoPadding: 0.1, size: 0.2, position: 'center', durationMs: 3000,
      animation: {
        label: 'Calm lock-in',
        tracks: [fades(0.16, 0.86)],
        elements: {
          logo: [{ property: 'x', keyframes: [{ t: 0, value: 0.04 }, { t: 0.3, value: 0, easing: 'easeOutCubic' }] }],
          tagline: [{ property: 'opacity', keyframes: [{ t: 0.34, value: 0 }, { t: 0.5, value: 1, easing: 'easeOut' }] }],
        },
        reveal: { target: 'name', mode: 'char', start: 0.12, durationFrac: 0.22 },
      },
    },
  },
  {
    brand: 'a magazine about food (warm, unhurried)',
    design: {
      background: { type: 'solid', color1: '#f6f3ec', color2: '#e9e2d3', angle: 90, glow: 0, vignette: 0.05 },
      text: { brandName: 'Salt & Season', tagline: '', color: '#1d1b18' },
      layout: 'text-only', logoContainer: 'none', logoPadding: 0.1, size: 0.25, position: 'left', durationMs: 3500,
      animation: {
        label: 'Slow page turn',
        tracks: [fades(0.2, 0.84), { property: 'y', keyframes: [{ t: 0, value: 0.03 }, { t: 0.45, value: 0, easing: 'easeOutCubic' }] }],
        reveal: { target: 'name', mode: 'word', start: 0.1, durationFrac: 0.3 },
      },
    },
  },
  {
    brand: 'a game studio (loud, elastic)',
    design: {
      background: { type: 'solid', color1: '#ffd60a', color2: '#ffb703', angle: 0, glow: 0, vignette: 0 },
      text: { brandName: 'Pogo Club', tagline: '', color: '#141414' },
      layout: 'logo-top', logoContainer: 'none', logoPadding: 0.1, size: 0.42, position: 'center', durationMs: 1800,
      animation: {
        label: 'Playful landing',
        tracks: [fades(0.06, 0.9)],
        elements: {
          logo: [
            { property: 'y', keyframes: [{ t: 0, value: -0.7 }, { t: 0.42, value: 0, easing: 'easeOutBounce' }] },
            { property: 'rotate', keyframes: [{ t: 0, value: -14 }, { t: 0.46, value: 0, easing: 'easeOutBack' }] },
          ],
          name: [{ property: 'scale', keyframes: [{ t: 0.24, value: 0 }, { t: 0.48, value: 1, easing: 'easeOutBack' }] }],
        },
      },
    },
  },
  {
    brand: 'a film production company (dark, cinematic)',
    design: {
      background: { type: 'gradient', color1: '#111214', color2: '#2a2c31', angle: 90, glow: 0.06, vignette: 0.4 },
      text: { brandName: 'Longshore Pictures', tagline: '', color: '#f2f2f0' },
      layout: 'logo-top', logoContainer: 'none', logoPadding: 0.1, size: 0.28, position: 'center', durationMs: 5000,
      animation: {
        label: 'Out of the dark',
        tracks: [fades(0.3, 0.78), { property: 'scale', keyframes: [{ t: 0, value: 0.95 }, { t: 1, value: 1.03, easing: 'linear' }] }],
        elements: { logo: [{ property: 'blur', keyframes: [{ t: 0, value: 14 }, { t: 0.32, value: 0, easing: 'easeOut' }] }] },
        shine: { target: 'name', start: 0.48, durationFrac: 0.24, intensity: 0.5 },
        glow: { color: '#9aa3b2', keyframes: [{ t: 0.2, value: 0 }, { t: 0.5, value: 0.5, easing: 'easeOut' }, { t: 0.9, value: 0 }] },
      },
    },
  },
  {
    brand: 'an open-source tool with a dark, detailed logo (friendly, clear)',
    design: {
      background: { type: 'gradient', color1: '#0c1f1a', color2: '#1d4a3c', angle: 45, glow: 0.12, vignette: 0.15 },
      text: { brandName: 'Fernlight', tagline: 'Notes that grow with you', color: '#eef7f1' },
      layout: 'logo-top', logoContainer: 'panel', logoPadding: 0.16, size: 0.24, position: 'center', durationMs: 2600,
      animation: {
        label: 'Fresh unfolding',
        tracks: [fades(0.14, 0.85)],
        elements: {
          logo: [{ property: 'scale', keyframes: [{ t: 0, value: 0.7 }, { t: 0.32, value: 1, easing: 'easeOutBack' }] }],
          name: [{ property: 'y', keyframes: [{ t: 0.12, value: 0.04 }, { t: 0.4, value: 0, easing: 'easeOutCubic' }] }],
        },
        reveal: { target: 'both', mode: 'word', start: 0.16, durationFrac: 0.24 },
      },
    },
  },
]
