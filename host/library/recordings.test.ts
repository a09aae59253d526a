/*
 * Exercises the recording library against real files under `userDataDir`: storing takes, reopening
 * them, listing and picturing them, and deleting them with what belongs to them. The storage of
 * cursor telemetry is replaced by a list of paths, and the desktop by one without windows. Before
 * each test the default folder is emptied and the fields of the shared `currentRecording` are set
 * to null, while the sample video and other files directly in `userDataDir` stay. A typical test
 * lays out takes, calls the library, then compares both the answer and the names left on disk.
 * Tests share one folder and one current recording, so they must run one after another.
 */
import { userDataDir } from '../../testing/own-user-data'
import { copyFile, mkdir, readdir, readFile, rm, stat, symlink, truncate, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeShortVideo } from '../../testing/short-video'
import type { Desktop } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import { currentRecording } from './current-recording'
import { openProjectFileAtPath } from './project-library'
import { storeRecordedVideo } from '../capture/page-recordings'
import {
  deleteRecording, deleteRecordingFile, getRecordedVideoPath, getRecordingThumbnail, listRecordings,
} from './recording-library'
import { setCurrentRecordingSession, setCurrentVideoPath } from './recording-session'
import { setRecordingsDir } from './recordings-folder'
import { requireNamedVideo } from './side-files'
import { validateRecording } from '../media/recording-validation'

/**
 * `vi.mock` is lifted above the imports, so whatever its factory uses has to be lifted as well; an
 * ordinary constant would not be initialised yet.
 */
const telemetry = vi.hoisted(() => ({ storedBeside: [] as string[] }))
vi.mock('../capture/cursor-telemetry', () => ({
  persistPendingCursorTelemetry: async (path: string) => void telemetry.storedBeside.push(path),
}))

const defaultFolder = join(userDataDir, 'recordings')
const sample = join(userDataDir, 'sample.mp4')
const at = (name: string) => join(defaultFolder, name)
const namesIn = async (folder: string) => (await readdir(folder)).sort()
/**
 * Reckoned from the moment of the call, so ages hold between files of one test and are not fixed
 * dates.
 */
const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60 * 1000)

/**
 * Copies the ready sample, which is much cheaper than encoding a film per take. The folder must
 * exist already. A larger `age` sets the modification time further back, which is what gives the
 * listing test a known order.
 */
async function makeTake(name: string, age = 0, folder = defaultFolder): Promise<string> {
  const path = join(folder, name)
  await copyFile(sample, path)
  await utimes(path, daysAgo(age), daysAgo(age))
  return path
}

beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // The cast lets a desktop with nothing but `windows` pass; code under test that reaches for
  // another part of it, such as dialogs, fails here.
  useDesktop({ windows: () => [] } as unknown as Desktop)
  await rm(defaultFolder, { recursive: true, force: true })
  await rm(join(userDataDir, 'recent-projects.json'), { force: true })
  await mkdir(join(defaultFolder, 'Projects'), { recursive: true })
  // The sample lies outside the folder emptied above, so it is encoded for the first test that
  // finds it missing and reused afterwards.
  if (!(await stat(sample).catch(() => null))) await writeShortVideo(sample)
  // Fills the existing object instead of replacing it, because the modules under test hold the
  // same one.
  Object.assign(currentRecording, { videoPath: null, session: null, projectPath: null })
  // Emptied in place, since the mock keeps pushing to this very array.
  telemetry.storedBeside.length = 0
})
afterEach(() => void vi.restoreAllMocks())

test('tells what is wrong with a recording that cannot be played', async () => {
  await writeFile(at('empty.mp4'), '')
  await writeFile(at('short.mp4'), Buffer.alloc(1023))
  // At 5000 bytes the file gets past the complaint about size, so that its content is what is
  // refused.
  await writeFile(at('noise.mp4'), Buffer.alloc(5000, 'noise'))
  // Maps just the audio of the second input, which leaves a well-formed file with sound and no
  // picture.
  await writeShortVideo(at('sound.mp4'), 1, ['-f', 'lavfi', '-i', 'sine=duration=1', '-map', '1:a'])
  // Written as a live stream, the WebM carries no duration in its header, though its frames can be
  // played.
  await writeShortVideo(at('endless.webm'), 1, ['-c:v', 'libvpx', '-live', '1'])
  for (const [path, problem] of [
    [defaultFolder, /^Recorded output is not a file: /],
    [at('empty.mp4'), /^Recorded output is empty: /],
    [at('short.mp4'), /^Recorded output is too small to contain playable video \(1023 bytes\): /],
    [at('noise.mp4'), /Invalid data/],
    [at('sound.mp4'), /matches no streams/],
    [at('endless.webm'), /^Recorded output has an invalid duration: /],
  ] as const) {
    // The second argument of `expect` names the path in a failure, which tells the cases of the
    // loop apart.
    await expect(validateRecording(path), path).rejects.toThrow(problem)
  }
})

test('a stored recording becomes the current one, in whichever order its webcam file arrives', async () => {
  const { size } = await stat(sample)
  for (const webcamFirst of [true, false]) {
    // An open project is set first, so that the null expected below shows that storing a new take
    // lets go of it.
    currentRecording.projectPath = '/open.tavrix'
    telemetry.storedBeside.length = 0
    // Each order gets its own stamp, so the second round cannot pass on files that the first one
    // left behind.
    const stamp = webcamFirst ? 1_000_000_001_000 : 1_000_000_002_000
    const names = [`recording-${stamp}-webcam.mp4`, `recording-${stamp}.mp4`]
    for (const name of webcamFirst ? names : names.reverse()) {
      // The folder in the given name must be dropped: `../elsewhere/recording-1000000001000.mp4`
      // ends up as `recording-1000000001000.mp4` in the recordings folder.
      expect(await storeRecordedVideo(await readFile(sample), `../elsewhere/${name}`)).toEqual({
        success: true, path: at(name), message: `Video stored successfully (${size} bytes, 1.50s)`,
      })
    }
    expect(currentRecording).toMatchObject({ videoPath: at(`recording-${stamp}.mp4`), projectPath: null })
    // One entry after two stored files: telemetry goes with the screen video and not with the
    // webcam.
    expect(telemetry.storedBeside).toEqual([at(`recording-${stamp}.mp4`)])
  }
  expect(await storeRecordedVideo(Buffer.alloc(10), 'recording-1000000003000.mp4'))
    .toMatchObject({ success: false, message: 'Failed to store video', error: expect.stringMatching(/too small/) })
})

test('a camera that is stored late joins its own take, not the one that the user edits by now', async () => {
  const take = await makeTake('recording-1000000001800.mp4')
  const webcamPath = await makeTake('recording-1000000001800-webcam.mp4')
  const next = await makeTake('recording-1000000001900.mp4')
  await setCurrentVideoPath(next)
  currentRecording.projectPath = at('Projects/next.tavrix')
  // The session names `take` while `next` is open. It must reach the disk beside `take` without
  // touching what is current; reopening `take` below then finds the camera and its 12 ms.
  await setCurrentRecordingSession({ videoPath: take, webcamPath, timeOffsetMs: 12 }, { preserveProjectPath: true })
  expect(currentRecording).toMatchObject({ videoPath: next, session: { videoPath: next }, projectPath: at('Projects/next.tavrix') })
  expect(await setCurrentVideoPath(take)).toMatchObject({ webcamPath, timeOffsetMs: 12 })
  for (const path of [take, next]) await deleteRecording(path)
})

test('files are stored beside recordings of the library and opened videos, not beside any that a page names', async () => {
  const foreign = join(userDataDir, 'foreign.mp4')
  await copyFile(sample, foreign)
  // Through this link a path can begin with the recordings folder and still lead out of it, so
  // comparing the beginning of the path is not enough.
  await symlink(userDataDir, at('way out'))
  for (const video of [foreign, `file://${foreign}`, at('way out/foreign.mp4'), at('../foreign.mp4')]) {
    await expect(requireNamedVideo(video), video).rejects.toThrow('Nothing is stored beside')
  }
  // Being the current video does not suffice: the cursor option would normally be kept in a side
  // file, and none may appear beside this one.
  await setCurrentVideoPath(foreign, { hideOverlayCursorByDefault: true })
  expect(await namesIn(userDataDir)).not.toContain('foreign.tavrix-session.json')

  await makeTake('recording-1000000001650.mp4')
  await requireNamedVideo(at('recording-1000000001650.mp4'))
  await writeFile(at('Projects/foreign.tavrix'), JSON.stringify({ version: 1, videoPath: foreign, editor: {} }))
  // Opening a project that names the film is what changes the answer: the same path was refused
  // above and is accepted on the next line.
  await openProjectFileAtPath(at('Projects/foreign.tavrix'))
  await requireNamedVideo(foreign)
})

test('deleting a take removes everything of its own and nothing else', async () => {
  const take = await makeTake('recording-1000000001700.mp4')
  // Its stamp differs from the take's by 12, so the name alone does not tie them; the session set
  // next does.
  const webcam = await makeTake('recording-1000000001712-webcam.mp4')
  await setCurrentRecordingSession({ videoPath: take, webcamPath: webcam, timeOffsetMs: 12 })
  // Makes a thumbnail, so that the exact list of names below also proves its removal.
  await getRecordingThumbnail(take)
  const own = [
    'recording-1000000001700.mp4.cursor.json', 'recording-1000000001700.mp4.project.json', 'recording-1000000001700.recording-diagnostics.json',
    'recording-1000000001700.mic.wav', 'recording-1000000001700.mic.wav.json', 'recording-1000000001700.mic.source.webm', 'recording-1000000001700.system.m4a',
  ]
  // Near misses that have to stay: a project saved under the take's own stem with its picture, a
  // copy whose name begins alike, and a webcam whose stamp is one higher than the deleted one's.
  const others = [
    'recording-1000000001700.tavrix', 'recording-1000000001700.tavrix.preview.png', 'recording-1000000017001.mp4', 'recording-1000000017001.mp4.cursor.json',
    'recording-1000000001713-webcam.mp4', 'recording-1000000001700 copy.mp4', 'notes.txt',
  ]
  for (const name of [...own, ...others]) await writeFile(at(name), 'x')
  expect(await deleteRecording(take)).toEqual({ success: true })
  expect(await namesIn(defaultFolder)).toEqual([...others, 'Projects'].sort())
  expect(currentRecording).toMatchObject({ videoPath: null, session: null })
  expect(await deleteRecording(take)).toEqual({ success: false, error: 'File not found' })

  // Two films of one name share what lies beside them, until one is left.
  await makeTake('film.mp4')
  await makeTake('film.webm')
  // The sound is named after the stem `film`, which both films share, while each cursor file
  // carries the full name with its extension and so belongs to one film.
  for (const name of ['film.mic.wav', 'film.mp4.cursor.json', 'film.webm.cursor.json']) await writeFile(at(name), 'x')
  await deleteRecording(at('film.mp4'))
  expect((await namesIn(defaultFolder)).filter((name) => name.startsWith('film'))).toEqual(['film.mic.wav', 'film.webm', 'film.webm.cursor.json'])

  await writeFile(at('recording-1000000000001.txt'), 'x')
  // The refusal differs from the "File not found" of a deleted take: these are outside the folder,
  // no videos, a webcam without its take, or no path at all.
  for (const path of [join(userDataDir, 'sample.mp4'), at('notes.txt'), at('recording-1000000000001.txt'), at('recording-1000000001713-webcam.mp4'), '', null]) {
    expect(await deleteRecording(path), String(path)).toEqual({ success: false, error: 'Not a deletable recording' })
  }
  // This call goes by the generated name, so `film.webm` is refused here although
  // `deleteRecording` takes such names. In return it accepts the lone webcam file below, which the
  // other call refused.
  for (const path of [at('film.webm'), at('recording-1000000000001.txt'), sample, null]) {
    expect(await deleteRecordingFile(path)).toEqual({ success: false, error: 'Only auto-generated recordings can be deleted' })
  }
  expect(await deleteRecordingFile(at('recording-1000000001713-webcam.mp4'))).toEqual({ success: true })
})

test('lists and pictures recordings of the chosen folder and the default one', async () => {
  // The percent sign and the space must come through listing and picturing unchanged; the
  // thumbnail path expected below contains both.
  const chosen = join(userDataDir, '100% chosen')
  // A setting that was there before, to show at the end that choosing a folder adds to the file
  // and does not replace it.
  await writeFile(join(userDataDir, 'recordings-settings.json'), JSON.stringify({ microphoneEnabled: true }))
  await makeTake('demo.mp4', 3)
  await makeTake('recording-1000000000010.webm', 2)
  await makeTake('recording-1000000000010-webcam.mp4', 2)
  await writeFile(at('recording-1000000000011.mp4'), '')
  await writeFile(at('recording-1000000000012.tmp.mp4'), 'x')
  // The test does not create the chosen folder, so it must exist once this returns, or the copies
  // below fail.
  await setRecordingsDir(chosen)
  try {
    await makeTake('recording-1000000000020.mp4', 1, chosen)
    await makeTake('my holiday.mp4', 1, chosen)
    const listed = await listRecordings()
    expect(listed).toMatchObject({ success: true, recordingsDir: chosen })
    // Newest first across both folders, at 1, 2 and 3 days. Webcam, empty and temporary files are
    // left out, and so is `my holiday.mp4`: a free name counts in the default folder, as
    // `demo.mp4` shows, but not in a chosen one.
    expect(listed.entries.map((entry) => entry.name)).toEqual(['recording-1000000000020.mp4', 'recording-1000000000010.webm', 'demo.mp4'])
    expect(listed.entries[0]).toMatchObject({ path: join(chosen, 'recording-1000000000020.mp4'), sizeBytes: (await stat(sample)).size })

    // Two requests at once for one picture must not disturb each other; the folder's names below
    // also show that no half-made file remains.
    const [one, other] = await Promise.all([1, 2].map(() => getRecordingThumbnail(join(chosen, 'recording-1000000000020.mp4'))))
    expect(one).toEqual({ success: true, thumbnailPath: join(chosen, 'recording-1000000000020.thumb.jpg') })
    expect(other).toEqual(one)
    // A JPEG begins with these two bytes, so the thumbnail is a real picture and not just a file
    // of that name.
    expect((await readFile(one.thumbnailPath!)).subarray(0, 2)).toEqual(Buffer.of(0xff, 0xd8))
    expect(await getRecordingThumbnail(join(chosen, 'my holiday.mp4'))).toEqual({ success: false })
    expect(await namesIn(chosen)).toEqual(['my holiday.mp4', 'recording-1000000000020.mp4', 'recording-1000000000020.thumb.jpg'])

    expect(await getRecordedVideoPath()).toEqual({ success: true, path: join(chosen, 'recording-1000000000020.mp4') })
    // At 500 bytes the newest take is no longer usable, and the answer is a failure even though
    // older takes still lie in the default folder.
    await truncate(join(chosen, 'recording-1000000000020.mp4'), 500)
    expect(await getRecordedVideoPath()).toEqual({ success: false, message: 'No usable recorded video found' })
    expect(JSON.parse(await readFile(join(userDataDir, 'recordings-settings.json'), 'utf8')))
      .toEqual({ microphoneEnabled: true, recordingsDir: chosen })
  } finally {
    // The chosen folder outlives the test and `beforeEach` does not reset it, so it is put back
    // even when an expectation fails.
    await setRecordingsDir(defaultFolder)
  }
})

test('a reopened recording finds its webcam, its offset and how its cursor was recorded', async () => {
  const video = await makeTake('recording-1000000000001.mp4')
  const webcam = await makeTake('recording-1000000000007-webcam.mp4')
  const sideFile = at('recording-1000000000001.tavrix-session.json')
  // Setting the path builds the session anew, so what comes back was found on disk and not left
  // over in memory.
  const reopened = async (path = video) => {
    await setCurrentVideoPath(path)
    return currentRecording.session
  }
  // The offset is kept in whole milliseconds: 40.4 comes back as 40.
  await setCurrentRecordingSession({ videoPath: video, webcamPath: webcam, timeOffsetMs: 40.4, nativeCaptureUnavailable: true })
  expect(await reopened()).toEqual({
    videoPath: video, webcamPath: webcam, timeOffsetMs: 40, hideOverlayCursorByDefault: false, nativeCaptureUnavailable: true,
  })
  // A setter that says nothing of the cursor changes nothing about it; without a webcam the side file still tells it.
  await setCurrentRecordingSession({ videoPath: video, webcamPath: null })
  expect(await reopened()).toMatchObject({ webcamPath: null, timeOffsetMs: 0, nativeCaptureUnavailable: true })
  // With no webcam and no cursor remark left to tell, the side file goes away altogether.
  await setCurrentVideoPath(video, { nativeCaptureUnavailable: false })
  expect(await stat(sideFile).catch(() => null)).toBeNull()

  // Earlier versions, later versions, and none.
  await writeFile(sideFile, JSON.stringify({ version: 1, webcamFileName: ' recording-1000000000007-webcam.mp4 ', timeOffsetMs: 3 }))
  expect(await reopened()).toMatchObject({ webcamPath: webcam, timeOffsetMs: 3 })
  await makeTake('recording-1000000000001-webcam.webm')
  // A version this code does not know is not believed: the webcam it names is passed over for the
  // one that shares the video's stamp, with offset 0.
  await writeFile(sideFile, JSON.stringify({ version: 3, webcamFileName: 'recording-1000000000007-webcam.mp4' }))
  expect(await reopened()).toMatchObject({ webcamPath: at('recording-1000000000001-webcam.webm'), timeOffsetMs: 0 })
  // Footage from elsewhere stands in the edits; here the recording's own camera stays known, and how far it runs behind.
  const own = at('recording-1000000000001-webcam.webm')
  await setCurrentRecordingSession({ videoPath: video, webcamPath: own, timeOffsetMs: 75 })
  await setCurrentRecordingSession({ videoPath: video, webcamPath: '/elsewhere/me.mp4', timeOffsetMs: 0 })
  expect(await reopened()).toMatchObject({ webcamPath: own, timeOffsetMs: 75 })
  // Taken from the video by the user, it is not found again by its name.
  await setCurrentRecordingSession({ videoPath: video, webcamPath: null, nativeCaptureUnavailable: false })
  expect(await reopened()).toMatchObject({ webcamPath: null })
  // The null is written down on purpose, because the matching webcam file still lies in the folder
  // and would otherwise be found by its name. The 75 ms stay on record.
  expect(JSON.parse(await readFile(sideFile, 'utf8'))).toMatchObject({ webcamFileName: null, timeOffsetMs: 75 })
  // Opened as a video itself, a webcam file gets no webcam of its own.
  expect(await reopened(webcam)).toMatchObject({ webcamPath: null })
})
