/*
 * Brings stored captions and their settings of unknown shape into typed, complete values. A cue
 * list goes through `normalizeRegions`, which hands each cue and its span to a callback here; the
 * callback trims the text and passes the timed words on, to be fitted into that same span.
 * Settings take a separate path: each field is read from the stored record and replaced by its
 * default where it is unusable. The ranges and the list of animation styles are exported, so that
 * the limits applied here can be read elsewhere too.
 */
import { frozen } from './frozen'
import type { Region, Span } from './region'
import { normalizeRegions } from './region'
import type { SourceMs } from './time'
import type { UnknownRecord } from './values'
import { booleanOr, clampOrDefault, clampRange, isNonBlankText, isRecord, oneOfOrDefault, present, recordOrEmpty, roundedOr, textOr } from './values'

export interface CaptionWord {
  readonly text: string
  readonly startMs: SourceMs
  readonly endMs: SourceMs
  /** A blank goes before the word. */
  readonly leadingSpace?: true
}

/** A caption in the recording's time, so that it stays with the speech whatever the clips do. */
export interface CaptionCue extends Region<SourceMs> {
  readonly text: string
  /** Timed words, never an empty list. */
  readonly words?: readonly CaptionWord[]
}

/**
 * Both the type below and the check on a stored style come from this list, so a style added here
 * is accepted at once.
 */
export const captionAnimationStyles = frozen(['none', 'fade', 'rise', 'pop'])
export type CaptionAnimationStyle = (typeof captionAnimationStyles)[number]

export interface AutoCaptionSettings {
  readonly enabled: boolean
  /** "auto" lets the recogniser decide. */
  readonly language: string
  readonly fontFamily: string
  readonly fontSize: number
  /** Percent of the frame's height. */
  readonly bottomOffset: number
  /** Percent of the frame's width. */
  readonly maxWidth: number
  readonly maxRows: number
  readonly animationStyle: CaptionAnimationStyle
  readonly boxRadius: number
  readonly textColor: string
  readonly inactiveTextColor: string
  readonly backgroundOpacity: number
}

export const defaultAutoCaptionSettings: AutoCaptionSettings = frozen({
  enabled: false,
  language: 'auto',
  fontFamily: '"SF Pro Text", "SF Pro Display", Helvetica, sans-serif',
  fontSize: 30,
  bottomOffset: 3,
  maxWidth: 62,
  maxRows: 1,
  animationStyle: 'fade',
  boxRadius: 17.5,
  textColor: '#FFFFFF',
  inactiveTextColor: '#A3A3A3',
  backgroundOpacity: 0.9,
})

/**
 * Each key here must also be a numeric field of the defaults, because one key reads the stored
 * value, the range and the fallback.
 */
export const captionSettingRanges = frozen({
  fontSize: { min: 16, max: 72, step: 1 },
  bottomOffset: { min: 0, max: 30, step: 1 },
  maxWidth: { min: 40, max: 95, step: 1 },
  maxRows: { min: 1, max: 4, step: 1 },
  boxRadius: { min: 0, max: 40, step: 0.5 },
  backgroundOpacity: { min: 0, max: 1, step: 0.01 },
})

/** The cue's timed words, each held inside the cue. */
function normalizeCaptionWords(stored: unknown, cue: Span<number>): CaptionWord[] | undefined {
  if (!Array.isArray(stored)) return undefined
  const words = stored
    .filter((word): word is UnknownRecord & { text: string } => isRecord(word) && isNonBlankText(word.text))
    .map((word) => {
      // A word without a usable start begins with its cue, and one without a usable end lasts a
      // millisecond.
      const start = roundedOr(word.startMs, cue.startMs)
      const end = roundedOr(word.endMs, start + 1)
      // The last millisecond of the cue is kept free for the end. In a cue from 1000 to 2000, a
      // word stored as 2500 to 2600 becomes 1999 to 2000.
      const startMs = clampRange(start, cue.startMs, cue.endMs - 1) as SourceMs
      // Must come after the start is clamped: the lower bound is built on it, so an end stored
      // before the start still gives a word of one millisecond.
      const endMs = clampRange(end, startMs + 1, cue.endMs) as SourceMs
      return present({ text: word.text.trim(), startMs, endMs, leadingSpace: word.leadingSpace ? (true as const) : undefined })
    })
  // Words that are all unusable count as no words, which keeps the promise that the list is never
  // empty.
  return words.length > 0 ? words : undefined
}

/** Cues without any text are dropped. */
export const normalizeCaptionCues = (stored: unknown) =>
  normalizeRegions<CaptionCue>(stored, (cue, span) => {
    const text = textOr(cue.text, '').trim()
    return text ? { text, words: normalizeCaptionWords(cue.words, span) } : null
  })

export function normalizeAutoCaptionSettings(value: unknown): AutoCaptionSettings {
  const stored = recordOrEmpty(value)
  const fallback = defaultAutoCaptionSettings
  const number = (key: keyof typeof captionSettingRanges) => clampOrDefault(stored[key], captionSettingRanges[key], fallback[key])
  // A stored font family is not read; the default goes in its place. Rows are rounded after
  // clamping, and as both limits are whole numbers, rounding cannot leave the range.
  return {
    enabled: booleanOr(stored.enabled, fallback.enabled),
    language: isNonBlankText(stored.language) ? stored.language.trim() : fallback.language,
    fontFamily: fallback.fontFamily,
    fontSize: number('fontSize'),
    bottomOffset: number('bottomOffset'),
    maxWidth: number('maxWidth'),
    maxRows: Math.round(number('maxRows')),
    animationStyle: oneOfOrDefault(stored.animationStyle, captionAnimationStyles, fallback.animationStyle),
    boxRadius: number('boxRadius'),
    textColor: isNonBlankText(stored.textColor) ? stored.textColor : fallback.textColor,
    inactiveTextColor: isNonBlankText(stored.inactiveTextColor) ? stored.inactiveTextColor : fallback.inactiveTextColor,
    backgroundOpacity: number('backgroundOpacity'),
  }
}
