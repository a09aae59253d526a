/*
 * Checks where sounds lie after clips are edited, and what of them is heard in the film. Short
 * tuples in seconds become a document, a list of changes is applied to it in order, and the result
 * is read in one of two ways. `blocks` gives the stored places on the timeline, `heard` the places
 * in the film once empty room is left out. The two may differ: a block can remain untouched and
 * still be silent or cut short in the film.
 */
import { describe, expect, test } from 'vitest'
import { applyAutoPacePlan, resetClipsToOriginal } from './auto-pace'
import { defaultAvatarOverlay } from './bubble'
import { addSpeedPoint, deleteClip, restoreTrimmedTail, setClipSpeed, trimToEnd } from './clip-edits'
import { changeClipSpan } from './clip-span-edit'
import type { EditorDocument } from './editor-document'
import { openDocument } from './editor-document'
import { frozen } from './frozen'
import { heardSounds, type Voices } from './heard-sounds'
import { normalizeEditorState } from './normalize-editor-state'
import { playedTimeline } from './played-timeline'
import { sourceMs, timelineMs } from './time'

/**
 * No row that uses these expects an entry for the avatar, and `toEqual` would fail on one.
 */
const usualVoices: Voices = { isNarrationMuted: false, avatar: defaultAvatarOverlay }

// All times are seconds here: a recording of 60 s, in clips that are named by their numbers.
type Place = readonly [start: number, end: number]
/**
 * Without `shownFrom` a clip shows the footage of its own place, so [20, 40] shows 20 to 40. At
 * speed 2, [0, 30, 0, 2] shows all 60 seconds.
 */
type Clip = readonly [...Place, shownFrom?: number, speed?: number]
type Sound = readonly [...Place, row?: number, kind?: 'narration']
type Change = (document: EditorDocument) => EditorDocument

const recordingMs = 60_000
const whole: readonly Clip[] = [[0, 60]]

/**
 * Ids count from 1, and a sound's path is its bare number, which `heard` later uses as the key.
 */
const documentOf = (clips: readonly Clip[], sounds: readonly Sound[]) =>
  frozen(openDocument(normalizeEditorState({
    clipRegions: clips.map(([start, end, shownFrom = start, speed = 1], index) => ({ id: `clip-${index + 1}`, startMs: start * 1000, endMs: end * 1000, sourceStartMs: shownFrom * 1000, speed })),
    audioRegions: sounds.map(([start, end, trackIndex = 0, kind], index) => ({ id: `audio-${index + 1}`, startMs: start * 1000, endMs: end * 1000, audioPath: `${index + 1}`, trackIndex, isNarration: kind === 'narration' })),
  })))

/**
 * The row is named only when it is not 0, so a pair in the expectations stands for a block on the
 * first row.
 */
const blocks = ({ audioRegions }: EditorDocument) =>
  audioRegions.map(({ startMs, endMs, trackIndex }) => (trackIndex ? [startMs / 1000, endMs / 1000, trackIndex] : [startMs / 1000, endMs / 1000]))

/** What of each sound is in the film, by its number. */
const heard = (document: EditorDocument, voices = usualVoices) =>
  Object.fromEntries(heardSounds(document, playedTimeline(document.clipRegions, recordingMs), voices).map(({ audioPath, startMs, endMs }) => [audioPath, [startMs / 1000, endMs / 1000]]))

const remove = (number: number): Change => (document) => deleteClip(document, `clip-${number}`).document
const speed = (number: number, times: number): Change => (document) => setClipSpeed(document, `clip-${number}`, times).document
/**
 * What a drag does depends on the edges that change. In the rows below a new end alone changes the
 * speed, a new start alone trims or draws out, and both shifted equally move the clip.
 */
const drag = (number: number, start: number, end: number): Change => (document) =>
  changeClipSpan(document, `clip-${number}`, { startMs: timelineMs(start * 1000), endMs: timelineMs(end * 1000) }).document
const speedPoint = (at: number): Change => (document) => addSpeedPoint(document, timelineMs(at * 1000)).document
const trimAt = (at: number): Change => (document) => trimToEnd(document, timelineMs(at * 1000)).document
const restore: Change = (document) => restoreTrimmedTail(document, recordingMs).document
const reset: Change = (document) => resetClipsToOriginal(document, recordingMs).document
/**
 * A refused plan throws its reason, so the test fails with that and not with a puzzling difference
 * between blocks.
 */
const pace = (...plan: readonly Clip[]): Change => (document) => {
  const paced = applyAutoPacePlan(document, plan.map(([start, end, shownFrom = start, times = 1]) => ({ startMs: timelineMs(start * 1000), endMs: timelineMs(end * 1000), sourceStartMs: sourceMs(shownFrom * 1000), speed: times })), recordingMs)
  if (!paced.ok) throw new Error(paced.reason)
  return paced.document
}
/**
 * Each change gets the document that the one before it returned, so clip numbers in later changes
 * refer to the clips as they are by then.
 */
const after = (clips: readonly Clip[], sounds: readonly Sound[], ...changes: readonly Change[]) =>
  changes.reduce((document, change) => frozen(change(document)), documentOf(clips, sounds))

// The footage under its start carries a sound along, and a speed does not scale its length: in a
// clip set to speed 2, a sound from 10 to 20 comes to 5 to 15. A narration follows clip edits in
// the same way, but stays where it is when a plan replaces the clips.
describe('a sound begins with its picture and keeps its length', () => {
  const threeClips: readonly Clip[] = [[0, 20], [20, 40], [40, 60]]
  // Columns are name, clips, sounds, changes and expected blocks. Sounds that collide on a row are
  // treated differently. After a deletion the earlier one is shortened: 39 lies in the deleted
  // piece and comes to the cut at 20, so [15, 25] ends there. After a speed the later one changes
  // rows and nothing is lost: at speed 4, 12 comes to 3 and runs into [0, 10]; row 1 is taken
  // until 3.75, so it goes to row 2, while the sound from 24 comes to 6 and fits into row 1.
  test.each<[string, readonly Clip[], readonly Sound[], readonly Change[], readonly (readonly number[])[]]>([
    // A piece is deleted.
    ['one before a deleted piece stays, also where it reaches over it', threeClips, [[15, 45], [5, 10, 1]], [remove(2)], [[15, 45], [5, 10, 1]]],
    ['one behind it moves up', threeClips, [[45, 50]], [remove(2)], [[25, 30]]],
    ['one that begins in it and reaches out begins at the cut', threeClips, [[39, 49]], [remove(2)], [[20, 30]]],
    ['the same in front of all that stays', [[0, 40], [40, 60]], [[39, 49]], [remove(1)], [[0, 10]]],
    ['one that lies on it goes with it', threeClips, [[20, 40], [41, 42]], [remove(2)], [[21, 22]]],
    ['no footage follows the last piece: what begins there goes with it', threeClips, [[39, 49], [45, 70, 1]], [remove(3)], [[39, 49]]],
    ['the earlier one ends where the later begins', threeClips, [[15, 25], [39, 49], [52, 55]], [remove(2)], [[15, 20], [20, 30], [32, 35]]],
    ['a narration and music on its row cut nothing off each other', threeClips, [[15, 25], [39, 49, 0, 'narration']], [remove(2)], [[15, 25], [20, 30]]],

    // Speeds.
    ['with a clip of another speed', [[0, 30], [30, 60]], [[10, 20], [40, 50, 1]], [speed(1, 2)], [[5, 15], [25, 35, 1]]],
    ['brought together by a speed, the later one goes to a free row', whole, [[0, 10], [12, 20], [24, 30], [3, 6, 1]], [speed(1, 4)], [[0, 10], [3, 11, 2], [6, 12, 1], [0.75, 3.75, 1]]],
    ['whoever tries a speed and goes back has lost nothing', whole, [[0, 10], [12, 20]], [speed(1, 4), speed(1, 1)], [[0, 10], [12, 20, 1]]],
    ['one that an earlier version left behind the end is with its picture again at the old speed', [[0, 30, 0, 2]], [[45, 55]], [speed(1, 1)], [[45, 55]]],
    ['a narration stays over music on its row', whole, [[0, 10, 0, 'narration'], [12, 20]], [speed(1, 4)], [[0, 10], [3, 11]]],
    ['with a speed point that is dragged', whole, [[15, 20], [45, 50, 1]], [speedPoint(30), drag(1, 0, 15)], [[7.5, 12.5], [37.5, 42.5, 1]]],
    ['with the end of a clip that is dragged', [[0, 30], [30, 60]], [[10, 20], [40, 50]], [drag(1, 0, 15)], [[5, 15], [25, 35]]],

    // Clips that move.
    ['with a clip that is moved', whole, [[0, 10], [12, 20]], [drag(1, 5, 65)], [[5, 15], [17, 25]]],
    ['out of the room that a clip is moved over', [[0, 10], [20, 40]], [[15, 25]], [drag(2, 12, 32)], [[10, 20]]],
    ['with the next picture, which moves away from the room', [[0, 10], [20, 40]], [[15, 25]], [drag(2, 30, 50)], [[25, 35]]],
    ['a silent one goes with the room that is closed', [[0, 10], [20, 40]], [[12, 14]], [drag(2, 10, 30)], []],
    ['what lies behind the end stays behind it', [[0, 30]], [[32, 40]], [drag(1, 10, 40)], [[40, 48]]],

    // Trimming.
    ['trimming a start moves and deletes nothing', whole, [[0, 8], [9, 12], [20, 25]], [drag(1, 10, 60)], [[0, 8], [9, 12], [20, 25]]],
    ['drawing it out again brings back what was', whole, [[0, 8], [9, 12]], [drag(1, 10, 60), drag(1, 0, 60)], [[0, 8], [9, 12]]],
    ['footage that goes over to a faster clip in front takes its sounds along', [[0, 10, 0, 2], [10, 50, 20]], [[14, 20]], [drag(2, 18, 50)], [[12, 18]]],
    ['"Trim to End" cuts blocks', whole, [[10, 40], [41, 50]], [trimAt(30)], [[10, 30]]],

    // Every clip is replaced.
    ['a paced video takes sounds along and leaves the narration', whole, [[20, 30], [40, 50, 0, 'narration']], [pace([0, 20, 0, 2], [20, 40, 40, 1])], [[10, 20], [40, 50]]],
    ['back to the recording as it was made, the narration begins with it', [[0, 10, 20, 2], [10, 30, 40]], [[5, 15], [12, 20, 1], [7, 9, 0, 'narration']], [reset], [[30, 40], [42, 50, 1], [0, 2]]],
    ['and one that an earlier version left behind the end is where it was', [[0, 30, 0, 2]], [[45, 55]], [reset], [[45, 55]]],
    ['out of room that stands for no footage, with the next picture', [[0, 10], [20, 40, 10]], [[15, 25]], [reset], [[10, 20]]],
    ['and what was trimmed off is under its sounds again', whole, [[0, 8], [9, 12]], [drag(1, 10, 60), reset], [[0, 8], [9, 12]]],
  ])('%s', (_, clips, sounds, changes, expected) => {
    // Blocks are compared in the order in which the sounds were given, not by time or row.
    expect(blocks(after(clips, sounds, ...changes))).toEqual(expected)
  })
})

describe('in preview and film', () => {
  // Expectations are film times by sound number, and a silent sound has no entry. With clips [0,
  // 10] and [20, 40] the room from 10 to 20 is left out, so a sound at [15, 25] begins with the
  // next picture at 10 and keeps its 10 seconds. At speed 30 the film ends at 2, and 59.99 comes
  // to 1.99967; rounded to the nearest millisecond it would begin on the end and be silent, so
  // 1.999 is expected.
  test.each<[string, readonly Clip[], readonly Sound[], readonly Change[], Readonly<Record<string, Place>>]>([
    // Empty room.
    ['a jingle is heard whole once the beginning is trimmed', whole, [[0, 8]], [drag(1, 10, 60)], { 1: [0, 8] }],
    ['of several out of an empty room the last is heard, unless it is the narration', whole, [[0, 3], [3, 8], [8, 9, 0, 'narration']], [drag(1, 10, 60)], { 2: [0, 5], 3: [0, 1] }],
    ['those of other rows are heard beside it', whole, [[0, 3], [3, 8, 1]], [drag(1, 10, 60)], { 1: [0, 3], 2: [0, 5] }],
    ['room between clips is left out, and takes nothing of a sound over it', [[0, 10], [20, 40]], [[5, 25]], [], { 1: [5, 25] }],
    ['a sound that begins there and reaches on begins with the next picture', [[0, 10], [20, 40]], [[15, 25]], [], { 1: [10, 20] }],
    ['one that lies there is silent, as its picture is cut out', [[0, 10], [20, 40]], [[12, 20]], [], {}],
    ['one that lasts into the next of its row ends there', [[0, 10], [15, 40]], [[5, 15], [16, 20], [16, 20, 0, 'narration']], [], { 1: [5, 11], 2: [11, 15], 3: [11, 15] }],

    // The end.
    ['a song over a video that was cut ends with it', [[0, 15], [15, 30]], [[0, 30]], [remove(2)], { 1: [0, 15] }],
    ['and is heard whole again when the video is as long', whole, [[0, 50]], [speed(1, 2), speed(1, 1)], { 1: [0, 50] }],
    ['one that begins with the last pictures is heard at any speed', whole, [[59.99, 62]], [speed(1, 30)], { 1: [1.999, 2] }],
    ['also where empty room follows', [[0, 0.002, 0, 15], [1, 2, 40]], [[0.001, 0.5]], [speed(1, 30)], { 1: [0, 0.499] }],
    ['a narration makes the film longer, and a song goes on under it', [[0, 15]], [[0, 30], [0, 20, 1, 'narration']], [], { 1: [0, 20], 2: [0, 20] }],
    ['one that begins behind the last picture is silent, whatever it is', [[0, 15]], [[15, 20], [16, 20, 1, 'narration']], [], {}],
    ['until there are pictures again', [[0, 15]], [[16, 20]], [restore], { 1: [16, 20] }],
  ])('%s', (_, clips, sounds, changes, expected) => {
    const document = after(clips, sounds, ...changes)
    expect(heard(document)).toEqual(expected)
    // The same must be heard after saving and loading, so nothing that decides it may live in
    // memory alone. The message tells this failure from the one above.
    expect(heard(openDocument(normalizeEditorState(JSON.parse(JSON.stringify(document))))), 'opened again').toEqual(expected)
  })

  test('the avatar makes the film as long as the narration that it speaks, and is silent with it', () => {
    const speaking = { ...usualVoices, avatar: { ...usualVoices.avatar, enabled: true, muted: false, sourcePath: 'avatar' } }
    // The pictures end at 15, but the speech lasts until 20 and so does the song under it. The
    // narration has no entry of its own, as the avatar is heard in its place.
    expect(heard(documentOf([[0, 15]], [[0, 30], [5, 20, 1, 'narration']]), speaking)).toEqual({ 1: [0, 20], avatar: [5, 20] })
    // Speech that begins at 16, behind the last picture, neither sounds nor lengthens the film,
    // and the song ends at 15.
    expect(heard(documentOf([[0, 15]], [[0, 30], [16, 20, 1, 'narration']]), speaking)).toEqual({ 1: [0, 15] })
  })
})
