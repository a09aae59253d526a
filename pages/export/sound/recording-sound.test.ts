import { expect, test } from 'vitest'
import type { SourceVideoMetadata } from '../streaming-video-decoder'
import { RecordingSound, type ExportSoundConfig } from './recording-sound'

const video: SourceVideoMetadata = {
  width: 1920, height: 1080, duration: 30, mediaStartTime: 0, streamStartTime: 0, frameRate: 30, codec: 'avc1', hasAudio: true, audioCodec: 'mp4a.40.2', audioSampleRate: 48_000,
}
/**
 * Spans the whole recording and changes nothing, so it must count as no edit.
 */
const clip = { startMs: 0, endMs: 30_000, muted: false, tracks: {} }
/**
 * Without sound in the video, whatever is planned comes from companion files or added sounds.
 */
const silent = { ...video, hasAudio: false, audioCodec: undefined }

/**
 * The expected text holds the mode, then the muxing, then the strategy if there is one; 'none'
 * stands alone. Many rows differ from a neighbour in one fact, which shows where a decision tips:
 * speed 1.5 takes the fast path, while 0.75 and 3 are rendered offline.
 */
const cases: [name: string, config: Partial<ExportSoundConfig>, source: SourceVideoMetadata, expected: string][] = [
  ['nothing to hear', {}, silent, 'none'],
  ['no edit', { clips: [clip] }, video, 'copy-source packets'],
  ['no edit, a sound format that MP4 players may not know', {}, { ...video, audioCodec: 'opus' }, 'copy-source samples'],
  ['no edit, AAC whose encoder leads in for long', { videoUrl: '/r/call.mp4' }, video, 'copy-source samples'],
  ['a cut', { trimRegions: [{ startMs: 1000, endMs: 2000 }] }, video, 'trim-source samples'],
  ['a thousand cuts', { trimRegions: Array.from({ length: 1000 }, (_, index) => ({ startMs: index * 30 + 10, endMs: index * 30 + 20 })) }, video, 'edited-track samples offline-render-fallback'],
  ['one and a half times as fast', { speedRegions: [{ startMs: 10_000, endMs: 20_000, speed: 1.5 }] }, video, 'edited-track samples filtergraph-fast-path'],
  ['no edit, surround sound', {}, { ...video, audioChannels: 6 }, 'copy-source packets'],
  ['a cut, surround sound', { trimRegions: [{ startMs: 1000, endMs: 2000 }] }, { ...video, audioChannels: 6 }, 'edited-track samples offline-render-fallback'],
  ['a little slower', { speedRegions: [{ startMs: 10_000, endMs: 20_000, speed: 0.75 }] }, video, 'edited-track samples offline-render-fallback'],
  ['three times as fast', { speedRegions: [{ startMs: 10_000, endMs: 20_000, speed: 3 }] }, video, 'edited-track samples offline-render-fallback'],
  ['a microphone beside the video', { companionPaths: ['/r/a.mp4', '/r/a.mic.m4a'] }, video, 'edited-track samples offline-render-fallback'],
  ['only a microphone file', { companionPaths: ['/r/a.mic.m4a'] }, silent, 'copy-source samples'],
  ['the microphone begins late', { companionPaths: ['/r/a.mic.m4a'], companionStartDelayMsByPath: { '/r/a.mic.m4a': 120 } }, silent, 'edited-track samples offline-render-fallback'],
  ['the microphone is a little shorter and nobody noted why', { companionPaths: ['/r/late.mic.m4a'] }, silent, 'edited-track samples offline-render-fallback'],
  ['one of two tracks is broken', { companionPaths: ['/r/broken.system.m4a', '/r/a.mic.m4a'] }, silent, 'copy-source samples'],
  ['the only track is broken', { companionPaths: ['/r/broken.system.m4a'] }, silent, 'none'],
  ['one clip louder', { clips: [{ ...clip, tracks: { mixed: { volume: 0.8, normalize: false } } }] }, video, 'edited-track samples offline-render-fallback'],
  ['one clip muted', { clips: [{ ...clip, muted: true }] }, video, 'edited-track samples offline-render-fallback'],
  ['music', { sounds: [{ path: '/m.mp3', startSec: 0, endSec: 30, gain: 0.2, loop: true }] }, silent, 'edited-track samples offline-render-fallback'],
]

/** Every file is as long as the recording, apart from one that begins late and one that is broken. */
const files = {
  // A path with 'late' is 0.2 s shorter than the recording, which is enough to rule out a plain
  // copy.
  open: async (path: string) => (path.includes('broken') ? null : { address: path, durationSec: path.includes('late') ? 29.8 : 30 }),
  // The 64 ms for 'call' turn copied packets into samples; the 21 ms of the other files do not.
  copyDelaySec: async (path: string) => (path.includes('call') ? 0.064 : 0.021),
  release() {},
}

test.each(cases)('%s', async (_name, config, source, expected) => {
  // The row's settings are spread last, so a row may replace the video's address too.
  const { audioMode, muxing, strategy } = await new RecordingSound({ videoUrl: '/r/a.mp4', ...config }, files).plan(source)
  expect([audioMode, audioMode === 'none' ? '' : muxing, strategy].filter(Boolean).join(' ')).toBe(expected)
})

test('only a sound that plays once and outlasts the picture by more than a blink holds the last picture', () => {
  const tail = (endSec: number, loop = false) =>
    new RecordingSound({ videoUrl: '/r/a.mp4', sounds: [{ path: '/m.mp3', startSec: 0, endSec, gain: 1, loop }] }).tailPastVideoSec(10)
  // With a picture of 10 s, a sound until 13 s leaves 3 s. The 0.04 s of the second are too short
  // to count, the 900 s of the third are held to 600, and a loop or an earlier end adds nothing.
  expect([tail(13), tail(10.04), tail(910), tail(13, true), tail(9)]).toEqual([3, 0, 600, 0, 0])
})

test('files without readable sound are named', async () => {
  // The same broken path twice, at different times: it must be named once.
  const sounds = [1, 2].map((startSec) => ({ path: '/m/broken.mp3', startSec, endSec: 5, gain: 1 }))
  const sound = new RecordingSound({ videoUrl: '/r/broken.mp4', companionPaths: ['/r/a.mic.m4a'], sounds }, files)
  // The video's own sound is broken too, so the microphone is the one source left. The plan has to
  // be made before the missing files are read, as it is what opens them.
  expect((await sound.plan(video)).sources).toHaveLength(1)
  // Names come without their folder, and the video is marked as lacking only its sound. Sorting
  // keeps the order of discovery out of the comparison.
  expect(sound.missingMedia.sort()).toEqual(['broken.mp3', 'broken.mp4 (sound)'])
})
