// Generated documents for the tests of the model.
import fc from 'fast-check'
import { annotationTypes } from './annotation'
import type { ClipRegion } from './clip'
import { clipSpeed } from './clip'
import { clipEffectPresets } from './clip-look'
import { clipTransitionKinds } from './clip-transition'
import type { EditorState } from './editor-state'
import { normalizeEditorState } from './normalize-editor-state'
import { sourceMs, timelineMs } from './time'

/** Speeds as the editor stores them: steps of 0.05, quotients of a moved speed point, and unusable old ones. */
const speed = fc.oneof(
  { weight: 4, arbitrary: fc.integer({ min: 2, max: 600 }).map((steps) => steps / 20) },
  { weight: 1, arbitrary: fc.double({ min: 0.25, max: 30, noNaN: true }) },
  { weight: 1, arbitrary: fc.constantFrom(1, 0, -2) },
)

/**
 * Zero has a branch of its own in room, so that clips which meet without a gap or a cut come up
 * often. A length of at least 1 keeps every clip from being empty.
 */
const piece = (longestMs: number) => {
  const room = fc.oneof(fc.constant(0), fc.nat(longestMs))
  return fc.record({
    gapMs: room,
    cutMs: room,
    lengthMs: fc.integer({ min: 1, max: longestMs }),
    speed,
    muted: fc.boolean(),
    showSourceAudio: fc.boolean(),
  })
}

/** Clips in order on both clocks, some joined, some with gaps or cuts between them. */
export const soundClips = (longestMs = 20_000) =>
  fc.array(piece(longestMs), { minLength: 1, maxLength: 12 }).map((pieces) => {
    // The two clocks advance separately: a gap moves only the timeline, a cut only the source.
    let timelineEnd = 0
    let sourceEnd = 0
    return pieces.map(({ gapMs, cutMs, lengthMs, ...look }, index): ClipRegion => {
      const startMs = timelineEnd + gapMs
      // A speed can leave the source end between two milliseconds. Rounding up gives a whole start
      // that doesn't reach back into the clip before: after an end of 382.95 and no cut, the next
      // clip starts at 383.
      const sourceStart = Math.ceil(sourceEnd) + cutMs
      timelineEnd = startMs + lengthMs
      // The length goes through clipSpeed because the stored speed may be 0 or -2, and multiplying
      // by -2 itself would run the source backwards.
      sourceEnd = sourceStart + lengthMs * clipSpeed(look)
      // Ids run from clip-1 to clip-12 at most, and editorState builds on that: its transitions
      // may name clip-0 or a clip beyond the last, and its sound settings name clip-1, which is
      // always there, and clip-40, which never is.
      return { id: `clip-${index + 1}`, startMs: timelineMs(startMs), endMs: timelineMs(timelineEnd), sourceStartMs: sourceMs(sourceStart), ...look }
    })
  })

/**
 * Both ends are drawn independently, so a span may be empty or end before it starts. editorState
 * passes such spans to normalizeEditorState as they are.
 */
const span = (lengthMs: number) => fc.record({ startMs: fc.nat(lengthMs), endMs: fc.nat(lengthMs) })

/**
 * Numbering by index keeps the ids within a list distinct. The fields are spread last, so an entry
 * with an id of its own would override it.
 */
const listOf = <T>(kind: string, entry: fc.Arbitrary<T>) =>
  fc.array(entry, { maxLength: 8 }).map((entries) => entries.map((fields, index) => ({ id: `${kind}-${index + 1}`, ...fields })))

/**
 * Times stay within the first minute whatever the clips cover, so a region may lie behind the last
 * clip.
 */
const stored = <T>(entry: fc.Arbitrary<T>) => fc.tuple(span(60_000), entry).map(([times, fields]) => ({ ...times, ...fields }))

/** A document with regions of every kind. */
export const editorState: fc.Arbitrary<EditorState> = fc
  .record({
    clipRegions: soundClips().chain((clips) =>
      fc.tuple(...clips.map((clip) => fc.constantFrom(...clipEffectPresets).map((preset) => ({ ...clip, effect: { preset } })))),
    ),
    clipTransitions: fc.array(
      fc.record({ id: fc.string(), atClipId: fc.nat(12).map((n) => `clip-${n}`), kind: fc.constantFrom(...clipTransitionKinds) }),
    ),
    zoomRegions: listOf('zoom', stored(fc.record({ depth: fc.integer({ min: 1, max: 6 }), mode: fc.constantFrom('auto', 'manual', undefined) }))),
    annotationRegions: listOf('annotation', stored(fc.record({ type: fc.constantFrom(...annotationTypes), content: fc.string(), zIndex: fc.nat(20) }))),
    audioRegions: listOf('audio', stored(fc.record({ audioPath: fc.string(), volume: fc.double({ noNaN: true }), isNarration: fc.constantFrom(undefined, false) }))),
    autoCaptions: listOf('caption', stored(fc.record({ text: fc.string(), words: fc.array(fc.record({ text: fc.string(), startMs: fc.nat(60_000) })) }))),
    backgroundMusic: fc.option(fc.record({ audioPath: fc.string(), volume: fc.double() })),
    frame: fc.option(fc.string()),
    zoomInDurationMs: fc.double({ noNaN: true }),
    cursorStyle: fc.string(),
    sourceAudioTrackSettingsByClip: fc.constantFrom({}, { 'clip-1': { mic: { volume: 0.5, normalize: true } }, 'clip-40': {} }),
  })
  .map(normalizeEditorState)
