/*
 * Runs the library and capture code on real folders where links, pipes or a huge file lie under
 * names that the application uses itself. Before each test `home` is made anew, with a settings
 * file, a one-second film and its project. `start` and `useFolder` then take that film through the
 * host's functions, and `expectNoWaiting` puts a limit on the time. What counts in the end is the
 * disk: whether `home` still holds the same names and bytes, and what has become of the links and
 * pipes in `folder`.
 */
import { userDataDir } from '../testing/own-user-data'
import { execFileSync, spawn } from 'node:child_process'
import { lstatSync, renameSync, symlinkSync } from 'node:fs'
import { lstat, mkdir, readdir, readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { setImmediate as oneMoment } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { writeShortVideo } from '../testing/short-video'
import type { Desktop, DesktopWindow } from '../desktop/desktop'
import { getCursorTelemetry, setCursorTelemetry } from './capture/cursor-telemetry'
import { rescueNarrations, storeMicrophoneSidecar } from './capture/microphone-side-track'
import { repairUnfinishedRecordings } from './capture/page-recordings'
import { completeBrokenOffTakes } from './capture/x11-capture'
import { getVideoAudioFallbackPaths } from './library/companion-audio'
import { filesInWork, isOpenElsewhere } from './library/files-in-work'
import { loadRecordingProject, openProjectFileAtPath } from './library/project-library'
import { getRecordingThumbnail, getRecordingUses, listRecordings } from './library/recording-library'
import { loadRecordingNotes, saveRecordingNotes } from './library/recording-notes'
import { setCurrentRecordingSession } from './library/recording-session'
import { setRecordingsDir } from './library/recordings-folder'
import { saveProjectFile, saveRecordingProject } from './library/save-project'
import { noteTakeUses } from './library/take-uses'
import { useDesktop } from './running-desktop'

const home = join(userDataDir, 'home')
const settings = join(home, 'settings.json')
/**
 * Links in here that begin with `../` lead into `home`, where a write that followed one would
 * show.
 */
const folder = join(home, 'Videos')
const take = 'recording-1700000000099'
const video = join(folder, `${take}.mp4`)
const project = join(folder, 'Tour.tavrix')
const document = { version: 1, videoPath: video, projectId: 'gift', editor: {} }
const page = {} as DesktopWindow

/** What Tavrix may put beside a take and its project. */
const besides = [
  ...['used-by.json', 'tavrix-session.json', 'thumb.jpg', 'recording-diagnostics.json', 'mic.wav', 'mic.wav.json', 'mic.webm.json', 'mic.source.webm.tmp', 'mic.source.webm.tmp.unfinished']
    .map((ending) => `${take}.${ending}`),
  ...['project.json', 'cursor.json', 'narration.json', 'opened-by', 'unfinished'].map((ending) => `${take}.mp4.${ending}`),
  'Tour.tavrix.preview.png',
]

beforeEach(async () => {
  // Spied on anew each time, since `restoreAllMocks` gives the console back after each test.
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useDesktop({ windows: () => [] } as unknown as Desktop)
  await rm(home, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  await setRecordingsDir(folder)
  await writeFile(settings, '{"theme":"dark"}')
  await writeShortVideo(video, 1)
  await writeFile(project, JSON.stringify(document))
})
afterEach(() => void vi.restoreAllMocks())

/** Far longer than anything here takes, also on a busy machine. */
const LONGEST_WAIT_MS = 120_000

/**
 * Runs in a process of its own, as a synchronous open that waits at a pipe would stop the timers
 * of the test's process too. On Linux, opening a pipe with `r+` never waits, as it is reader and
 * writer at once, and so frees whoever waits for the other end. It is repeated every 100 ms
 * because the work may go on to the next pipe.
 */
const letGo = `
  const { closeSync, lstatSync, openSync, readdirSync } = require('node:fs')
  const letGo = () => readdirSync('.').forEach((name) => lstatSync(name).isFIFO() && closeSync(openSync(name, 'r+')))
  setTimeout(() => setInterval(letGo, 100), ${LONGEST_WAIT_MS})`

/** Whoever waits at a pipe of the folder is let go in the end, or a fault would leave the test without an end as well. */
async function expectNoWaiting(work: () => Promise<void>): Promise<void> {
  // The script lists `.`, so it has to be started in the folder that holds the pipes.
  const rescue = spawn(process.execPath, ['-e', letGo], { cwd: folder })
  // Its interval would keep it running for good, also after a test that fails.
  onTestFinished(() => void rescue.kill())
  const startedMs = performance.now()
  await work()
  // Work that had to be let go ends as well, even without an error. Only the time gives it away:
  // it then takes more than 120,000 ms.
  expect(performance.now() - startedMs).toBeLessThan(LONGEST_WAIT_MS)
}

/** What is done to the folder when the application starts. */
async function start(): Promise<void> {
  await completeBrokenOffTakes()
  await repairUnfinishedRecordings()
  await rescueNarrations()
}

/** All that happens with a film of the folder: at the next start, in Home, while it is open, and as it is changed. */
async function useFolder(): Promise<void> {
  await start()
  // `toMatchObject` also compares the length of an array: the film has to be the only entry,
  // whatever lies beside it.
  expect((await listRecordings()).entries).toMatchObject([{ path: video }])
  expect(await getRecordingThumbnail(video)).toMatchObject({ success: true })
  expect(await getRecordingUses(video)).toMatchObject({ success: true })

  // Has to come before the saves, as `saveProjectFile` is given the revision that this answers.
  const opened = await openProjectFileAtPath(project)
  expect(opened).toMatchObject({ success: true, project: document })
  await noteTakeUses(project, document)
  expect(await loadRecordingProject(video)).not.toHaveProperty('error')
  for (const answer of [await getCursorTelemetry(video), await loadRecordingNotes(video), await getVideoAudioFallbackPaths(video)]) expect(answer.success).toBe(true)
  await isOpenElsewhere(video)

  const picture = `data:image/png;base64,${Buffer.from('picture').toString('base64')}`
  const narration = execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=duration=1', '-c:a', 'libopus', '-f', 'webm', '-'])
  // The set belongs to an imported module and outlives the test, so the film is taken out again
  // even if a check below fails.
  filesInWork.add(video)
  onTestFinished(() => void filesInWork.delete(video))
  // The calls run one after another while the array is built, and the answers are looked at only
  // after the last. An answer without success therefore doesn't keep the later calls from meeting
  // their links and pipes.
  for (const answer of [
    await saveProjectFile(page, document, '', project, picture, { revision: opened.revision, quietly: true }),
    await saveRecordingProject(video, document, null),
    await saveRecordingNotes(video, { script: 'Hello' }),
    await setCursorTelemetry(video, [{ timeMs: 0, cx: 0.5, cy: 0.5 }]),
    await storeMicrophoneSidecar(narration, video, { startDelayMs: 100 }),
  ]) expect(answer).toMatchObject({ success: true })
  await setCurrentRecordingSession({ videoPath: video, hideOverlayCursorByDefault: true })
}

// The three show a fault in different ways: a write through the first link changes
// `settings.json`, one through the second creates `.bash_profile` in `home`, and a plain open of a
// pipe waits.
test.each([
  ['links to a file of the user', (path: string) => symlink(relative(folder, settings), path)],
  ['links to where the user has no file yet', (path: string) => symlink('../.bash_profile', path)],
  ['pipes', async (path: string) => void execFileSync('mkfifo', [path])],
])('%s beside a film change nothing but its folder, and hold up nobody', async (_what, put) => {
  // Each name is taken before any of the code runs, so that its first read or write there already
  // meets the link or pipe.
  for (const name of besides) await put(join(folder, name))
  await expectNoWaiting(useFolder)
  expect([(await readdir(home)).sort(), await readFile(settings, 'utf8')]).toEqual([['Videos', 'settings.json'], '{"theme":"dark"}'])
  // `lstat` looks at the link itself, not at what it leads to. A name may be gone or be a regular
  // file by now, but a link or pipe still in place fails the test.
  const left = await Promise.all(besides.map((name) => lstat(join(folder, name)).catch(() => null)))
  expect(left.filter((status) => status && !status.isFile())).toEqual([])
})

test('whoever shares the folder gets no other file written over by a link that he puts in a project’s place as soon as it is saved', async () => {
  const opened = await openProjectFileAtPath(project)
  let revision = opened.success ? opened.revision : null
  let isShared = true
  const swapping = (async () => {
    // Runs up to its first `await` at once, so `known` is the inode from before the first save.
    // Another inode means that a new file has taken the project's place. After a swap `known`
    // becomes that of the link, or the loop would answer its own work. `oneMoment` lets the saves
    // go on between two looks.
    for (let known = lstatSync(project).ino; isShared; await oneMoment()) {
      const { ino } = lstatSync(project)
      if (ino === known) continue
      // `symlink` fails where a name is taken. Made under another name and then renamed, the link
      // replaces the project in one step, and the path is never empty.
      symlinkSync('../settings.json', join(folder, 'link'))
      renameSync(join(folder, 'link'), project)
      known = lstatSync(project).ino
    }
  })()
  for (const editor of [{ padding: 1 }, { padding: 2 }, { padding: 3 }]) {
    const answer = await saveProjectFile(page, { ...document, editor }, '', project, undefined, { revision, quietly: true })
    expect(answer).toMatchObject({ success: true })
    // Each save hands in what the one before it answered, although a link may have taken the
    // file's place since.
    revision = answer.revision
  }
  // Lowered before the wait, or the loop would never end.
  isShared = false
  await swapping
  expect(await readFile(settings, 'utf8')).toBe('{"theme":"dark"}')
  expect((await readdir(folder)).filter((name) => name.includes('changed elsewhere'))).toEqual([])
})

test('a mark of gigabytes is not read, and hides no recording from Home', async () => {
  const mark = `${video}.unfinished`
  await writeFile(mark, '')
  // Lengthens the empty file to 3,000,000,000 bytes, which take up next to no room on file systems
  // that leave holes. `readMark` takes at most 262,144 of them.
  await truncate(mark, 3e9)
  expect((await listRecordings()).entries).toMatchObject([{ path: video }])
})

test('a start mends no film of the user to which somebody has put a link, and waits for no pipe that is called like a recording', async () => {
  const film = join(home, 'holiday.mp4')
  // With an empty `moov` and its frames in fragments, the film is laid out like one that is still
  // being written. Together with the `.unfinished` mark beside the link, that gives a start a
  // reason to mend it.
  await writeShortVideo(film, 2, ['-bf', '0', '-movflags', 'frag_keyframe+empty_moov+default_base_moof'])
  const before = await readFile(film)
  await symlink(film, join(folder, 'recording-1700000000098.mp4'))
  await writeFile(join(folder, 'recording-1700000000098.mp4.unfinished'), '')
  execFileSync('mkfifo', [join(folder, 'recording-1700000000097.mp4')])
  await expectNoWaiting(start)
  // Compares all bytes, as a mended film might still play and look the same.
  expect(await readFile(film)).toEqual(before)
})
