// Reads card designs of unknown origin: what a chat assistant answered, and what a project holds as an animation. What does
// not fit is clamped, replaced or left out; nothing here throws.

import {
  cardLayouts, cardLogoContainers, cardPositions, cardSettingRanges, normalizeCardBackground, normalizeCardColor, normalizeCardText,
  type IntroOutroSide,
} from '../model/cards'
import { clampOrDefault, clampUnit, isFiniteNumber, isNonBlankText, isRecord, oneOfOrDefault, present, type UnknownRecord } from '../model/values'
import {
  cardAnimatableProperties, cardEasingNames, cardElements, clampCardPropertyValue,
  type CardAnimatableProperty, type CardAnimationPreset, type CardKeyframe, type CardPropertyTrack, type CardTextTarget,
} from './card-animation'
import { cardPresetById } from './card-presets'

/**
 * A number outside 0 to 1 moves to the nearer end. A number written as a text, such as "0.5",
 * counts as missing and gives the fallback.
 */
const readUnitOr = (value: unknown, fallback: number) => (isFiniteNumber(value) ? clampUnit(value) : fallback)

/**
 * Whatever is neither `name` nor `tagline`, a missing value included, means both.
 */
const normalizeCardTarget = (value: unknown): CardTextTarget => oneOfOrDefault(value, ['name', 'tagline'] as const, 'both')

/** Raw line breaks and tabs within a text, which JSON forbids and chats produce, become blanks. */
const withoutBreaksInTexts = (json: string) =>
  json.replace(/"[^"\\]*(?:\\[^][^"\\]*)*"?/g, (text) => text.replace(/\\[^]|[\n\r\t]/g, (sign) => (sign.length === 2 ? sign : ' ')))

/** The one object in an answer that may have prose and code fences around it, and a word processor's quotes in it. */
function readTolerantJsonObject(value: unknown): UnknownRecord | null {
  // A stored animation is an object already and skips the cleaning of text.
  if (isRecord(value)) return value
  if (typeof value !== 'string') return null
  // From the first opening to the last closing brace, so fences and prose around fall away. Prose
  // with braces of its own gets into the cut and makes the parse fail.
  const start = value.indexOf('{')
  const end = value.lastIndexOf('}')
  if (start < 0 || end < start) return null
  // Curly quotes are replaced within texts as well, where they then end the text too early: a name
  // with “Q” in it makes the whole answer unreadable. Non-breaking blanks must go because JSON
  // does not take them between its signs.
  const json = value.slice(start, end + 1)
    .replace(/[\u201C\u201D]/g, '"')
    .replace(/[\u2018\u2019]/g, "'")
    .replace(/\u00A0/g, ' ')
  try {
    // Runs after the quotes are straightened, because it finds texts by their straight quotes.
    const read: unknown = JSON.parse(withoutBreaksInTexts(json))
    return isRecord(read) ? read : null
  } catch {
    return null
  }
}

function parseKeyframes(value: unknown, property: CardAnimatableProperty): CardKeyframe[] {
  if (!Array.isArray(value)) return []
  // Sorting comes after clamping and keeps the given order of equal times, on which a jump between
  // two keys at one time depends. Keys at 1.4 and 0 come out as 0 and 1.
  return value
    .flatMap((key: unknown): CardKeyframe[] => {
      // One bad key costs itself alone; its neighbours stay.
      if (!isRecord(key) || !isFiniteNumber(key.t) || !isFiniteNumber(key.value)) return []
      // An unknown easing such as `spring` is dropped while its key stays.
      const easing = oneOfOrDefault(key.easing, cardEasingNames, undefined)
      return [present({ t: clampUnit(key.t), value: clampCardPropertyValue(property, key.value), easing })]
    })
    .sort((one, other) => one.t - other.t)
}

function parseCardTracks(value: unknown): CardPropertyTrack[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((track: unknown): CardPropertyTrack[] => {
    // False for an entry that is no object and null for an unknown property; the next line drops
    // both.
    const property = isRecord(track) && oneOfOrDefault(track.property, cardAnimatableProperties, null)
    if (!property) return []
    const keyframes = parseKeyframes((track as UnknownRecord).keyframes, property)
    // A track that lost all its keys is left out, so that an animation without effect can be told
    // by its empty list.
    return keyframes.length ? [{ property, keyframes }] : []
  })
}

function parseElements(value: unknown): CardAnimationPreset['elements'] {
  if (!isRecord(value)) return undefined
  // Goes through the known elements rather than the given names, so other names are ignored.
  const moved = cardElements.map((element) => [element, parseCardTracks(value[element])] as const).filter(([, tracks]) => tracks.length)
  return moved.length ? Object.fromEntries(moved) : undefined
}

/**
 * An empty object is enough to switch the reveal on: both texts, word by word, from 0, over 0.4 of
 * the card's time.
 */
const parseReveal = (value: unknown): CardAnimationPreset['reveal'] =>
  isRecord(value)
    ? {
        target: normalizeCardTarget(value.target),
        mode: value.mode === 'char' ? 'char' : 'word',
        start: readUnitOr(value.start, 0),
        durationFrac: readUnitOr(value.durationFrac, 0.4),
      }
    : undefined

/**
 * Like the reveal, it needs no field of its own to count as wanted.
 */
const parseShine = (value: unknown): CardAnimationPreset['shine'] =>
  isRecord(value)
    ? {
        target: normalizeCardTarget(value.target),
        start: readUnitOr(value.start, 0.3),
        durationFrac: readUnitOr(value.durationFrac, 0.4),
        intensity: readUnitOr(value.intensity, 0.7),
      }
    : undefined

/**
 * Unlike reveal and shine, a glow without a usable key is dropped. Its strengths are clamped as
 * opacities are.
 */
function parseGlow(value: unknown): CardAnimationPreset['glow'] {
  if (!isRecord(value)) return undefined
  const keyframes = parseKeyframes(value.keyframes, 'opacity')
  return keyframes.length ? { color: normalizeCardColor(value.color, '#6478ff'), keyframes } : undefined
}

const labelLength = 40

/** Null for one that moves nothing. */
function parseCustomCardAnimation(value: unknown): CardAnimationPreset | null {
  // Takes an object as well as a text, since some answers write the animation as JSON within JSON.
  const read = readTolerantJsonObject(value)
  if (!read) return null
  const tracks = parseCardTracks(read.tracks)
  // `present` leaves out the undefined ones, so the count of keys below is the count of usable
  // effects.
  const effects = present({
    elements: parseElements(read.elements),
    reveal: parseReveal(read.reveal),
    shine: parseShine(read.shine),
    glow: parseGlow(read.glow),
  })
  if (tracks.length === 0 && Object.keys(effects).length === 0) return null
  // Counted in whole code points: 60 rockets are cut to 40, and none is split in the middle as
  // `slice` on the text could do.
  const label = isNonBlankText(read.label) ? Array.from(read.label).slice(0, labelLength).join('') : 'Custom'
  return { id: 'custom', label, tracks, ...effects } as CardAnimationPreset
}

/**
 * Keyed by the object itself, so a change made within a stored animation goes unseen; it has to be
 * replaced by a new object. Entries go when their object does.
 */
const readAnimations = new WeakMap<object, CardAnimationPreset | null>()

/** What moves the card: its own animation where it has a usable one, else its preset. Read once, as a card asks for every frame. */
export function cardAnimationOf({ customAnimation, preset }: Pick<IntroOutroSide, 'customAnimation' | 'preset'>): CardAnimationPreset {
  if (!customAnimation) return cardPresetById(preset)
  // Asks `has` because null is a result worth keeping: an unusable animation is not parsed again
  // for the next frame.
  if (!readAnimations.has(customAnimation)) readAnimations.set(customAnimation, parseCustomCardAnimation(customAnimation))
  return readAnimations.get(customAnimation) ?? cardPresetById(preset)
}

/** What the answer changes of a card; null when it names nothing that a card has. */
export function parsePastedCardDesign(text: string): Partial<IntroOutroSide> | null {
  const design = readTolerantJsonObject(text)
  if (!design) return null
  const numberOr = (field: 'logoPadding' | 'size' | 'durationMs') => {
    const value = design[field]
    // Clamps to the setting's range, so a size of 3 becomes 0.8; what is no number leaves the
    // setting alone.
    return isFiniteNumber(value) ? clampOrDefault(value, cardSettingRanges[field], value) : undefined
  }
  // Fields not named here, such as `preset` or `videoPath`, cannot get from an answer into a card.
  // A background or text given in part comes back whole, with defaults in its gaps.
  const update = present({
    background: isRecord(design.background) ? normalizeCardBackground(design.background) : undefined,
    text: isRecord(design.text) ? normalizeCardText(design.text) : undefined,
    layout: oneOfOrDefault(design.layout, cardLayouts, undefined),
    logoContainer: oneOfOrDefault(design.logoContainer, cardLogoContainers, undefined),
    position: oneOfOrDefault(design.position, cardPositions, undefined),
    logoPadding: numberOr('logoPadding'),
    size: numberOr('size'),
    durationMs: numberOr('durationMs'),
    customAnimation: parseCustomCardAnimation(design.animation) ?? undefined,
  })
  // Relies on `present` having removed the undefined fields; otherwise the count would not fall to
  // zero.
  return Object.keys(update).length ? update : null
}
