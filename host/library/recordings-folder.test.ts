/*
 * Checks on real files how recordings and projects are found when their folder is chosen, moved,
 * unplugged or silent. Each test lays out files below the user-data or temporary folder, chooses
 * folders through setRecordingsDir, and then renames, removes or mounts over a folder that stands
 * for a disk. What the library answers is compared before and after. The order of steps matters: a
 * folder must be chosen and filled while it can be reached, because choosing it creates it and
 * demands that it is writable.
 */
import { eventually } from '../../testing/eventually'
import { userDataDir } from '../../testing/own-user-data'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, rename, rm, rmdir, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { mountSilentShare } from '../../testing/small-disk'
import { isAnswering } from '../storage/answering-disks'
import { deleteProject, listProjectFiles, loadRecordingProject, openProjectFileAtPath } from './project-library'
import { pruneRecordings } from './prune-recordings'
import { addRecentProject } from './recent-projects'
import { getRecordingUses, listRecordings } from './recording-library'
import { getRecordingsDir, setRecordingsDir } from './recordings-folder'
import { saveProjectFileNamed, saveRecordingProject } from './save-project'

/**
 * Different numbers give different takes: take(3) is recording-1798838000003, in the form of name
 * that the recorder gives its files.
 */
const take = (number: number) => `recording-${1_798_838_000_000 + number}`

/**
 * Hands the path back, so that a call can stand where a path is needed. The file is dated 1
 * February 2020, as months count from 0, and not to the moment of the run.
 */
async function put(path: string, content = 'x'): Promise<string> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
  await utimes(path, new Date(2020, 1), new Date(2020, 1))
  return path
}

/**
 * Sorted, as are the expected paths, so that the order of the listing plays no part.
 */
const listed = async () => (await listRecordings()).entries.map((entry) => entry.path).sort()

// Without void the hook would return the mock, a function, and vitest would call it as the cleanup
// after each test.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

test('a choice that cannot be read for a moment is not forgotten', async () => {
  // A folder in the place of the settings file makes reading fail with EISDIR. folders() then
  // drops its cached promise, so the second getRecordingsDir reads again; a kept failure would
  // reject once more.
  const settings = join(userDataDir, 'recordings-settings.json')
  await mkdir(settings)
  await expect(getRecordingsDir()).rejects.toThrow('EISDIR')
  await rmdir(settings)
  await mkdir(join(userDataDir, 'chosen'))
  // Written by hand, since setRecordingsDir would fill the cache itself and nothing would show
  // that the file is read again.
  await writeFile(settings, JSON.stringify({ recordingsDir: join(userDataDir, 'chosen') }))
  expect(await getRecordingsDir()).toBe(join(userDataDir, 'chosen'))
})

test('recordings and projects of all folders that were ever chosen are listed, and a folder out of reach is said to be', async () => {
  // Videos lies one level down, so that the folder around it can play the disk and be renamed as a
  // whole.
  const [first, second, third] = ['first', 'second', 'third'].map((name) => join(userDataDir, name, 'Videos'))
  const [takes, projects]: string[][] = [[], []]
  // Each choice pushes the one before it into the earlier folders: at the end third is the current
  // one, and second stands before first among the earlier.
  for (const [number, folder] of [join(userDataDir, 'recordings'), first, second, third].entries()) {
    await setRecordingsDir(folder)
    takes.push(await put(join(folder, `${take(number)}.mp4`)))
    projects.push(await put(join(folder, 'Projects', `${number}.tavrix`), '{}'))
  }
  const listedProjects = async () => (await listProjectFiles()).entries.map((entry) => entry.path).sort()
  expect(await listedProjects()).toEqual([...projects].sort())
  // The elements are evaluated in order: shift() takes project 0 out of the array, the deletion
  // ends, and then the list is read. From here on projects starts with the one of first, one place
  // ahead of takes.
  expect([await deleteProject(projects.shift()), await listedProjects()]).toEqual([{ success: true }, [...projects].sort()])
  expect(await listed()).toEqual([...takes].sort())
  expect(await listRecordings()).not.toHaveProperty('isUnreachable')

  // Lies in no recordings folder, so the list of recent projects is what leads to it. It must stay
  // listed while the disk is away.
  const afar = await put(join(userDataDir, 'Documents', 'afar.tavrix'), '{}')
  await addRecentProject(afar)
  const [disk, pulledOut] = [dirname(third), join(userDataDir, 'pulled out')]
  await rename(disk, pulledOut)
  // The place where a disk is mounted stays.
  await mkdir(disk)
  // A chosen folder is looked up with access and not created, so the empty mount point gives
  // ENOENT.
  await expect(getRecordingsDir()).rejects.toThrow('ENOENT:')
  expect(await listRecordings()).toMatchObject({ recordingsDir: third, isUnreachable: true })
  await rmdir(disk)
  expect(await listRecordings()).toMatchObject({ recordingsDir: third, isUnreachable: true })
  // Takes 0, 1 and 2 remain. In projects, already without number 0, the same reach is slice(0, 2):
  // those of first and second.
  expect(await listed()).toEqual(takes.slice(0, 3).sort())
  expect(await listedProjects()).toEqual([...projects.slice(0, 2), afar].sort())
  // Listing must not have created the folder again. With a Videos folder in it, the rename back
  // onto it would fail.
  expect(existsSync(disk)).toBe(false)
  await rename(pulledOut, disk)
  expect(await listed()).toEqual([...takes].sort())
})

test('the folder of the projects, chosen in place of the one around it, is taken for that one only where both are in use', async () => {
  const [ours, empty, others] = ['ours', 'empty', 'others'].map((name) => join(userDataDir, 'larger disk', name))
  for (const folder of [ours, empty]) await put(join(folder, `${take(6)}.mp4`))
  for (const folder of [ours, others]) await put(join(folder, 'Projects', 'Film.tavrix'), '{}')
  // Only ours has both a project inside and a take beside it, so its parent is taken. In empty the
  // Projects folder does not exist yet and reads as no entries; others has no take beside it.
  for (const [folder, taken] of [[ours, ours], [empty, join(empty, 'Projects')], [others, join(others, 'Projects')]]) {
    expect(await setRecordingsDir(join(folder, 'Projects'))).toBe(taken)
    expect(await getRecordingsDir()).toBe(taken)
  }
})

test('a recordings folder that has moved takes everything along: projects, cameras, sounds and edits', async () => {
  const [before, after] = ['DISK', 'DISK1'].map((name) => join(userDataDir, name, 'Videos'))
  const [video, webcam, sound, other] = [`${take(1)}.mp4`, `${take(1)}-webcam.mp4`, `${take(2)}.mic.wav`, `${take(3)}.mp4`]
  // The paths are absolute and point into the given folder, so document(after) is what
  // document(before) must turn into once the folder has moved.
  const document = (folder: string, videoPath = join(folder, video)) => ({
    version: 1, videoPath, editor: { webcam: { sourcePath: join(folder, webcam) }, audioRegions: [{ audioPath: join(folder, sound) }] },
  })
  await setRecordingsDir(before)
  for (const name of [video, webcam, sound, other, `${take(2)}.mp4`, `${take(4)}.mp4`]) await put(join(before, name))
  // As an earlier version has left it: without notes.
  await put(join(before, 'Projects', 'Film.tavrix'), JSON.stringify(document(before)))
  await addRecentProject(join(before, 'Projects', 'Film.tavrix'))
  // Take 3 gets edits that use the camera of take 1 and the sound of take 2. Nothing uses take 4.
  await saveRecordingProject(join(before, other), document(before, join(before, other)))
  await writeFile(join(userDataDir, 'stored-takes.json'), JSON.stringify({ takes: Object.fromEntries([1, 2, 3, 4].map((number) => [take(number), 0])) }))
  // The last note of what that uses; written later, it would make the folder anew.
  await eventually(() => readFile(join(before, `${take(2)}.used-by.json`)))
  await rename(dirname(before), dirname(after))
  await setRecordingsDir(after)

  await pruneRecordings()
  // Take 4 is gone, having neither edits nor a project that needs it. Take 3 stays, though no
  // other project uses it, because it has edits of its own.
  expect((await listed()).filter((path) => path.startsWith(after))).toEqual([video, `${take(2)}.mp4`, other].map((name) => join(after, name)))
  expect(await openProjectFileAtPath(join(after, 'Projects', 'Film.tavrix'))).toMatchObject({ success: true, project: document(after) })
  expect(await loadRecordingProject(join(after, other))).toMatchObject({ success: true, project: document(after, join(after, other)) })
  await eventually(async () => expect(await getRecordingUses(join(after, video))).toEqual({ success: true, names: ['Film', take(3)] }))
  expect(await getRecordingUses(join(after, `${take(2)}.mp4`))).toEqual({ success: true, names: ['Film', take(3)] })
  // The edits of a take do not count as a use of that same take.
  expect(await getRecordingUses(join(after, other))).toEqual({ success: true, names: [] })
  expect(JSON.parse(await readFile(join(after, `${take(1)}.used-by.json`), 'utf8')).projects).toContain(join(after, 'Projects', 'Film.tavrix'))
})

test('a recording whose edits have gone on upon a disk that is missing now opens with the older ones, and says so', async () => {
  const [disk, pulledOut] = ['external', 'external, pulled out'].map((name) => join(userDataDir, name))
  const video = await put(join(userDataDir, 'recordings', `${take(5)}.mp4`))
  await setRecordingsDir(join(disk, 'Videos'))
  const document = { version: 1, videoPath: video, editor: { notes: 1 } }
  await saveRecordingProject(video, document, null)
  const { path, projectId, revision } = await saveProjectFileNamed(document, 'Demo')
  // Goes into the project file on the disk alone; the copy beside the recording keeps notes: 1,
  // which is what the missing disk leaves to open.
  await saveProjectFileNamed({ ...document, projectId, editor: { notes: 4 } }, 'Demo', undefined, { path: path!, revision })
  await rename(disk, pulledOut)
  const older = { success: true, project: { editor: { notes: 1 } }, projectOutOfReach: 'Demo' }
  // Loaded twice, since the first answer must not make the second forget that Demo is out of
  // reach.
  expect([await loadRecordingProject(video), await loadRecordingProject(video)]).toMatchObject([older, older])
  await rename(pulledOut, disk)
  expect(await loadRecordingProject(video)).toMatchObject({ path, project: { editor: { notes: 4 } } })
  // With the disk present, a deleted project is simply gone and no longer reported as out of
  // reach.
  await rm(path!)
  expect(await loadRecordingProject(video)).not.toHaveProperty('projectOutOfReach')
})

// By themselves, and as the file managers of GNOME and KDE open them.
test.for(['fuse', 'fuse.gvfsd-fuse', 'fuse.kio-fuse'])('a share whose server has gone keeps nobody from what lies elsewhere: %s', async (kind, { skip }) => {
  const here = await put(join(userDataDir, 'recordings', `${take(9)}.mp4`))
  const near = await mkdtemp(join(tmpdir(), 'videos-'))
  onTestFinished(() => rm(near, { recursive: true }))
  const share = join(near, 'share')
  await mkdir(share)
  // Chosen and filled while it is still a plain folder; once the silent share is mounted over it,
  // these calls could not succeed.
  await setRecordingsDir(share)
  await addRecentProject(await put(join(share, 'Projects', 'Film.tavrix'), '{}'))
  if (!mountSilentShare(share, kind)) return skip()
  // The folder that the share lies in says nothing of it.
  expect(await isAnswering(near)).toBe(true)
  // The real timer is kept under its own name, or the stub would call itself. Waits shrink
  // fiftyfold: 5000 ms become 100 ms.
  const wait = setTimeout
  vi.stubGlobal('setTimeout', (run: () => void, ms: number, ...given: []) => wait(run, ms / 50, ...given))
  onTestFinished(() => void vi.unstubAllGlobals())
  // There are four threads for all files.
  for (let time = 0; time < 5; time++) {
    // Five rounds are one more than the threads, so a file call left hanging in each round would
    // block the last one.
    const [recordings, projects] = await Promise.all([listRecordings(), listProjectFiles()])
    expect(recordings).toMatchObject({ recordingsDir: share, isUnreachable: true })
    expect(recordings.entries.map(({ path }) => path)).toContain(here)
    expect(projects.success).toBe(true)
  }
  // The listings swallow this same rejection in allRecordingsDirs; whoever asks for the folder
  // itself must be told.
  await expect(getRecordingsDir()).rejects.toThrow('does not answer')
})
