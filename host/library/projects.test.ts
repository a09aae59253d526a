/*
 * Runs the saving, opening, listing and deleting of projects, and the edits and narration beside
 * recordings, on real files in the user-data folder of the tests. Only the desktop is replaced, by
 * an object whose dialogs answer with `dialogAnswer`; save dialogs are also collected in `asked`.
 * Before each test the projects folder, the recent projects, the edits beside `video` and the
 * current recording are reset. Other files and folders stay, which is why most tests make folders
 * with names of their own or remove what would disturb the next.
 */
import { userDataDir } from '../../testing/own-user-data'
import { execFileSync } from 'node:child_process'
import { link, mkdir, readdir, readFile, readlink, rename, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Desktop, DesktopWindow, SaveDialog } from '../../desktop/desktop'
import { mountDiskIgnoringCapitals, mountSmallDisk } from '../../testing/small-disk'
import { useDesktop } from '../running-desktop'
import { approveMediaFile, approveMediaPath, isReadableMediaPath, isServableMediaPath } from '../media/approved-media'
import { getVideoAudioFallbackPaths } from './companion-audio'
import { currentRecording } from './current-recording'
import { openAudioFilePicker, openVideoFilePicker } from './media-pickers'
import {
  deleteProject, listProjectFiles, loadCurrentProjectFile, loadProjectFile, loadRecordingProject, openProjectFileAtPath,
} from './project-library'
import { readRecentProjects } from './recent-projects'
import { setRecordingsDir } from './recordings-folder'
import { deleteRecording } from './recording-library'
import { loadRecordingNotes, saveRecordingNotes } from './recording-notes'
import { setCurrentVideoPath } from './recording-session'
import { sanitizeProjectName, saveProjectFile, saveProjectFileNamed, saveRecordingProject } from './save-project'

const projects = join(userDataDir, 'recordings', 'Projects')
const at = (name: string) => join(projects, name)
const video = join(userDataDir, 'take.mp4')
const png = `data:image/png;base64,${Buffer.from('picture').toString('base64')}`
/**
 * The least that opens as a project. Given fields replace whole values, so an `editor` is not
 * merged with the empty one, and a field set to undefined is missing from the JSON.
 */
const film = (fields: object = {}) => ({ version: 1, videoPath: video, editor: {}, ...fields })
const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'))

const page = {} as DesktopWindow
let dialogAnswer: string | null = null
/**
 * Its length shows whether a save went ahead by itself or asked the user.
 */
const asked: SaveDialog[] = []

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useDesktop({
    windows: () => [],
    dialogs: {
      save: async (dialog: SaveDialog) => (asked.push(dialog), dialogAnswer),
      // Null stays null, as when the user closes the dialog; a path comes back in a list, because
      // `open` answers with several.
      open: async () => dialogAnswer && [dialogAnswer],
    },
  } as unknown as Desktop)
  // Emptied in place, since the dialog above adds to this very array.
  asked.length = 0
  // Lives in the module and would otherwise carry the open project of one test into the next.
  Object.assign(currentRecording, { videoPath: null, session: null, projectPath: null })
  await rm(projects, { recursive: true, force: true })
  await rm(join(userDataDir, 'recent-projects.json'), { force: true })
  // Recursive, because one test puts a folder where this file belongs.
  await rm(`${video}.project.json`, { recursive: true, force: true })
  await mkdir(projects, { recursive: true })
  await writeFile(video, 'video')
  approveMediaPath(video)
})

test('a typed name becomes a file name', () => {
  // The project ending goes whatever its capitals, forbidden characters are dropped, blanks shrink
  // to one, and dots at the end fall away. `../up` becomes `..up`: without its slash it cannot
  // lead out of the folder. Where nothing is left, or no text was given, the answer is null.
  for (const [typed, name] of [
    ['Demo: part 1.TAVRIX', 'Demo part 1'], ['  a \t b... ', 'a b'], ['x.kestova', 'x.kestova'], ['../up', '..up'],
    ['<>:"/\\|?*', null], ['..', null], ['', null], [7, null],
  ]) expect(sanitizeProjectName(typed)).toBe(name)
})

test('a first name makes a project of the projects folder; another name moves it, where it lies', async () => {
  // The ending was typed along and must not appear twice. The document has no id yet, so this save
  // gives it one, which the file has to hold as well.
  const first = await saveProjectFileNamed(film(), 'One.tavrix', png)
  expect(first).toMatchObject({ success: true, path: at('One.tavrix'), projectId: expect.stringMatching(/^[0-9a-f-]{36}$/), message: 'Project saved successfully' })
  expect(await readFile(at('One.tavrix'), 'utf8')).toBe(JSON.stringify(film({ projectId: first.projectId }), null, 2))
  const project = await readJson(at('One.tavrix'))

  // The last argument says which file the page has open and what it last read or wrote there. With
  // it, a new name moves that file instead of making a second one.
  const second = await saveProjectFileNamed(project, 'Two', undefined, { path: at('One.tavrix'), revision: first.revision })
  expect(second).toMatchObject({ success: true, path: at('Two.tavrix'), projectId: first.projectId })
  // No picture came with the second save, so the preview found here is the one of the first, moved
  // along with its project.
  expect((await readdir(projects)).sort()).toEqual(['Two.tavrix', 'Two.tavrix.preview.png'])
  expect(await readRecentProjects()).toEqual([at('Two.tavrix')])
  expect(currentRecording.projectPath).toBe(at('Two.tavrix'))

  const offers = join(userDataDir, 'Offers')
  await mkdir(offers)
  await writeFile(join(offers, 'Offer.lumenfold'), JSON.stringify(film({ projectId: 'offer' })))
  const { revision } = await openProjectFileAtPath(join(offers, 'Offer.lumenfold'))
  // A project outside the projects folder stays in its own folder. It gets the present ending, and
  // the file with the old one is gone.
  expect(await saveProjectFileNamed(film({ projectId: 'offer' }), 'Offer May', undefined, { path: join(offers, 'Offer.lumenfold'), revision }))
    .toMatchObject({ success: true, path: join(offers, 'Offer May.tavrix') })
  expect(await readdir(offers)).toEqual(['Offer May.tavrix'])
})

test('a name that another file has is refused, whatever that holds', async () => {
  const { revision } = await saveProjectFileNamed(film({ projectId: 'p' }), 'Open')
  const open = { path: at('Open.tavrix'), revision }
  // Even the same project id does not make it the open file: this copy holds other edits, which
  // would be lost.
  await writeFile(at('Copy.tavrix'), JSON.stringify(film({ projectId: 'p', editor: { showCursor: false } })))
  await writeFile(at('Other.tavrix'), JSON.stringify(film({ projectId: 'other' })))
  await writeFile(at('Broken.tavrix'), '{')
  const before = await readdir(projects)
  // The last name has only 80 characters but 240 bytes in UTF-8. With `.tavrix` that makes 247,
  // and with the ending of the preview 259, where many file systems allow 255.
  for (const [name, message] of [
    ...['Copy', 'Other', 'Broken'].map((name) => [name, 'A different project already uses this name']),
    ['?', 'Project name is required'], ['न'.repeat(80), 'This name is too long. Choose a shorter one.'],
  ]) {
    // Tried as a new name for the open project and as a first name, since both must refuse alike.
    for (const from of [open, undefined]) expect(await saveProjectFileNamed(film({ projectId: 'p' }), name, png, from)).toEqual({ success: false, message })
  }
  // Compares the whole folder, so that neither a preview nor a half-written file of a refused save
  // may stay behind.
  expect(await readdir(projects)).toEqual(before)
  expect(await readJson(at('Copy.tavrix'))).toMatchObject({ editor: { showCursor: false } })
})

test('where capitals make no difference, a project can still be called "My film" in place of "my film"', async ({ skip }) => {
  const disk = join(userDataDir, 'disk')
  if (!mountDiskIgnoringCapitals(disk)) skip()
  const path = join(disk, 'my film.tavrix')
  await writeFile(path, JSON.stringify(film({ projectId: 'p' })))
  await writeFile(join(disk, 'Other.tavrix'), JSON.stringify(film({ projectId: 'p' })))
  const { revision } = await openProjectFileAtPath(path)
  // On this disk `other.tavrix` is the existing `Other.tavrix`, a second file with the same id, so
  // it is refused. `My film` in the next step also meets an existing file, but that is the open
  // one itself.
  expect(await saveProjectFileNamed(film({ projectId: 'p' }), 'other', png, { path, revision })).toMatchObject({ success: false })
  expect(await saveProjectFileNamed(film({ projectId: 'p' }), 'My film', png, { path, revision })).toMatchObject({ success: true })
  expect((await readdir(disk)).sort()).toEqual(['My film.tavrix', 'My film.tavrix.preview.png', 'Other.tavrix'])
})

test('a save writes over its own document only, whichever project the host has open', async () => {
  const saveTo = (name: string, document: object, options?: object) => saveProjectFile(page, document, 'My: film', at(name), undefined, options)
  const [mine, others] = [film({ projectId: 'mine' }), film({ projectId: 'others' })]
  // Chosen without an ending; the answer has to name the file with `.tavrix`.
  dialogAnswer = at('Chosen')
  expect(await saveProjectFile(page, mine, 'My: film')).toMatchObject({ success: true, path: at('Chosen.tavrix') })
  expect(asked).toMatchObject([{ title: 'Save Tavrix Project', path: at('My film.tavrix') }])
  await writeFile(at('Others.tavrix'), JSON.stringify(others))
  // From here the host has another project open than the page that goes on saving `mine`. The
  // saves below must go by the path and the document they are given.
  await openProjectFileAtPath(at('Others.tavrix'))

  // No dialog comes up, as the count further down shows: the file holds a project with the same
  // id. The host's open project stays the other one.
  const { revision } = await saveTo('Chosen.tavrix', { ...mine, editor: { showCursor: true } })
  expect(currentRecording.projectPath).toBe(at('Others.tavrix'))
  dialogAnswer = null
  // The file there has another id. A quiet save may not ask, so it fails with a message; the same
  // save without `quietly` opens a dialog, which is closed here and gives a canceled answer.
  expect(await saveTo('Others.tavrix', mine, { revision, quietly: true })).toMatchObject({ success: false, message: expect.stringContaining('Another project') })
  expect(asked).toHaveLength(1)
  expect(await saveTo('Others.tavrix', mine, { revision })).toMatchObject({ canceled: true })
  expect(asked).toHaveLength(2)
  expect([await readJson(at('Others.tavrix')), await readJson(at('Chosen.tavrix'))]).toEqual([others, { ...mine, editor: { showCursor: true } }])

  // One from before projects had ids is known by what was read from it.
  await writeFile(at('Old.tavrix'), JSON.stringify(film()))
  const old = await openProjectFileAtPath(at('Old.tavrix'))
  // Without an id on either side, only the revision from the opening can show that this is the
  // document that was read.
  expect(await saveTo('Old.tavrix', film(), { revision: old.revision, quietly: true })).toMatchObject({ success: true, path: at('Old.tavrix') })
})

test('what others have written to the open project, or beside the recording, is kept under a name of its own', async () => {
  const mine = film({ projectId: 'p', editor: { showCursor: true } })
  const theirs = film({ projectId: 'p', editor: { showCursor: false } })
  const beside = `${video}.project.json`
  await saveProjectFileNamed(mine, 'Shared')
  const cases = [
    [at('Shared.tavrix'), (revision?: string | null) => saveProjectFile(page, mine, '', at('Shared.tavrix'), undefined, { revision, quietly: true })],
    [beside, (revision?: string | null) => saveRecordingProject(video, mine, revision)],
  ] as const
  for (const [path, save] of cases) {
    await rm(path, { force: true })
    // The file has just been removed, so there is no revision to name. The one that comes back
    // stands for the text of `mine`.
    const { revision } = await save(null)
    // Written again by somebody, but the same.
    await writeFile(path, await readFile(path))
    // A revision follows from the text and not from the time of writing, so a file written again
    // with the same content is no conflict.
    const again = await save(revision)
    expect(again).toMatchObject({ success: true })
    expect(again).not.toHaveProperty('keptVersion')
    // The answer to a save got lost.
    expect(await save('older')).not.toHaveProperty('keptVersion')

    await writeFile(path, JSON.stringify(theirs))
    // Now the file holds neither what the page knew nor what it saves. The page's document takes
    // the place, and the other one moves to `keptVersion`, where it must still open as a project.
    const { keptVersion } = await save(revision)
    expect([await readJson(path), await readJson(keptVersion!)]).toEqual([mine, theirs])
    expect(await openProjectFileAtPath(keptVersion)).toMatchObject({ success: true })
  }
})

test('a first name leaves what others have done to the recording meanwhile beside it, and takes its own edits along', async () => {
  const beside = `${video}.project.json`
  const [mine, theirs] = [film({ editor: { showCursor: true } }), film({ editor: { showCursor: false } })]
  dialogAnswer = at('Mine.tavrix')
  // Both ways to a first name: typed in the application, or chosen in a dialog. Each gets the
  // revision of the edits beside the recording, as the page has read them.
  const cases = [
    (revision: string) => saveProjectFileNamed(mine, 'Mine', undefined, { path: null, revision }),
    (revision: string) => saveProjectFile(page, mine, 'Mine', undefined, undefined, { revision }),
  ]
  for (const nameIt of cases) {
    for (const isChanged of [true, false]) {
      await writeFile(beside, JSON.stringify(mine))
      const { revision } = await loadRecordingProject(video)
      if (isChanged) await writeFile(beside, JSON.stringify(theirs))
      expect(await nameIt(revision!)).toMatchObject({ success: true, path: at('Mine.tavrix') })
      // Unchanged edits now point to the named project, so loading the recording opens that.
      // Changed ones belong to somebody else and get no such pointer, so loading gives them
      // without a path.
      expect((await loadRecordingProject(video)).path).toBe(isChanged ? undefined : at('Mine.tavrix'))
      expect(await readJson(beside)).toMatchObject(isChanged ? theirs : mine)
      // The next round needs the name again, and a file that has it would be refused.
      await rm(at('Mine.tavrix'))
    }
  }
})

test('a project whose disk has been pulled out is not written into a new folder in its place', async () => {
  const path = join(userDataDir, 'pulled out', 'Film.tavrix')
  const document = film({ projectId: 'p' })
  await mkdir(join(userDataDir, 'pulled out'))
  await writeFile(path, JSON.stringify(document))
  await openProjectFileAtPath(path)
  // A pulled-out disk looks like this: the whole folder is gone, not just the file.
  await rm(join(userDataDir, 'pulled out'), { recursive: true })
  const answer = { success: false, error: expect.stringContaining('cannot be reached') }
  // Quietly, there is nothing to do but fail. Making the folder anew would put the project where
  // it vanishes from sight once the disk is back. The last save of this test may ask and so finds
  // another place.
  expect(await saveProjectFile(page, document, '', path, undefined, { revision: 'r', quietly: true })).toMatchObject(answer)
  expect(await saveRecordingProject(join(userDataDir, 'pulled out', 'take.mp4'), document, 'r')).toMatchObject(answer)
  expect(await readdir(userDataDir)).not.toContain('pulled out')
  dialogAnswer = at('Elsewhere.tavrix')
  expect(await saveProjectFile(page, document, '', path, undefined, { revision: 'r' })).toMatchObject({ success: true, path: dialogAnswer })
})

test('a project of an earlier run is saved where it was opened, until the application ends', async () => {
  const document = film({ projectId: 'p' })
  // Lies outside the projects folder, so that saving there rests on the project having been opened
  // from it.
  const disk = join(userDataDir, 'another disk')
  await mkdir(disk)
  const [path, renamed] = ['Yesterday', 'Today'].map((name) => join(disk, `${name}.tavrix`))
  // Three ways to open the same file, each of which must allow later saves at its path. For the
  // last one the edits beside the recording name the file in `movedTo`.
  const openings = {
    'from Home or by an agent': () => openProjectFileAtPath(path),
    'in a dialog': () => loadProjectFile(page),
    'as what a recording has become': () => loadRecordingProject(video),
  }
  dialogAnswer = path
  for (const [how, open] of Object.entries(openings)) {
    await writeFile(path, JSON.stringify(document))
    await writeFile(`${video}.project.json`, JSON.stringify({ ...document, movedTo: path }))
    const opened = await open()
    expect(opened, how).toMatchObject({ success: true, path })
    // Follows each successful save, as a page does; with a stale one, the next save would look
    // like a conflict.
    let { revision } = opened
    const save = async (at: string) => {
      const answer = await saveProjectFile(page, document, '', at, undefined, { revision, quietly: true })
      if (answer.success) revision = answer.revision
      return answer
    }
    expect(await save(path), how).toMatchObject({ success: true, path })
    await rm(path)
    // Only the file is missing and its folder is there, so it is written anew. One step later the
    // folder is missing too, and the same save has to fail.
    expect(await save(path), how).toMatchObject({ success: true, path })
    await rename(disk, `${disk} pulled out`)
    expect(await save(path), how).toMatchObject({ success: false, error: expect.stringContaining('cannot be reached') })
    await rename(`${disk} pulled out`, disk)
    // The failure in between has not taken away the leave to save here.
    expect(await save(path), how).toMatchObject({ success: true, path })

    const named = await saveProjectFileNamed(document, 'Today', undefined, { path, revision })
    expect(named, how).toMatchObject({ success: true, path: renamed })
    revision = named.revision
    // The leave goes over to the new name, so that quiet saves succeed there without another
    // opening.
    expect(await save(renamed), how).toMatchObject({ success: true, path: renamed })
    expect(await readdir(disk)).toEqual(['Today.tavrix'])
    await rm(renamed)
  }
})

test('a project that the user has opened or saved behind a link is written there, but not behind one that has taken its place', async () => {
  const disk = join(userDataDir, 'second disk')
  await mkdir(disk)
  const target = join(disk, 'Film.tavrix')
  const document = (turn: number) => film({ projectId: 'p', editor: { turn } })
  await writeFile(target, JSON.stringify(document(0)))
  await symlink(target, at('Film.tavrix'))
  let { revision } = await openProjectFileAtPath(at('Film.tavrix'))
  ;({ revision } = await saveProjectFile(page, document(1), '', at('Film.tavrix'), png, { revision, quietly: true }))
  // The link is still a link and its target has the new content. The picture was not put beside
  // the target, whose folder holds the project alone.
  expect([await readlink(at('Film.tavrix')), await readJson(target), await readdir(disk)]).toEqual([target, document(1), ['Film.tavrix']])
  // The same through a dialog: the user chooses the link, and the save writes to what it leads to.
  dialogAnswer = at('Film.tavrix')
  ;({ revision } = await saveProjectFile(page, document(2), 'Film'))
  expect([await readlink(at('Film.tavrix')), await readJson(target)]).toEqual([target, document(2)])

  const diary = join(userDataDir, 'diary.txt')
  await writeFile(diary, 'private')
  await rm(at('Film.tavrix'))
  await symlink(diary, at('Film.tavrix'))
  // The path is the same, but it leads to another file than the one that was opened. The link
  // gives way to a plain file, and the diary keeps its content.
  expect(await saveProjectFile(page, document(3), '', at('Film.tavrix'), undefined, { revision, quietly: true })).toMatchObject({ success: true })
  expect([await readFile(diary, 'utf8'), await readJson(at('Film.tavrix'))]).toEqual(['private', document(3)])
})

test('recordings are read and changed in a folder behind a link, and single ones that have moved behind links lose nothing', async () => {
  const take = 'recording-1700000000055.mp4'
  // `behind` is a link to the whole folder, while `single` is a real folder that holds a link for
  // each file.
  const [disk, behind, single] = ['large disk', 'behind', 'single'].map((name) => join(userDataDir, name))
  for (const folder of [disk, single]) await mkdir(folder)
  await symlink(disk, behind)
  const edits = film({ videoPath: join(disk, take), editor: { showCursor: true } })
  const files = { '': 'video', '.project.json': JSON.stringify(edits), '.narration.json': '{"script":"Hello"}' }
  for (const [ending, content] of Object.entries(files)) {
    await writeFile(join(disk, take + ending), content)
    await symlink(join(disk, take + ending), join(single, take + ending))
  }
  // The order counts: saving in `single` must leave the files on the disk as they were, and the
  // second round reads those same files and expects the first edits.
  for (const [folder, isChangedThere] of [[single, false], [behind, true]] as const) {
    const videoPath = join(folder, take)
    approveMediaPath(videoPath)
    const { project, revision } = await loadRecordingProject(videoPath)
    // The video is named by the path through which it was opened, not by the one in the file.
    expect(project).toEqual({ ...edits, videoPath })
    expect(await loadRecordingNotes(videoPath)).toEqual({ success: true, notes: { script: 'Hello' } })

    const changed = film({ videoPath, editor: { showCursor: false } })
    expect(await saveRecordingProject(videoPath, changed, revision)).toMatchObject({ success: true })
    expect(await saveRecordingNotes(videoPath, { script: 'Bye' }, { script: 'Hello' })).toEqual({ success: true })
    expect([(await loadRecordingProject(videoPath)).project, await loadRecordingNotes(videoPath)]).toEqual([changed, { success: true, notes: { script: 'Bye' } }])
    // Behind a linked folder the files themselves have changed. Behind single links they have not,
    // as each link was replaced by a file in its own folder.
    expect([await readJson(join(disk, `${take}.project.json`)), await readJson(join(disk, `${take}.narration.json`))])
      .toEqual(isChangedThere ? [changed, { script: 'Bye' }] : [edits, { script: 'Hello' }])
  }
})

test('a project whose film is out of reach takes no other film of that name, but finds its own where both have moved', async () => {
  const [usb, moved] = ['usb', 'moved disk'].map((name) => join(userDataDir, name))
  await mkdir(join(moved, 'Projects'), { recursive: true })
  // The project names a film on a disk that isn't there, and lies in the `Projects` folder of
  // another one.
  const offer = JSON.stringify(film({ videoPath: join(usb, 'demo.mp4'), projectId: 'offer' }))
  const path = join(moved, 'Projects', 'Offer.tavrix')
  await writeFile(path, offer)
  const here = join(moved, 'demo.mp4')
  await writeFile(here, 'another film')
  // From none to one with the right id, because each round writes over the edits of the one
  // before. A film that a user has named is taken only when the edits beside it carry the
  // project's own id; edits without an id prove nothing.
  for (const [beside, opens] of [[null, false], [{ projectId: 'other' }, false], [{}, false], [{ projectId: 'offer' }, true]] as const) {
    if (beside) await writeFile(`${here}.project.json`, JSON.stringify(beside))
    expect(await openProjectFileAtPath(path)).toMatchObject(opens
      ? { success: true, project: { videoPath: here } }
      : { success: false, message: `Project video file not found: ${join(usb, 'demo.mp4')}` })
  }
  // The new place of the film is only in the answer. Opening does not write it into the project.
  expect(await readFile(path, 'utf8')).toBe(offer)
})

test('edits of a recording that somebody has deleted are not said to be saved', async () => {
  // Named but not written, so the recording is missing while its folder is there.
  const take = join(userDataDir, 'deleted.mp4')
  expect(await saveRecordingProject(take, film({ videoPath: take }), null)).toMatchObject({ success: false, error: expect.stringContaining('no longer there') })
  expect(await readdir(userDataDir)).not.toContain('deleted.mp4.project.json')
})

test('where the own place cannot be written, a new name and a save that may ask find another one', async ({ skip }) => {
  const stick = join(userDataDir, 'stick')
  if (!mountSmallDisk(stick, '1m')) skip()
  const document = film({ projectId: 'p' })
  const path = join(stick, 'Film.tavrix')
  await writeFile(path, JSON.stringify(document))
  const { revision } = await openProjectFileAtPath(path)
  // Made read-only after the opening, so that the project is known and only the writing fails.
  execFileSync('mount', ['-o', 'remount,ro', stick])

  expect(await saveProjectFile(page, document, 'Film', path, undefined, { revision, quietly: true }))
    .toMatchObject({ success: false, error: 'Nothing can be written there. Choose another folder.' })
  dialogAnswer = at('Elsewhere.tavrix')
  expect(await saveProjectFile(page, document, 'Film', path, undefined, { revision })).toMatchObject({ success: true, path: dialogAnswer })
  // The new name cannot be given on the stick, so the project goes to the projects folder. The old
  // file stays where it is, as the listing below shows.
  expect(await saveProjectFileNamed(document, 'Mine', undefined, { path, revision })).toMatchObject({ success: true, path: at('Mine.tavrix') })
  expect(await readdir(stick)).toEqual(['Film.tavrix'])
})

test('saves that overlap leave the last one, whole', async () => {
  await saveProjectFileNamed(film({ projectId: 'p' }), 'Busy')
  // The filling shrinks from 150000 characters at turn 0 to 5000 at turn 29. Saves that ran side
  // by side would finish the later, shorter ones first and leave an older turn in the file.
  const saves = Array.from({ length: 30 }, (_, turn) => {
    const document = { projectId: 'p', videoPath: video, editor: { turn, filling: 'x'.repeat((30 - turn) * 5000) } }
    const side = saveRecordingProject(video, document)
    return turn % 2 ? saveProjectFileNamed(document, 'Busy', undefined, { path: at('Busy.tavrix') }) : Promise.all([saveProjectFile(page, document, '', at('Busy.tavrix')), side])
  })
  await Promise.all(saves)
  expect((await readJson(at('Busy.tavrix'))).editor.turn).toBe(29)
  expect((await readJson(`${video}.project.json`)).editor.turn).toBe(29)
  // Shows that no save has left a half-written file beside the project.
  expect(await readdir(projects)).toEqual(['Busy.tavrix'])
})

test('a save replaces the file whole, and of two at once the later one stays', async () => {
  const document = (turn: number, filling = '') => ({ projectId: 'p', videoPath: video, editor: { turn, filling } })
  await saveProjectFileNamed(document(0), 'Open')
  for (const [path, save] of [
    [at('Open.tavrix'), (project: unknown) => saveProjectFileNamed(project, 'Open', undefined, { path: at('Open.tavrix') })],
    [at('Open.tavrix'), (project: unknown) => saveProjectFile(page, project, '', at('Open.tavrix'))],
    [`${video}.project.json`, (project: unknown) => saveRecordingProject(video, project)],
  ] as const) {
    await save(document(0))
    // Whoever has the old file open keeps it as it was; a write into it would show here, and so would one that breaks off.
    const old = `${path}.old`
    // A hard link names the file itself. A save that puts a new file in its place leaves the old
    // content under this name, while one that writes into the file would change both.
    await link(path, old)
    // The first takes longer than the second.
    await Promise.all([save(document(1, 'x'.repeat(2e7))), save(document(2))])
    // The path has the second save although the first had about 20 MB to write; the linked name
    // still has turn 0.
    expect([await readJson(path), await readJson(old)].map(({ editor }) => editor.turn)).toEqual([2, 0])
    await rm(old)
  }
})

test('an opened project may use all the media that it names, also after its video has been announced again', async () => {
  // One file for each place in a project that names media, with a different ending each time.
  const media = Object.fromEntries(['webcam.webm', 'music.mp3', 'voice.wav', 'card.m2ts', 'logo.gif', 'track.m4a'].map((name) => [name, join(userDataDir, name)]))
  for (const path of Object.values(media)) await writeFile(path, 'media')
  await writeFile(join(userDataDir, 'diary.txt'), 'private')
  const project = {
    version: 1,
    videoPath: `file://${video}`,
    editor: {
      wallpaper: media['logo.gif'],
      webcam: { sourcePath: media['webcam.webm'] },
      backgroundMusic: { audioPath: media['music.mp3'] },
      audioRegions: [{ audioPath: media['voice.wav'] }, { audioPath: join(userDataDir, 'diary.txt') }, null],
      audioTracks: [{ sourcePath: media['track.m4a'] }],
      introOutro: { intro: { videoPath: media['card.m2ts'] }, outro: 7 },
    },
  }
  // Begins with a byte order mark, as some editors write it. `JSON.parse` alone would fail on
  // that.
  await writeFile(at('Film.tavrix'), `\ufeff${JSON.stringify(project)}`)
  dialogAnswer = at('Film.tavrix')
  expect(await loadProjectFile(page)).toEqual({ success: true, path: at('Film.tavrix'), project, revision: expect.any(String) })
  // Announcing the video again must not take back what the project has brought. Without
  // `preserveProjectPath`, as with the next film below, the project is left and its media go with
  // it.
  await setCurrentVideoPath(video, { preserveProjectPath: true })
  for (const path of [video, ...Object.values(media)]) expect(await isServableMediaPath(path), path).toBe(true)
  // An audio region names this file, but its name is not that of a medium, so being in the project
  // is not enough.
  expect(await isServableMediaPath(join(userDataDir, 'diary.txt'))).toBe(false)
  expect(await loadCurrentProjectFile()).toMatchObject({ success: true })

  await writeFile(join(userDataDir, 'next.mp4'), 'video')
  await setCurrentVideoPath(join(userDataDir, 'next.mp4'))
  expect(await isServableMediaPath(media['music.mp3'])).toBe(false)
  expect(await loadCurrentProjectFile()).toEqual({ success: false, message: 'No active project' })
  await saveRecordingProject(join(userDataDir, 'next.mp4'), project)
  // The document was written with the other video in it. It belongs to the recording beside which
  // it lies, so that one is named in the answer, and its media may be used again.
  expect(await loadRecordingProject(join(userDataDir, 'next.mp4'))).toMatchObject({ success: true, project: { ...project, videoPath: join(userDataDir, 'next.mp4') } })
  expect(await isServableMediaPath(media['music.mp3'])).toBe(true)
})

test('whoever chooses the open project once more goes on hearing what lies beside its recording', async () => {
  const voice = join(userDataDir, 'take.mic.wav')
  await writeFile(voice, 'sound')
  await writeFile(at('Film.tavrix'), JSON.stringify(film({ projectId: 'film' })))
  await openProjectFileAtPath(at('Film.tavrix'))
  // The project does not name this sound; it is found beside the recording. Opening the project
  // once more approves the media anew and must not drop it.
  expect((await getVideoAudioFallbackPaths(video)).paths).toEqual([voice])
  for (const chooseAgain of [() => openProjectFileAtPath(at('Film.tavrix')), loadCurrentProjectFile]) {
    expect(await chooseAgain()).toMatchObject({ success: true })
    expect(await isServableMediaPath(voice)).toBe(true)
  }
  // Lies beside the `video` that the other tests share, and would be found there.
  await rm(voice)
})

test('the edits of a recording are missing, broken or out of reach, and go on where they were given a name', async () => {
  const path = `${video}.project.json`
  // No file means no edits, which is no error, so the answer has no `error` either.
  expect(await loadRecordingProject(video)).toEqual({ success: false })

  // Cut off in the middle, without a version, and with an editor that is no object. All three are
  // moved to another name with their text unchanged.
  for (const broken of ['{"version":1,"vid', JSON.stringify({ videoPath: video, editor: {} }), JSON.stringify(film({ editor: null }))]) {
    await writeFile(path, broken)
    const { keptBroken, ...answer } = await loadRecordingProject(video)
    expect([answer, await readFile(keptBroken!, 'utf8')]).toEqual([{ success: false }, broken])
    await rm(keptBroken!)
  }

  // A folder in place of the file cannot be read. That is neither missing nor broken, so an error
  // is told and nothing is moved.
  await mkdir(path)
  expect(await loadRecordingProject(video)).toMatchObject({ success: false, error: expect.stringContaining('EISDIR') })
  await rm(path, { recursive: true })

  const { projectId, revision } = await saveProjectFileNamed(film(), 'Named')
  const goneOn = film({ projectId, editor: { showCursor: false } })
  const named = await saveProjectFileNamed(goneOn, 'Renamed', undefined, { path: at('Named.tavrix'), revision })
  await setCurrentVideoPath(video)
  expect(await loadRecordingProject(video)).toEqual({ success: true, path: at('Renamed.tavrix'), project: goneOn, revision: named.revision })
  expect(currentRecording.projectPath).toBe(at('Renamed.tavrix'))
  // The user has given the file another name.
  await rename(at('Renamed.tavrix'), at('By hand.tavrix'))
  // `movedTo` still names the old file. The project is found by its id among the others of the
  // folder.
  expect((await loadRecordingProject(video)).path).toBe(at('By hand.tavrix'))
  await rm(at('By hand.tavrix'))
  // Another project has taken its name; or the folder with both has moved.
  await writeFile(at('Renamed.tavrix'), JSON.stringify(film({ projectId: 'other' })))
  const moved = join(userDataDir, 'moved')
  await mkdir(join(moved, 'Projects'), { recursive: true })
  await writeFile(join(moved, 'take.mp4'), 'video')
  await writeFile(join(moved, 'Projects', 'Renamed.tavrix'), JSON.stringify(goneOn))
  await writeFile(join(moved, 'take.mp4.project.json'), await readFile(path))
  // For `video`, the file under the noted name has a foreign id and no other project fits, so the
  // edits beside it are used. The copy in the moved folder finds the project of that name in the
  // `Projects` beside it.
  const [own, afar] = [await loadRecordingProject(video), await loadRecordingProject(join(moved, 'take.mp4'))]
  expect([own.path, afar.path]).toEqual([undefined, join(moved, 'Projects', 'Renamed.tavrix')])
  expect(own.project).toMatchObject(goneOn)
})

test('a film whose folder has another name since opens with all that was done to it, not with what it had when that got a name', async () => {
  const [before, since] = ['Client', 'Client A'].map((name) => join(userDataDir, name))
  // One name as the recorder gives it and one as a user would. Both have to be followed into the
  // renamed folder.
  const names = ['recording-1700000000000.mp4', 'demo.mp4']
  await mkdir(before)
  for (const name of names) {
    const document = film({ videoPath: join(before, name) })
    await writeFile(document.videoPath, 'video')
    approveMediaPath(document.videoPath)
    const { projectId, revision } = await saveProjectFileNamed(document, name)
    // Changes the named project alone, after it got its name. This `showCursor` tells the current
    // edits from the older ones beside the film.
    await saveProjectFile(page, { ...document, projectId, editor: { showCursor: false } }, '', at(`${name}.tavrix`), undefined, { revision })
  }
  // The projects stay where they are and go on naming films in the old folder. Only the path of
  // the opened film leads to the new one.
  await rename(before, since)
  for (const name of names) {
    const videoPath = join(since, name)
    expect(await loadRecordingProject(videoPath)).toMatchObject({ path: at(`${name}.tavrix`), project: { videoPath, editor: { showCursor: false } } })
  }
})

test('a picked file may be used whatever it is called, also behind a link, and leaves the open project', async () => {
  const clip = join(userDataDir, 'clip.raw')
  await writeFile(clip, 'media')
  await symlink(clip, join(userDataDir, 'link.mp3'))
  currentRecording.projectPath = at('open.tavrix')
  dialogAnswer = join(userDataDir, 'link.mp3')
  // Both are asked for without waiting in between, so the second comes while the dialog of the
  // first is still noted.
  const doubleClick = [openAudioFilePicker(page), openAudioFilePicker(page)]
  expect(await Promise.all(doubleClick)).toEqual([{ success: true, path: dialogAnswer }, { success: false, canceled: true }])
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
  // Picking the link has approved the file it leads to, although the ending of that is not one of
  // a medium.
  expect([await isServableMediaPath(clip), await approveMediaFile(dialogAnswer)]).toEqual([true, clip])
  dialogAnswer = null
  expect(await openVideoFilePicker(page)).toEqual({ success: false, canceled: true })
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
  dialogAnswer = video
  // Asks for the same title right after a canceled dialog. It opens, because the end of a dialog
  // clears its entry.
  expect(await openVideoFilePicker(page)).toEqual({ success: true, path: video })
  // What a picked video is for, nobody knows yet: a wallpaper and a webcam film leave the project as it is.
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
})

test('says why a project does not open', async () => {
  // The checks run in this order, so `{}` is told about its missing video although its version is
  // missing too, and the shape is looked at only once the video has been found.
  for (const [content, message] of [
    ['{', /^Failed to read project file: /],
    ['[]', /^Invalid project file format$/],
    ['{}', /^Project file is missing a video path$/],
    ['{"videoPath":"  "}', /^Project file is missing a valid video path$/],
    ['{"videoPath":"/moved.mp4"}', /^Project video file not found: \/moved\.mp4$/],
    // What the editor would refuse is refused here: it would open the bare recording in its place.
    ...[{ version: '1' }, { version: undefined }, { projectId: 7 }, { editor: null }]
      .map((fault) => [JSON.stringify(film(fault)), /^Invalid project file format$/] as const),
  ] as const) {
    await writeFile(at('bad.tavrix'), content)
    expect(await openProjectFileAtPath(at('bad.tavrix'))).toMatchObject({ success: false, canceled: false, message: expect.stringMatching(message) })
  }
  expect(currentRecording.projectPath).toBeNull()
})

test('a project brings no file to the pages but media, unless the user has picked it', async () => {
  // Inside this test `film` is a path and hides the helper of that name, hence the document
  // written out in `open`.
  const [keys, film] = [join(userDataDir, 'sign-in.json'), join(userDataDir, 'film.raw')]
  const disguised = join(userDataDir, 'disguised.mp4')
  for (const path of [keys, film]) await writeFile(path, 'private')
  await symlink(keys, disguised)
  const open = async (videoPath: string) => {
    await writeFile(at('given.tavrix'), JSON.stringify({ version: 1, videoPath, editor: {} }))
    return openProjectFileAtPath(at('given.tavrix'))
  }
  // A name that is no medium's, a link named like a film that leads to such a file, and an ending
  // that is not known. None may become readable by being named in a project.
  for (const path of [keys, disguised, film]) {
    expect(await open(path), path).toMatchObject({ success: false, message: expect.stringContaining(path) })
    expect(await Promise.all([path, keys].map(isReadableMediaPath)), path).toEqual([false, false])
  }
  expect(currentRecording.projectPath).toBeNull()

  dialogAnswer = film
  await openVideoFilePicker(page)
  // The same project opens now: the user has picked the film, and that counts for more than its
  // ending.
  expect(await open(film)).toMatchObject({ success: true })
})

test('lists saved and recent projects and deletes only those of the projects folder', async () => {
  const afar = join(userDataDir, 'afar.lumenfold')
  await writeFile(afar, JSON.stringify(film()))
  await openProjectFileAtPath(afar)
  for (let index = 0; index < 20; index++) await writeFile(at(`${index}.tavrix`), '{}')
  await writeFile(at('plain.json'), '{}')
  await writeFile(at('3.tavrix.preview.png'), 'png')
  const { entries } = await listProjectFiles()
  // The 20 numbered projects and the recent one from elsewhere. Neither the JSON file nor the
  // preview counts as a project.
  expect(entries).toHaveLength(21)
  expect(entries.find((entry) => entry.path === afar)).toMatchObject({ name: 'afar', isCurrent: true, isInProjectsDirectory: false, thumbnailPath: null })
  expect(entries.find((entry) => entry.name === '3')).toMatchObject({ isInProjectsDirectory: true, thumbnailPath: at('3.tavrix.preview.png') })
  // Nobody has opened this project. Listing it approved the preview, so that pages can show it.
  expect(await isServableMediaPath(at('3.tavrix.preview.png'))).toBe(true)
  expect(await readRecentProjects()).toEqual([afar])

  expect(await deleteProject(at('3.tavrix'))).toEqual({ success: true })
  expect(await stat(at('3.tavrix.preview.png')).catch(() => null)).toBeNull()
  expect(await deleteProject(at('3.tavrix'))).toEqual({ success: false, error: 'File not found' })
  // In turn: a project outside the folder, a file without a project ending, a path that leads out
  // through `..`, the folder itself, and something that is no text.
  for (const path of [afar, at('plain.json'), at('../x.tavrix'), projects, 7]) {
    expect(await deleteProject(path)).toEqual({ success: false, error: 'Not a deletable project' })
  }
})

test("a recording's narration lies beside it, is never taken for an empty one, and goes with it", async () => {
  const take = join(userDataDir, 'recordings', 'recording-1700000000000.mp4')
  const path = `${take}.narration.json`
  await writeFile(take, 'video')
  expect(await loadRecordingNotes(take)).toEqual({ success: true, notes: {} })
  // Each save gives only its own field. Both must be there afterwards, so neither may write the
  // whole file from what it read before the other was done.
  await Promise.all([saveRecordingNotes(take, { script: 'Hello' }), saveRecordingNotes(take, { avatar: 1 })])
  expect(await loadRecordingNotes(take)).toEqual({ success: true, notes: { script: 'Hello', avatar: 1 } })
  expect(await saveRecordingNotes('/elsewhere/film.mp4', { script: 'Hello' })).toMatchObject({ success: false })

  // Out of reach for a while, it is not written over; what is typed meanwhile waits elsewhere.
  const stored = await readFile(path)
  await rm(path)
  await mkdir(path)
  // With a folder in its place, the file can be neither read nor written. Loading says so instead
  // of giving empty notes, while the save succeeds because its text is put by.
  expect([await loadRecordingNotes(take), await saveRecordingNotes(take, { script: 'Hi' }, { script: 'Hello' })]).toEqual([{ success: false, error: expect.any(String) }, { success: true }])
  await rm(path, { recursive: true })
  await writeFile(path, stored)
  // The file holds the `Hello` that the page knew, so the waiting `Hi` replaces it. The avatar was
  // not touched by that save and comes from the file.
  expect(await loadRecordingNotes(take)).toEqual({ success: true, notes: { script: 'Hi', avatar: 1 } })
  expect(await deleteRecording(take)).toEqual({ success: true })
  expect((await readdir(join(userDataDir, 'recordings'))).filter((name) => name.includes('narration'))).toEqual([])
  // What waited elsewhere has to go with the recording as well.
  expect(await readdir(join(userDataDir, 'narration'))).toEqual([])
})

test('a narration that others have changed as well is kept beside the projects, and told', async () => {
  const path = `${video}.narration.json`
  const [known, theirs, mine] = ['Hello', 'Hello, all\nof you', 'Hello!'].map((script) => ({ script: { script }, avatar: null }))
  // The text of others is kept only if it differs from both what the page knew and what it saves.
  // In the last case they have changed the avatar, which this save does not touch, so it simply
  // stays.
  for (const [found, isKept] of [[theirs, true], [known, false], [mine, false], [{ ...known, avatar: 'theirs' }, false]] as const) {
    await writeFile(path, JSON.stringify(found))
    const { keptVersion, ...answer } = await saveRecordingNotes(video, { script: mine!.script }, known)
    expect([answer, await readJson(path)]).toEqual([{ success: true }, { ...found, script: mine!.script }])
    // The expected text has a real line break, so the kept file holds the script as plain text and
    // not as JSON.
    expect(keptVersion ? await readFile(keptVersion, 'utf8') : '').toEqual(isKept ? expect.stringContaining(theirs!.script.script) : '')
  }
})

test('the narration of a recording on a read-only disk waits until that can be written, and loses to nobody', async ({ skip }) => {
  const stick = join(userDataDir, 'locked')
  if (!mountSmallDisk(stick, '1m')) skip()
  const take = join(stick, 'take.mp4')
  const path = `${take}.narration.json`
  const lock = (mode: 'ro' | 'rw') => execFileSync('mount', ['-o', `remount,${mode}`, stick])
  approveMediaPath(take)
  await writeFile(take, 'video')
  await writeFile(path, '{"script":"first"}')
  lock('ro')
  expect(await saveRecordingNotes(take, { script: 'second' }, { script: 'first' })).toEqual({ success: true })
  // Names `second` as known, which is not on the disk but waits elsewhere. Loading therefore has
  // to give the waiting text, while the file still says `first`.
  expect(await saveRecordingNotes(take, { script: 'third' }, { script: 'second' })).toEqual({ success: true })
  expect([await loadRecordingNotes(take), await readJson(path)]).toEqual([{ success: true, notes: { script: 'third' } }, { script: 'first' }])

  lock('rw')
  await writeFile(path, '{"script":"written on another computer"}')
  lock('ro')
  // The file has changed meanwhile, but nothing can be written there yet, so no version is set
  // aside at this point.
  expect(await saveRecordingNotes(take, { avatar: 0 }, { script: 'third' })).toEqual({ success: true })
  expect(await readdir(projects)).toEqual([])

  lock('rw')
  // The first save that reaches the disk brings the waiting `third` along, and only now is the
  // other computer's text moved to a file of its own.
  const { keptVersion } = await saveRecordingNotes(take, { avatar: 1 }, { script: 'third' })
  expect([await readJson(path), await readFile(keptVersion!, 'utf8')]).toEqual([{ script: 'third', avatar: 1 }, '"written on another computer"'])
  await writeFile(path, '{"script":"last"}')
  // Nothing waits any longer after that save, so a later change to the file is what loads.
  expect(await loadRecordingNotes(take)).toEqual({ success: true, notes: { script: 'last' } })
})

test("while the recordings' disk is missing, a film can be chosen, and a project still gets its first name", async () => {
  const stick = join(userDataDir, 'pulled')
  // Set while the folder can be made and removed right after. The setup before each test does not
  // set it back, so a test placed after this one would start with a missing recordings folder.
  await setRecordingsDir(stick)
  await rm(stick, { recursive: true })
  dialogAnswer = video
  expect(await openVideoFilePicker(page)).toEqual({ success: true, path: video })
  // The name goes to the projects folder of the default place, and the missing folder is not made
  // again.
  expect(await saveProjectFileNamed(film(), 'Named')).toMatchObject({ success: true, path: at('Named.tavrix') })
  expect(await readdir(userDataDir)).not.toContain('pulled')
})
