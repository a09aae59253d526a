/*
 * Feeds short films, made by FFmpeg the way a recorder streams them, piece by piece into the page
 * recordings and checks the files with ffprobe. The endings vary: a proper finish, a page that
 * goes away, a killed host, a full disk. A killed host is imitated by putting its files back, the
 * film and the ".unfinished" mark beside it, and then running the repair of the next start. The
 * recordings folder is shared by all tests, so they remove their takes, and a test that moves the
 * folder moves it back.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { appendFile, mkdir, readdir, readFile, rm, stat, statfs, utimes, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { mountSmallDisk } from '../../testing/small-disk'
import { writeShortVideo } from '../../testing/short-video'
import type { Desktop, DesktopWindow } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import {
  appendPageRecording, discardPageRecording, finishPageRecording, openPageRecording, repairUnfinishedRecordings,
} from './page-recordings'
import { removeLeftoverFiles } from '../library/leftover-files'
import { listRecordings } from '../library/recording-library'
import { setRecordingsDir } from '../library/recordings-folder'

// Storing a take would otherwise also store cursor data, which plays no part here.
vi.mock('./cursor-telemetry', () => ({ persistPendingCursorTelemetry: async () => {} }))

const folder = join(userDataDir, 'recordings')
const at = (name: string) => join(folder, name)
/** Streams as a recorder writes them: without durations, the MP4 in fragments. */
const streams: Record<string, Buffer> = {}

/** A page whose window the test can take away. */
function openPage(): { page: DesktopWindow; goAway: () => void } {
  // Every listener is kept, whatever event it asks for, and goAway calls them all. As with a real
  // window, the returned function takes a listener off again.
  const listeners = new Set<() => void>()
  const on = (_event: string, listener: () => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  return { page: { on, isGone: () => false } as unknown as DesktopWindow, goAway: () => listeners.forEach((listener) => listener()) }
}

/**
 * The pieces are views on the same memory, not copies, and the last one may be shorter.
 */
function* piecesOf(bytes: Buffer, size: number): Generator<Buffer> {
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size)
}

function probe(path: string) {
  // The frames are counted by reading them, so the number does not depend on what the file's
  // header claims.
  const { format, streams: [video] } = JSON.parse(execFileSync('ffprobe', [
    '-v', 'error', '-select_streams', 'v', '-count_frames', '-show_entries', 'format=duration:stream=nb_read_frames', '-of', 'json', path,
  ], { encoding: 'utf8' }))
  // A file without an index answers a seek with its start or its end.
  const sought = execFileSync('ffprobe', [
    '-v', 'error', '-select_streams', 'v', '-read_intervals', '6%+#1', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0', path,
  ], { encoding: 'utf8' })
  // The second call seeks to 6 s and reads one packet. With a key frame every two seconds, a
  // working index lands on 6 itself.
  return { duration: Number(format.duration), frames: Number(video.nb_read_frames), keyFrameBefore6: parseFloat(sought) }
}

beforeAll(async () => {
  // Failures are provoked on purpose here, and their messages would bury the test report.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useDesktop({ windows: () => [] } as unknown as Desktop)
  await mkdir(folder, { recursive: true })
  // Ten pictures a second for 8 s make 80, with a key frame at every twentieth, that is at 0, 2, 4
  // and 6 s.
  const keyFrames = ['-g', '20', '-t', '8']
  await writeShortVideo(join(userDataDir, 'live.webm'), 8, [...keyFrames, '-c:v', 'libvpx', '-live', '1', '-cluster_time_limit', '1000'])
  // Each fragment begins at a key frame and describes itself, so a file that breaks off plays up
  // to its last whole fragment.
  const inFragments = ['-movflags', 'frag_keyframe+empty_moov+default_base_moof']
  // Without B-frames the pictures lie in the order in which they are shown.
  await writeShortVideo(join(userDataDir, 'live.mp4'), 8, [...keyFrames, '-bf', '0', ...inFragments])
  // Pictures that are not shown in the order in which they lie: no index of ours tells that.
  await writeShortVideo(join(userDataDir, 'reordered.mp4'), 8, [...keyFrames, '-bf', '2', ...inFragments])
  // The keys become "webm", "mp4" and "reordered.mp4", the names that the tests use for the kinds.
  for (const name of ['live.webm', 'live.mp4', 'reordered.mp4']) streams[name.replace('live.', '')] = await readFile(join(userDataDir, name))
})
afterAll(() => void vi.restoreAllMocks())

test.each(['webm', 'mp4', 'reordered.mp4'])('a %s written piece by piece ends with duration and seek index under its own name', async (kind) => {
  const name = `recording-1000000000001.${kind.split('.').at(-1)}`
  const opened = await openPageRecording(openPage().page, name)
  expect(opened).toMatchObject({ success: true, path: at(name) })
  // The pieces are handed over without waiting for one another, so the order must hold even when
  // many are under way.
  const answers = [...piecesOf(streams[kind], 777)].map((piece) => appendPageRecording(opened.recordingId!, piece))
  expect((await Promise.all(answers)).every((answer) => answer.success)).toBe(true)
  // While it is being written, the take is not offered in the library.
  expect((await listRecordings()).entries).toEqual([])

  // The inode tells afterwards whether the file was completed in place or replaced by a copy.
  const { ino } = await stat(opened.path!)
  // The picture stood still for the last two seconds.
  expect(await finishPageRecording(opened.recordingId!, { durationMs: 10_000 })).toMatchObject({ success: true, path: opened.path })
  // The given 10,000 ms reach the WebM's duration, while the MP4 keeps the 8 s of its pictures.
  // Both still hold 80 frames.
  expect(probe(opened.path!)).toMatchObject({ duration: kind === 'webm' ? 10 : 8, frames: 80, keyFrameBefore6: 6 })
  // No copy where there is a way: hours of a camera would take as much room again, and minutes.
  expect((await stat(opened.path!)).ino === ino).toBe(kind !== 'reordered.mp4')
  // Neither the mark nor a temporary file may remain; the library's own entries are left out of
  // the count.
  expect((await readdir(folder)).filter((entry) => entry !== 'Projects' && !entry.startsWith('.'))).toEqual([name])
  // Finishing uses up the id.
  expect(await finishPageRecording(opened.recordingId!)).toMatchObject({ success: false, error: 'Unknown recording' })
  await rm(opened.path!)
})

test.each(['webm', 'mp4'])('a page or a host that goes away leaves a %s that plays up to its last piece', async (kind) => {
  const { page, goAway } = openPage()
  const opened = await openPageRecording(page, `recording-1000000000002.${kind}`)
  // Four fifths of the bytes come to roughly 6 of the 8 s, which is why more than 5 s are expected
  // below.
  const most = streams[kind].subarray(0, Math.floor(streams[kind].length * 0.8))
  for (const piece of piecesOf(most, 5000)) await appendPageRecording(opened.recordingId!, piece)
  goAway()
  // Going away returns at once and the file is closed afterwards, so the listing has to be waited
  // for.
  await eventually(async () => expect((await listRecordings()).entries).toHaveLength(1))
  expect(probe(opened.path!).duration).toBeGreaterThan(5)

  // What a killed host leaves: the file as far as it came, and the mark beside it.
  const other = await openPageRecording(openPage().page, `recording-1000000000003.${kind}`)
  for (const piece of piecesOf(most, 5000)) await appendPageRecording(other.recordingId!, piece)
  // Read before discarding, which deletes the file. Discarding lets go of the recording inside
  // this process, and writing the bytes back leaves what a killed host would.
  const broken = await readFile(other.path!)
  await discardPageRecording(other.recordingId!)
  expect(await readdir(folder)).not.toContain(`recording-1000000000003.${kind}`)
  await writeFile(at(`recording-1000000000003.${kind}`), broken)
  await writeFile(at(`recording-1000000000003.${kind}.unfinished`), '')
  // Somebody else's file with the same ending, which the repair must not touch.
  await writeFile(at('notes.unfinished'), 'mine')
  // Killed on its way an hour ago, and just now by somebody else.
  const arriving = (digit: number) => `.recording-1000000000009.mp4.0000000${digit}-0000-4000-8000-000000000000.tmp`
  for (const digit of [1, 2]) await writeFile(at(arriving(digit)), 'part')
  // So do films and pictures that others make.
  const avatars = join(userDataDir, 'avatars')
  await mkdir(avatars, { recursive: true })
  const clip = join(avatars, '.00000003-0000-4000-8000-000000000000.tmp.webm')
  await writeFile(clip, 'part')
  // 4,000,000 ms are about 67 minutes. Only these two files are made old; the second arriving file
  // keeps its fresh time and must survive.
  for (const left of [at(arriving(1)), clip]) await utimes(left, new Date(), new Date(Date.now() - 4_000_000))
  await repairUnfinishedRecordings()
  await removeLeftoverFiles()
  expect((await readdir(folder)).filter((name) => name.startsWith('.recording-') && name.endsWith('.tmp'))).toEqual([arriving(2)])
  expect(await readdir(avatars)).toEqual([])
  const repaired = probe(at(`recording-1000000000003.${kind}`))
  expect(repaired.duration).toBeGreaterThan(5)
  // The last key frame may be the one at 4 or at 6 s, depending on where the cut fell.
  expect(repaired.keyFrameBefore6).toBeGreaterThanOrEqual(4)
  expect(await readdir(folder)).not.toContain(`recording-1000000000003.${kind}.unfinished`)
  expect(await readFile(at('notes.unfinished'), 'utf8')).toBe('mine')
  for (const name of ['recording-1000000000002', 'recording-1000000000003']) await rm(at(`${name}.${kind}`))
})

/** What ends a recording before its page has. */
const ends: Record<string, (opened: { recordingId: string; path: string; goAway: () => void }) => Promise<unknown>> = {
  'it is stored': ({ recordingId }) => finishPageRecording(recordingId),
  'its page goes away': async ({ goAway }) => goAway(),
  'the application is killed': async ({ recordingId, path }) => {
    // Both files are read before discarding removes them.
    const left = await Promise.all([path, `${path}.unfinished`].map(async (file) => [file, await readFile(file)] as const))
    await discardPageRecording(recordingId)
    for (const [file, content] of left) await writeFile(file, content)
    await repairUnfinishedRecordings()
    // The same once more, before the mark was gone.
    await writeFile(...left[1])
    await repairUnfinishedRecordings()
  },
  'the disk has no room for the closed file until the second start': async ({ recordingId }) => {
    // Finishing and the first repair both meet the failing program; only the repair after the path
    // is restored can succeed.
    vi.stubEnv('PATH', await failingFfmpeg())
    await finishPageRecording(recordingId)
    await repairUnfinishedRecordings()
    vi.unstubAllEnvs()
    await repairUnfinishedRecordings()
  },
}

async function failingFfmpeg(): Promise<string> {
  const programs = join(userDataDir, 'programs')
  await mkdir(programs, { recursive: true })
  // Stands first in the path and so hides the real FFmpeg, while ffprobe is still found behind it.
  await writeFile(join(programs, 'ffmpeg'), '#!/bin/sh\necho "No space left on device" >&2\nexit 1\n', { mode: 0o755 })
  return `${programs}:${process.env.PATH}`
}

// Two kinds times four endings make eight cases.
test.each(['webm', 'mp4'].flatMap((kind) => Object.keys(ends).map((end) => [kind, end])))('what a %s holds too much at its pauses is left out when %s', async (kind, end) => {
  const { page, goAway } = openPage()
  const opened = await openPageRecording(page, `recording-1000000000010-webcam.${kind}`)
  const path = opened.path!
  const pieces = [...piecesOf(streams[kind], 5000)]
  // The pauses lie from 2 to 3 s and from 5 to 6 s; the last stretch is still open.
  const stretches = [{ startMs: 0, endMs: 2000 }, { startMs: 3000, endMs: 5000 }, { startMs: 6000 }]
  for (const [index, piece] of pieces.entries()) {
    // The pauses are known as they come.
    const count = Math.ceil((3 * (index + 1)) / pieces.length)
    // With nine pieces, the first three come without stretches, the next three with two of them
    // and the last three with all.
    await appendPageRecording(opened.recordingId!, piece, count > 1 ? stretches.slice(0, count) : undefined)
  }
  await ends[end]({ recordingId: opened.recordingId!, path, goAway })
  // The mark disappears when the work is done, whichever way the recording ended.
  await eventually(async () => expect(await readdir(folder)).not.toContain(`${basename(path)}.unfinished`))
  // The packets of a pause still count in this list, only the times close up. Picture 30 was taken
  // at 3.0 s and now stands at 2, picture 60 moves from 6.0 to 4, and picture 79 from 7.9 to 5.9.
  const times = execFileSync('ffprobe', ['-v', 'error', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0', path], { encoding: 'utf8' }).split('\n').map(parseFloat)
  // Ten pictures a second.
  for (const [picture, second] of [[19, 1.9], [30, 2], [49, 3.9], [60, 4], [79, 5.9]]) expect(times[picture]).toBeCloseTo(second, 1)
  await rm(path)
})

test('a recorder that delivers nothing leaves nothing', async () => {
  const opened = await openPageRecording(openPage().page, 'recording-1000000000007.webm')
  expect(await finishPageRecording(opened.recordingId!)).toMatchObject({ success: false, error: 'Nothing was recorded' })
  // An empty film with its mark, as left by a host that was killed before the first piece.
  for (const name of ['recording-1000000000008.mp4', 'recording-1000000000008.mp4.unfinished']) await writeFile(at(name), '')
  await repairUnfinishedRecordings()
  expect((await readdir(folder)).filter((name) => /recording-[78]/.test(name))).toEqual([])
})

test('tells a bad folder and a full disk at once, and keeps what was recorded until then', async () => {
  expect(await openPageRecording(openPage().page, '../notes.webm')).toMatchObject({ success: false, error: 'Invalid file name: notes.webm' })
  await writeFile(at('recording-1000000000004.webm'), 'an earlier take')
  // A name that is taken is refused, and the earlier take keeps its content.
  expect(await openPageRecording(openPage().page, 'recording-1000000000004.webm')).toMatchObject({ success: false })
  expect(await readFile(at('recording-1000000000004.webm'), 'utf8')).toBe('an earlier take')
  const smallDisk = join(userDataDir, 'small disk')
  // Where no small disk can be mounted, the rest of the test is left out.
  if (!mountSmallDisk(smallDisk, '70m')) return

  try {
    await setRecordingsDir(smallDisk)
    const opened = await openPageRecording(openPage().page, 'recording-1000000000005.webm')
    await appendPageRecording(opened.recordingId!, streams.webm.subarray(0, -1000))
    // This may not fit. The error is ignored, since the point is to use up the room.
    await appendFile(join(smallDisk, 'rubbish'), Buffer.alloc(69 * 1024 ** 2)).catch(() => {})
    const full = /^The disk is full/
    expect(await openPageRecording(openPage().page, 'recording-1000000000006.webm')).toMatchObject({ success: false, message: expect.stringMatching(full) })
    // Two pieces at once, because the one that waits has to learn of the full disk as well.
    const answers = await Promise.all([1, 2].map(() => appendPageRecording(opened.recordingId!, Buffer.alloc(4 * 1024 ** 2))))
    for (const answer of answers) expect(answer).toMatchObject({ success: false, message: expect.stringMatching(full) })
    // What arrived before the disk was full can still be finished, although nothing more can be
    // written.
    expect(await finishPageRecording(opened.recordingId!)).toMatchObject({ success: true })
    expect(probe(opened.path!).duration).toBeGreaterThan(7)
  } finally {
    await setRecordingsDir(folder)
  }
})

test('a film outlives its copy when the disk has no room for the end of that', async () => {
  const crowdedDisk = join(userDataDir, 'crowded disk')
  if (!mountSmallDisk(crowdedDisk, '1m')) return

  try {
    await setRecordingsDir(crowdedDisk)
    const path = join(crowdedDisk, 'recording-1000000000011-webcam.mp4')
    await writeFile(path, streams['reordered.mp4'])
    // The mark makes the repair take up this film, and its reordered pictures mean that it needs a
    // copy.
    await writeFile(`${path}.unfinished`, '')
    const { bavail, bsize } = await statfs(crowdedDisk)
    // Leaves one block less than the film's size. With a film of 100 blocks, 99 stay free, so the
    // copy gets nearly to its end before it fails.
    await writeFile(join(crowdedDisk, 'rubbish'), Buffer.alloc(bavail * bsize - streams['reordered.mp4'].length + bsize))
    await repairUnfinishedRecordings()
    // All 80 frames are still there: the film may only be replaced by a copy that is complete.
    expect(probe(path)).toMatchObject({ duration: 8, frames: 80 })
  } finally {
    // The setting outlives the test, also a failed one, and the small disk is no place for later
    // takes.
    await setRecordingsDir(folder)
  }
})
