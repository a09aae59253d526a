/*
 * Checks the arithmetic of the preview's sound without playing any. A table of inputs runs through
 * mixPreview and is compared with the expected volumes. The tests after it follow the settings
 * that feed the mix: how a clip's own settings come out of the defaults, how the spoken track is
 * muted and brought back by undo, and which tracks a recording has. The last two cover pure timing
 * rules, the start delay of a side file and the pace at which a lagging sound catches up.
 */
import { expect, test } from 'vitest'
import { emptyEditHistory, recordEdit, undoEdit } from '../../model/edit-history'
import { edit, openDocument } from '../../model/editor-document'
import type { HeardSound } from '../../model/heard-sounds'
import { normalizeEditorState } from '../../model/normalize-editor-state'
import { heardSpokenTrack, listSourceAudioTracks, muteSpokenTrack, setSourceAudio, sourceAudioOfClip } from '../../model/source-audio-edits'
import { playedMs } from '../../model/time'
import { listSourceTracks, planSourceAudio } from '../../media/source-audio'
import { mixPreview, type PreviewMixInput } from './preview-mix'
import { paceBackIntoStep } from './following-sound'
import { sideStartDelaySec } from './preview-sound'

const document = openDocument(normalizeEditorState({}))
/**
 * The times only fill the type, because mixPreview reads the gain and leaves it to its caller to
 * pass the sounds that count.
 */
const sound = (id: string, gain = 1): HeardSound => ({ id, startMs: playedMs(0), endMs: playedMs(9000), audioPath: `/${id}.mp3`, gain })
const clip = { id: 'clip-1', muted: false }
const quietRecording = { 'clip-1': { mixed: { volume: 0.4, normalize: false } } }
const micAt = (volume: number) => ({ 'clip-1': { mic: { volume, normalize: false } } })

/**
 * Volumes are added up before anything is muted, and a sum above 1 scales every voice by 1 / sum.
 * Music at 0.5 beside recording and microphone makes 2.5, hence 0.4, 0.4 and 0.2, and the music
 * stays at 0.2 when the clip is muted. The raised recording counts as 1.35 and the microphone as
 * 0.65; their sum of 2 halves both.
 */
const cases: [name: string, input: Partial<PreviewMixInput>, recording: number, sides: number[], added: number[]][] = [
  ['nothing but the recording', {}, 1, [], []],
  ['three sounds at full volume share the room', { sounds: [sound('a'), sound('b'), sound('c')] }, 0.25, [], [0.25, 0.25, 0.25]],
  ['what adds up to less than full stays as it is', { sounds: [sound('a', 0.5)], document: edit(document, { sourceAudioTrackSettingsByClip: quietRecording }) }, 0.4, [], [0.5]],
  ['a microphone plays beside the recording', { sidePaths: ['/r.mp4', '/r.mic.m4a'], document: edit(document, { sourceAudioTrackSettingsByClip: micAt(0.5) }), volume: 0.5 }, 0.5, [0.25], []],
  ['system sound in a file of its own replaces the video\'s', { sidePaths: ['/r.system.m4a', '/r.mic.m4a'] }, 0, [0.5, 0.5], []],
  ['a raised track keeps its share, as in the film', {
    document: edit(document, { sourceAudioTrackSettingsByClip: { 'clip-1': { mixed: { volume: 1, normalize: true }, mic: { volume: 0.65, normalize: false } } } }),
    sidePaths: ['/r.mp4', '/r.mic.m4a'],
  }, 0.675, [0.325], []],
  ['music beside a clip that is heard', { sidePaths: ['/r.mp4', '/r.mic.m4a'], sounds: [sound('music', 0.5)] }, 0.4, [0.4], [0.2]],
  ['is as loud beside a muted one', { clip: { ...clip, muted: true }, sidePaths: ['/r.mp4', '/r.mic.m4a'], sounds: [sound('music', 0.5)] }, 0, [0], [0.2]],
]

test.each(cases)('%s', (_name, input, recording, sides, added) => {
  // The case is spread last, so it overrides these defaults, the clip and the master volume
  // included.
  const mix = mixPreview({ document, clip, recordingPath: '/r.mp4', sounds: [], sidePaths: [], volume: 1, ...input })
  expect(mix.recording).toBeCloseTo(recording, 5)
  // Rounded because toEqual compares numbers exactly, and scaling by 1 / sum leaves tiny
  // remainders.
  expect(mix.sides.map(({ volume }) => Number(volume.toFixed(5)))).toEqual(sides)
  expect(mix.added.map(({ volume }) => Number(volume.toFixed(5)))).toEqual(added)
})

test("a clip's first own setting keeps what the defaults say of the other tracks", () => {
  const shared = edit(document, { defaultSourceAudioTrackSettings: { system: { volume: 0.7, normalize: true }, mic: { volume: 1, normalize: false } } })
  const changed = setSourceAudio(shared, 'clip-1', 'mic', { volume: 3 })
  // A change without effect has to answer the very same object, not just an equal one.
  expect(changed).toBe(shared)
  const quieter = setSourceAudio(shared, 'clip-1', 'mic', { volume: 0.3 })
  expect(sourceAudioOfClip(quieter, 'clip-1')).toEqual({ system: { volume: 0.7, normalize: true }, mic: { volume: 0.3, normalize: false } })
  // The new setting belongs to clip-1 alone; clip-2 still reads the default.
  expect(sourceAudioOfClip(quieter, 'clip-2').mic?.volume).toBe(1)
})

test.each([
  [['system', 'mic'], ['/r.mp4', '/r.mic.m4a'], 1, [0]],
  [['mixed'], [], 0, []],
] as const)('beside a narration the recorded voice is muted in all clips, of the tracks %j', (tracks, sidePaths, recording, sides) => {
  // The second clip gets a setting of its own below, so muting has to reach both a clip that
  // relies on the defaults and one that doesn't.
  const clipRegions = [{ id: 'clip-1', startMs: 0, endMs: 500 }, { id: 'clip-2', startMs: 500, endMs: 900 }]
  // In both rows the last track is the one that carries the voice.
  const listed = setSourceAudio(listSourceAudioTracks(openDocument(normalizeEditorState({ clipRegions })), tracks), 'clip-2', tracks.at(-1)!, { volume: 0.9 })
  const muted = muteSpokenTrack(listed)
  expect([heardSpokenTrack(listed), heardSpokenTrack(muted)]).toEqual([tracks.at(-1), null])
  // A clip that pacing has made anew has no settings of its own.
  for (const id of ['clip-1', 'clip-2', 'clip-autopace-3']) {
    const mix = mixPreview({ document: muted, clip: { id, muted: false }, recordingPath: '/r.mp4', sounds: [], sidePaths, volume: 1, selectedClipId: null, isRecordingMuted: false })
    expect([mix.recording, mix.sides.map(({ volume }) => volume)]).toEqual([recording, sides])
  }
  // Undoing has to bring back the heard voice, so the muting must lie wholly within the document.
  const { document: undone } = undoEdit(recordEdit(emptyEditHistory, listed, muted), muted)
  expect(heardSpokenTrack(undone)).toBe(tracks.at(-1))
})

// The recording's own sound is called mixed when it stands alone, and system once a microphone
// file lies beside it.
test.each([
  [[], true, ['mixed']],
  [[], false, []],
  [['/r.mp4', '/r.mic.m4a'], true, ['system', 'mic']],
  [['/r.mic.m4a'], false, ['mic']],
  [['/r.system.m4a', '/r.mic.m4a'], false, ['system', 'mic']],
])('beside the files %j, a recording whose own sound is %s has the tracks %j', (paths, hasOwnSound, tracks) =>
  expect(listSourceTracks(planSourceAudio('/r.mp4', paths), hasOwnSound)).toEqual(tracks))

test('a start delay holds unless it would leave nothing to hear', () => {
  // In 20 s a noted 300 ms holds as 0.3 s. In 4 s a delay of 6 s would outlast the recording and
  // becomes 0. In 20 s the same 6 s stays below the limit of 18 s and holds.
  expect([sideStartDelaySec(20, 19, 300), sideStartDelaySec(4, 4, 6000), sideStartDelaySec(20, 20, 6000)]).toEqual([0.3, 0, 6])
})

test('a sound that lags catches up without a jump, and one in step keeps its speed', () => {
  // Each pace is fed into the next step, as FollowingSound does from one look to the next.
  const paces = (...lags: number[]) => lags.reduce<number[]>((all, lag) => [...all, paceBackIntoStep(all.at(-1) ?? 1, lag)], [])
  expect(paces(0.03, -0.08, 0.09)).toEqual([1, 1, 1])
  // A lag of 0.5 s starts the faster pace, which holds through 0.2 and 0.05 and ends when the lag
  // changes sign. The last 0.05 is too small to start it again.
  expect(paces(0.5, 0.2, 0.05, -0.01, 0.05)).toEqual([1.1, 1.1, 1.1, 1, 1])
  expect(paces(-0.5, -0.02, 0)).toEqual([0.9, 0.9, 1])
})
