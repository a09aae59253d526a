/*
 * Checks which old takes the clean-up deletes and which it leaves, working on real files in the
 * user data folder. A test lays out files with chosen ages through `put`, sometimes writes the
 * history of stored takes as well, runs `pruneRecordings` and compares what `files` still finds.
 * The last two tests run no clean-up: they check which camera film belongs to which recording.
 * Disk and `currentRecording` are reset before each test, but the clean-up's own set of takes of
 * this run is not. A path once handed to `pruneRecordings` is therefore kept by later clean-ups
 * too, so a test that expects a deletion needs another path.
 */
import { userDataDir } from '../../testing/own-user-data'
import { mkdir, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { currentRecording } from './current-recording'
import { loadRecordingProject } from './project-library'
import { pruneRecordings } from './prune-recordings'
import { addRecentProject } from './recent-projects'
import { deleteRecording } from './recording-library'
import { joinStrayWebcam, resolveRecordingSession } from './recording-session'
import { setRecordingsDir } from './recordings-folder'
import { noteTakeUses } from './take-uses'

const folder = join(userDataDir, 'recordings')
const elsewhere = join(userDataDir, 'Documents')
const history = join(userDataDir, 'stored-takes.json')
const at = (name: string) => join(folder, name)
/**
 * Thirteen digits, as the recorder's names have them: `take(1)` is `recording-1798838000001`. The
 * number only makes the name; how old a take seems is set apart from it, by `put` or the history.
 */
const take = (number: number) => `recording-${1_798_838_000_000 + number}`
const film = (number: number) => `${take(number)}.mp4`
/**
 * The order of the numbers matters, since the history lists takes oldest first and the clean-up
 * reads the last twenty keys as the newest. The time 0 never outweighs a file's own stamp.
 */
const storedLongAgo = (numbers: number[]) => Object.fromEntries(numbers.map((number) => [take(number), 0]))

/**
 * Fractions of a day give hours, as in `age / 24`, and a negative number gives a stamp in the
 * future. The stamp is set after writing, because writing would set it to the present.
 */
async function put(path: string, days = 0, content = 'x'): Promise<string> {
  const changed = new Date(Date.now() - days * 24 * 60 * 60 * 1000)
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
  await utimes(path, changed, changed)
  return path
}

/**
 * Notes about uses are left out because the clean-up may write them itself; other files beside a
 * take do count, so a forgotten one makes a test fail.
 */
const files = async () => (await readdir(folder)).filter((name) => name !== 'Projects' && !name.endsWith('.used-by.json')).sort()

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const each of [folder, elsewhere, history, join(userDataDir, 'recent-projects.json')]) await rm(each, { recursive: true, force: true })
  await mkdir(at('Projects'), { recursive: true })
  // The modules share this one object, so its fields are emptied in place; a video left open by
  // one test would count as needed in the next.
  Object.assign(currentRecording, { videoPath: null, session: null, projectPath: null })
})
afterEach(() => void vi.restoreAllMocks())

test('untouched takes go when they are older than two weeks or beyond the newest twenty, each with all its files', async () => {
  // Takes 100 down to 79, each an hour older than the one before. The newest twenty end at 81, so
  // 80 and 79 are surplus although both are less than a day old.
  for (let age = 0; age < 22; age++) await put(at(film(100 - age)), age / 24)
  const beside = ['.mp4.cursor.json', '.mic.wav', '.mic.wav.json', '.thumb.jpg', '-webcam.mp4', '.tavrix-session.json']
  // These files are brand-new, yet they go with take 79: only the stamp of the video decides.
  for (const ending of beside) await put(at(take(79) + ending))
  // What the editor keeps beside a take that was only looked at.
  await put(at(`${film(80)}.project.json`), 0, JSON.stringify({ videoPath: at(film(80)), edited: false, editor: {} }))
  // The second is a camera film without a video. Such a film never goes for being surplus, only
  // for its age, here 15 days against the limit of 14.
  const old = [film(1), `${take(2)}-webcam.mp4`]
  for (const name of old) await put(at(name), 15)
  await pruneRecordings()
  expect(await files()).toEqual(Array.from({ length: 20 }, (_each, age) => film(100 - age)).sort())
})

test('films of the user that are only called like recordings are no recordings', async () => {
  const own = ['recording-20240512.mp4', 'recording-7.mov', 'recording-7.mic.wav', 'Recording-1798838631903.MP4', 'recording-1798838631903 2.mp4', 'recording-17988386319031.mp4']
  // At 400 days each would go by its age, so nothing but the name keeps it.
  for (const name of own) await put(at(name), 400)
  await pruneRecordings()
  expect(await files()).toEqual([...own].sort())
  // In the application's own folder any video counts as a recording, whatever its name. Only in a
  // folder of the user can `deleteRecording` refuse these names, so the folder is changed here and
  // put back afterwards.
  await setRecordingsDir(elsewhere)
  try {
    for (const name of own) expect(await deleteRecording(await put(join(elsewhere, name)))).toMatchObject({ success: false })
  } finally {
    await setRecordingsDir(folder)
  }
})

const project = (videoPath: string, editor = {}) => JSON.stringify({ version: 1, videoPath, editor })
/**
 * The recent list is how the clean-up gets to know a project that lies outside the recordings
 * folder.
 */
const saveAfar = async (name: string, text: string) => addRecentProject(await put(join(elsewhere, name), 0, text))

/** Each leaves a reason to keep the old take `film(1)`, but for the first. */
const needs: Record<string, () => Promise<unknown>> = {
  // Opened here earlier, and another one is open now.
  'nobody needs it': () => loadRecordingProject(at(film(1))),
  'somebody has cut it': () => put(at(`${film(1)}.project.json`), 0, JSON.stringify({ videoPath: at(film(1)), edited: true })),
  'an earlier version does not say whether somebody has': () => put(at(`${film(1)}.project.json`), 0, project(at(film(1)))),
  'somebody has written its narration': () => put(at(`${film(1)}.narration.json`), 0, '{}'),
  'its edits cannot be read': () => put(at(`${film(1)}.project.json`), 0, '{'),
  'its note cannot be read': () => put(at(`${take(1)}.used-by.json`), 0, '{'),
  'a project lies beside it': () => put(at(`${take(1)}.tavrix`), 0, '{}'),
  'it is being recorded, or broke off': () => put(at(`${film(1)}.unfinished`)),
  'another Tavrix has it open': async () => {
    await loadRecordingProject(at(film(1)))
    // Loading has left the mark of this process, which alone keeps nothing, as the first case
    // shows. A copy with the number of the parent process makes it look as if another running
    // program had the take open.
    const mark = JSON.parse(await readFile(at(`${film(1)}.opened-by`), 'utf8'))
    // The process that has started this one runs as long.
    await writeFile(at(`${film(1)}.opened-by`), [mark, { ...mark, process: process.ppid, started: '' }].map((each) => `${JSON.stringify(each)}\n`).join(''))
  },
  'it is open in the editor': async () => void (currentRecording.videoPath = at(film(1))),
  'a project of the library names it': () => put(at('Projects/one.kestova'), 0, `\ufeff${project(`file://${at(film(1))}`)}`),
  'a project without an own ending names it': () => put(at('Projects/one.json'), 0, project(at(film(1)))),
  'a project has its narration': () => put(at('Projects/one.tavrix'), 0, project('/x.mp4', { audioRegions: [{ audioPath: at(`${take(1)}.mic.wav`) }] })),
  'a project has its camera': () => put(at('Projects/one.tavrix'), 0, project('/x.mp4', { webcam: { sourcePath: at(`${take(1)}-webcam.mp4`) } })),
  'the edits of another take end with it': () => put(at(`${film(2)}.project.json`), 0, project(at(film(2)), { introOutro: { outro: { videoPath: at(film(1)) } } })),
  'a project of another folder names it': () => saveAfar('far.tavrix', project(at(film(1)))),
  'a project still names the place where the recordings lay before': () => saveAfar('far.tavrix', project(`/media/disk/Videos/${film(1)}`)),
  'a project among the last, with sixteen newer ones': async () => {
    await saveAfar('far.tavrix', project(at(film(1))))
    // The list holds 16 projects, so the sixteenth newer one pushes `far.tavrix` out. Its uses are
    // noted before it is dropped, and from then on that note alone protects the take.
    for (let newer = 0; newer < 17; newer++) await saveAfar(`${newer}.tavrix`, project('/x.mp4'))
  },
  'a project that used it has been deleted': async () => {
    const path = await put(at('Projects/one.tavrix'))
    // The project file holds only `x`, so the use comes from the document handed over here. The
    // note outlives the project, which is removed next.
    await noteTakeUses(path, JSON.parse(project(at(film(1)))))
    await rm(path)
  },
  'a project cannot be read': () => put(at('Projects/one.tavrix'), 0, '{'),
  'a project may lie on a disk that is missing': () => addRecentProject('/media/no disk/far.tavrix'),
}
test.each(Object.keys(needs))('an old take stays unless nobody needs it: %s', async (need) => {
  // Thirty days is past the limit, so without a reason the take would go. Camera and narration are
  // there because some reasons name only one of them, and that must keep the whole take.
  await put(at(film(1)), 30)
  await put(at(`${take(1)}-webcam.mp4`), 30)
  await put(at(`${take(1)}.mic.wav`), 30)
  await needs[need]()
  await pruneRecordings()
  const kept = (await files()).filter((name) => name.endsWith('.mp4'))
  // The camera film comes first because a hyphen sorts before a dot.
  expect(kept).toEqual(need === 'nobody needs it' ? [] : [`${take(1)}-webcam.mp4`, film(1)])
})

test('a project on a missing disk holds up nothing once its takes are known', async () => {
  const disk = join(userDataDir, 'disk')
  for (const number of [1, 2]) await put(at(film(number)), 30)
  await addRecentProject(await put(join(disk, 'far.tavrix'), 0, project(at(film(1)))))
  // Without this note the missing project might need any recording and take 2 would stay as well.
  // With it, only take 1 is known to be needed.
  await noteTakeUses(join(disk, 'far.tavrix'), JSON.parse(project(at(film(1)))))
  await rename(disk, `${disk} away`)
  await pruneRecordings()
  expect(await files()).toEqual([film(1)])
})

test('a wrong clock deletes nothing: neither what this run has recorded nor what seems to come from the future', async () => {
  for (let number = 1; number <= 20; number++) await put(at(film(number)), -365)
  // The twenty films from the future are neither deleted nor counted, so these three are far from
  // being surplus.
  for (const number of [30, 31, 32]) await pruneRecordings(await put(at(film(number))))
  expect(await files()).toHaveLength(23)
  // The clock has been put right by more than two weeks.
  for (const number of [30, 31, 32]) await put(at(film(number)), 20)
  await pruneRecordings(await put(at(film(33))))
  expect(await files()).toHaveLength(24)
})

const days = (count: number) => Date.now() + count * 24 * 60 * 60 * 1000
// A jump is seen when the clock stands over an hour before the last clean-up or over seven days
// after it; age then counts from now at the earliest. So the rows with 2000 and with a month ahead
// give an age of 0. Steady for 5 days gives 5, which is within 14, while 15 is beyond it. In the
// last row the stored time of yesterday outweighs the file's stamp.
test.each([
  ['has always run steadily', { cleanedMs: days(-1) }, true],
  ['has been right again for more than two weeks', { cleanedMs: days(-1), steadySinceMs: days(-15) }, true],
  ['was put right a few days ago', { cleanedMs: days(-1), steadySinceMs: days(-5) }, false],
  ['was at 2000 until now', { cleanedMs: Date.UTC(2000, 0) }, false],
  ['was a month ahead until now', { cleanedMs: days(30) }, false],
  ['has stamped it otherwise than it was stored', { cleanedMs: days(-1), takes: { [take(1)]: days(-1) } }, false],
])('a take that seems old goes only by a clock that can be trusted: one that %s', async (_clock, noted, goes) => {
  await put(at(film(1)), 9000)
  await put(history, 0, JSON.stringify(noted))
  // The second clean-up follows at once and sees no jump itself, so it shows that the first one
  // has noted it.
  for (const number of [2, 3]) await pruneRecordings(await put(at(film(number))))
  expect(await files()).toEqual([1, 2, 3].slice(Number(goes)).map(film))
})

test('the newest twenty are those that were stored last, whatever the clock said', async () => {
  const numbers = Array.from({ length: 24 }, (_each, index) => 10 + index)
  for (const number of numbers) await put(at(film(number)), (40 - number) / 24)
  const [first, last] = [4, 5]
  for (const number of [first, last]) await put(at(film(number)), 9000)
  // The jump from 2000 rules out age, so only the count decides. By stamps the newest twenty are
  // 33 down to 14; the last twenty stored are 15 to 33 and 5. Whatever is in either group stays,
  // so 10 to 13 and 4 go.
  await put(history, 0, JSON.stringify({ takes: storedLongAgo([first, ...numbers, last]), cleanedMs: Date.UTC(2000, 0) }))
  await pruneRecordings()
  expect(await files()).toEqual([last, ...numbers.slice(-20)].map(film))
})

test('in a folder that others share, only takes that this user has stored count and go', async () => {
  await setRecordingsDir(elsewhere)
  try {
    const own = Array.from({ length: 21 }, (_each, index) => index + 1)
    for (const number of own) await put(join(elsewhere, film(number)), (40 - number) / 24)
    for (let others = 50; others < 75; others++) await put(join(elsewhere, film(others)), others === 50 ? 30 : 0)
    await put(history, 0, JSON.stringify({ takes: storedLongAgo(own) }))
    await pruneRecordings(await put(join(elsewhere, film(22))))
    const left = (await readdir(elsewhere)).sort()
    // This user has 22 takes here, of which 1 and 2 are surplus. The remaining 20 and the 25 of
    // others make 45, with take 50 among them although it is 30 days old.
    expect(left).toHaveLength(45)
    expect(left.slice(0, 2)).toEqual([film(3), film(4)])
  } finally {
    await setRecordingsDir(folder)
  }
})

test('a camera film goes with its own take only', async () => {
  const camera = `${take(1)}-webcam.mp4`
  for (const name of [film(1), camera, film(2), `${take(3)}-webcam.mp4`, film(4)]) await put(at(name))
  const link = (number: number, webcamFileName: string) => put(at(`${take(number)}.tavrix-session.json`), 0, JSON.stringify({ version: 2, webcamFileName }))
  await link(2, camera)
  // As earlier versions named them, by two moments.
  await link(4, `${take(3)}-webcam.mp4`)
  // Take 2 names the camera film of take 1, whose video exists, so that film stays. No video has
  // the name of take 3, so its camera film goes with take 4.
  for (const number of [2, 4]) expect(await deleteRecording(at(film(number)))).toEqual({ success: true })
  expect(await files()).toEqual([camera, film(1)].sort())
})

test('a camera film that broke off joins the recording that was begun with it, unless that has one', async () => {
  for (const [number, webcam] of [[1000, 1035], [20_000, 20_040], [60_000, 90_000]]) {
    await put(at(film(number)))
    await put(at(`${take(webcam)}-webcam.mp4`))
  }
  // This recording now has a camera film of its own name, so the one begun 40 ms later must not
  // replace it.
  await put(at(`${take(20_000)}-webcam.mp4`))
  for (const webcam of [1035, 20_040, 90_000]) await joinStrayWebcam(at(`${take(webcam)}-webcam.mp4`))
  // The offset is the difference between the two names, 1035 - 1000 = 35. The third pair lies 30
  // seconds apart, too far to belong together.
  expect(await resolveRecordingSession(at(film(1000)))).toMatchObject({ webcamPath: at(`${take(1035)}-webcam.mp4`), timeOffsetMs: 35 })
  expect(await resolveRecordingSession(at(film(20_000)))).toMatchObject({ webcamPath: at(`${take(20_000)}-webcam.mp4`) })
  expect(await resolveRecordingSession(at(film(60_000)))).toMatchObject({ webcamPath: null })
})
