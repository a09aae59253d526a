/*
 * Checks what preview and film play once gaps and cuts are gone: the clips' places, the
 * conversions between recording time and played time, and the sounds heard. Partial fields are
 * normalized and opened as a document, its clips become a played timeline, and that goes with the
 * document and the choice of voices into `heardSounds`. Fixed examples pin exact times, while
 * generated clips test rules that must hold for whatever a project contains.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { soundClips } from './arbitraries'
import { defaultAvatarOverlay } from './bubble'
import { setClipSpeed, splitClip } from './clip-edits'
import { trimmedTailMs } from './clip-list'
import { clipsFromTrims } from './clip-tracks'
import { openDocument } from './editor-document'
import { heardSounds, type Voices } from './heard-sounds'
import { normalizeEditorState } from './normalize-editor-state'
import { playedRegions, playedTimeline, playedToSourceMs, sourceToPlayedMs, type PlayedTimeline } from './played-timeline'
import { playedMs, sourceMs, timelineMs } from './time'

const usualVoices: Voices = { isNarrationMuted: false, avatar: defaultAvatarOverlay }
const documentWith = (fields: object) => openDocument(normalizeEditorState(fields))
const spans = (regions: readonly { startMs: number; endMs: number }[]) => regions.map(({ startMs, endMs }) => [startMs, endMs])

/** Two clips with 3 s of nothing between them, the second twice as fast. */
const gapped = documentWith({
  clipRegions: [{ id: 'a', startMs: 1000, endMs: 2000, sourceStartMs: 0 }, { id: 'b', startMs: 5000, endMs: 6000, speed: 2, sourceStartMs: 3000 }],
})

test('gaps are left out, and what lies on the timeline moves up with the footage', () => {
  const played = playedTimeline(gapped.clipRegions, 9000)
  // The second clip lasts 1000 ms at double speed, so it uses up 2000 ms of the recording, 3000 to
  // 5000. The film is 2000 ms long, yet ends at 5000 of the recording.
  expect([spans(played.clips), played.endMs, played.sourceEndMs]).toEqual([[[0, 1000], [1000, 2000]], 2000, 5000])
  expect(spans(played.trimRegions)).toEqual([[1000, 3000], [5000, Infinity]])
  expect(played.speedRegions).toEqual([{ id: 'clip-speed-b', startMs: 3000, endMs: 5000, speed: 2 }])
  const regions = [[1500, 5500], [2500, 4500], [5000, 5200]].map(([startMs, endMs]) => ({ startMs: timelineMs(startMs), endMs: timelineMs(endMs) }))
  // 1000 ms are empty before the first clip and 3000 between the two, so 5500 becomes 1500. Both
  // edges of the second region fall on 1000, which leaves it no length, and it is dropped.
  expect(spans(playedRegions(regions, gapped.clipRegions))).toEqual([[500, 1500], [1000, 1200]])
  // 2000 is cut out and counts as 1000, where the second clip starts. 4000 is 1000 ms into that
  // clip, which takes 500 ms to play.
  expect([500, 1000, 2000, 4000, 7000].map((at) => sourceToPlayedMs(sourceMs(at), played))).toEqual([500, 1000, 1000, 1500, 2000])
  // A clip's end is not part of it: at 1000 the next clip already plays, so the answer jumps from
  // 999 to 3000. From the film's end on it stays at 5000.
  expect([0, 999, 1000, 1500, 2000, 9000].map((at) => playedToSourceMs(playedMs(at), played))).toEqual([0, 999, 3000, 4000, 5000, 5000])
})

test('clips and trims cover the recording together, each moment once, whatever the project holds', () => {
  // Places on the timeline and in the recording are drawn independently, so clips may overlap,
  // show the same footage twice or stand in another order than they were recorded.
  const strayClips = fc
    .array(fc.record({ startMs: fc.nat(9000), lengthMs: fc.integer({ min: 1, max: 3000 }), sourceStartMs: fc.nat(9000), speed: fc.constantFrom(1, 2, 0.35, 30) }), { minLength: 1, maxLength: 8 })
    .map((entries) => entries.map(({ startMs, lengthMs, ...clip }, index) => ({ id: `clip-${index}`, startMs, endMs: startMs + lengthMs, muted: false, showSourceAudio: false, ...clip })))
  fc.assert(
    fc.property(fc.oneof(soundClips(), strayClips), fc.integer({ min: 1, max: 300_000 }), (entries, durationMs) => {
      const { clipRegions } = normalizeEditorState({ clipRegions: entries })
      const timeline = playedTimeline(clipRegions, durationMs)
      const { clips, trimRegions, endMs } = timeline
      const shown = clips.map((clip) => ({ startMs: clip.sourceStartMs, endMs: clip.sourceEndMs }))
      const parts = [...shown, ...trimRegions].filter(({ startMs }) => startMs < durationMs).toSorted((a, b) => a.startMs - b.startMs)
      // The reduce carries the end of one part to the next, which must start right there: a hole
      // or an overlap fails. The sum may pass the duration, since the last trim has no end.
      expect(parts.reduce((end, part) => (expect(part.startMs).toBe(end), part.endMs), 0)).toBeGreaterThanOrEqual(durationMs)
      expect(clips.reduce((end, clip) => (expect(clip.startMs).toBe(end), clip.endMs), 0)).toBe(endMs)
      // Turning the trims back into clips must give the same cuts. Ends are capped at the
      // duration, because the last trim reaches to infinity.
      const kept = clipsFromTrims(trimRegions, durationMs)
      const cuts = (played: PlayedTimeline) => played.trimRegions.map(({ startMs, endMs }) => [startMs, Math.min(endMs, durationMs)])
      // Cuts of 1 ms or less are left out of the comparison, as rounding may swallow them. So is a
      // recording with nothing kept, because an empty clip list means that all of it plays.
      const isRounding = cuts(timeline).some(([startMs, endMs]) => endMs - startMs <= 1)
      if (kept.length > 0 && !isRounding) expect(cuts(playedTimeline(kept, durationMs))).toEqual(cuts(timeline))
    }),
    { numRuns: 300 },
  )
})

test('a changed speed cuts nothing out beside a split, nor at the end', () => {
  fc.assert(
    fc.property(fc.integer({ min: 1000, max: 60_000 }), fc.double({ min: 0.05, max: 0.95, noNaN: true }), fc.integer({ min: 2, max: 600 }), fc.boolean(), (durationMs, share, steps, isLast) => {
      const whole = documentWith({ clipRegions: [{ id: 'clip-1', startMs: 0, endMs: durationMs }] })
      const split = splitClip(whole, timelineMs(durationMs * share)).document
      const { clipRegions } = setClipSpeed(split, isLast ? 'clip-2' : 'clip-1', steps / 20).document
      // Lengths in whole milliseconds seldom fit a speed exactly: 1000 ms at speed 3 need 333⅓,
      // and 333 cover only 999. Such a rest has to count as part of the clip, or a sliver would be
      // listed as a trim.
      expect(playedTimeline(clipRegions, durationMs).trimRegions).toEqual([])
      expect(trimmedTailMs(clipRegions, durationMs)).toBe(0)
    }),
  )
})

test('preview and film hear the same: sounds where their footage plays, music to the end, one voice at a time', () => {
  const document = documentWith({
    clipRegions: gapped.clipRegions,
    audioRegions: [
      { id: 'song', startMs: 5000, endMs: 6000, audioPath: 'song', volume: 0.5, normalize: true },
      { id: 'voice', startMs: 1000, endMs: 1500, audioPath: 'voice', isNarration: true },
    ],
    backgroundMusic: { audioPath: 'music', volume: 0.2, loopCrossfadeMs: 200 },
  })
  const played: PlayedTimeline = playedTimeline(document.clipRegions, 9000)
  // 5000 on the timeline is 1000 when played. The volume of 0.5 comes out as 0.675 because the
  // sound is normalized; the music, which is not, keeps its 0.2.
  const song = { id: 'song', startMs: 1000, endMs: 2000, audioPath: 'song', gain: 0.675 }
  const music = { id: 'background-music', startMs: 0, endMs: 2000, audioPath: 'music', gain: 0.2, loopCrossfadeMs: 200 }
  expect(heardSounds(document, played, usualVoices)).toEqual([song, { id: 'voice', startMs: 0, endMs: 500, audioPath: 'voice', gain: 1 }, music])
  expect(heardSounds(document, played, { ...usualVoices, isNarrationMuted: true })).toEqual([song, music])
  const speaking = { ...usualVoices.avatar, enabled: true, muted: false, sourcePath: 'avatar' }
  // A speaking avatar replaces the narration instead of joining it, and its sound lasts to the
  // film's end, not just to the narration's at 500.
  expect(heardSounds(document, played, { ...usualVoices, avatar: speaking })).toEqual([song, { id: 'avatar-voice', startMs: 0, endMs: 2000, audioPath: 'avatar', gain: 1 }, music])
  expect(heardSounds(document, played, { ...usualVoices, avatar: { ...speaking, muted: true } })).toHaveLength(3)
  // The voice has been made anew since: the avatar's clip has the old words.
  const idsWith = (takePath: string, isNarrationMuted = false) => heardSounds(document, played, { isNarrationMuted, avatar: { ...speaking, takePath } }).map(({ id }) => id)
  // The avatar speaks for the narration only if its take is the narration's own audio file;
  // otherwise the narration itself is heard.
  expect([idsWith('voice'), idsWith('earlier voice')]).toEqual([['song', 'avatar-voice', 'background-music'], ['song', 'voice', 'background-music']])
  expect(idsWith('earlier voice', true)).toContain('avatar-voice')
  // It speaks the narration, so it begins where that has been put, and is heard out like it.
  const [, voice] = document.audioRegions
  const late = { ...document, audioRegions: [{ ...voice!, startMs: timelineMs(5500), endMs: timelineMs(8500) }] }
  // 5500 plays at 1500. The full 3000 ms follow, although the film is over at 2000.
  expect(heardSounds(late, played, { ...usualVoices, avatar: speaking })[0]).toMatchObject({ startMs: 1500, endMs: 4500 })
})

test('a gap between clips, as trimming leaves one, takes nothing of the sounds over it, which never run into the next or make the film longer', () => {
  const document = documentWith({
    clipRegions: [{ id: 'clip-1', startMs: 3000, endMs: 5000, sourceStartMs: 3000 }, { id: 'clip-2', startMs: 6000, endMs: 12_000, sourceStartMs: 6000 }],
    audioRegions: [
      { id: 'voice', startMs: 0, endMs: 7000, trackIndex: 0 },
      { id: 'song', startMs: 0, endMs: 12_000, trackIndex: 1 },
      { id: 'first', startMs: 3500, endMs: 6500, trackIndex: 2 },
      { id: 'second', startMs: 7000, endMs: 8000, trackIndex: 2 },
      { id: 'on what is gone', startMs: 5000, endMs: 6000, trackIndex: 3 },
    ],
  })
  const heard = heardSounds(document, playedTimeline(document.clipRegions, 12_000), usualVoices)
  // The film lasts 2000 + 6000 ms. The voice keeps all its 7000 ms, while the song is cut at 8000.
  // `first` would run from 500 to 3500, but `second` begins at 3000 on the same track. The sound
  // within the gap has both edges at 2000 and goes.
  expect(heard.map(({ id, startMs, endMs }) => [id, startMs, endMs])).toEqual([['voice', 0, 7000], ['song', 0, 8000], ['first', 500, 3000], ['second', 3000, 4000]])
})

test('a narration keeps its last words where trimming has made the video shorter than it, and so does the avatar that speaks it', () => {
  const endOfVoice = (endMs: number, voices = usualVoices) => {
    const document = documentWith({
      clipRegions: [{ id: 'clip-1', startMs: 4000, endMs: 60_000, sourceStartMs: 4000 }],
      audioRegions: [{ id: 'voice', startMs: 0, endMs, audioPath: 'voice', isNarration: true }],
    })
    return heardSounds(document, playedTimeline(document.clipRegions, 60_000), voices)[0]!.endMs
  }
  const speaking = { ...usualVoices, avatar: { ...usualVoices.avatar, enabled: true, muted: false, sourcePath: 'avatar' } }
  // The last one has been cut off together with the video.
  for (const voices of [usualVoices, speaking]) expect([58_000, 70_000, 60_000].map((endMs) => endOfVoice(endMs, voices))).toEqual([58_000, 70_000, 56_000])
  // Shorter than what has been trimmed off.
  expect(endOfVoice(3000)).toBe(3000)
})
