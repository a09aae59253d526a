import { userDataDir } from '../../testing/own-user-data'
import { link, mkdir, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import type { Desktop, DesktopWindow, SaveDialog } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import { isReadableMediaPath, isServableMediaPath } from '../media/approved-media'
import { currentRecording } from './current-recording'
import { openAudioFilePicker, openVideoFilePicker } from './media-pickers'
import {
  deleteProject, listProjectFiles, loadCurrentProjectFile, loadProjectFile, loadRecordingProject, openProjectFileAtPath,
  sanitizeProjectName, saveProjectFile, saveProjectFileNamed, saveRecordingProject,
} from './project-library'
import { readRecentProjects } from './recent-projects'
import { setCurrentVideoPath } from './recording-session'

const projects = join(userDataDir, 'recordings', 'Projects')
const at = (name: string) => join(projects, name)
const video = join(userDataDir, 'take.mp4')
const png = `data:image/png;base64,${Buffer.from('picture').toString('base64')}`
const readJson = async (path: string) => JSON.parse(await readFile(path, 'utf8'))

const page = {} as DesktopWindow
let dialogAnswer: string | null = null
const asked: SaveDialog[] = []

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  useDesktop({
    windows: () => [],
    dialogs: {
      save: async (dialog: SaveDialog) => (asked.push(dialog), dialogAnswer),
      open: async () => dialogAnswer && [dialogAnswer],
    },
  } as unknown as Desktop)
  asked.length = 0
  Object.assign(currentRecording, { videoPath: null, session: null, projectPath: null })
  await rm(projects, { recursive: true, force: true })
  await rm(join(userDataDir, 'recent-projects.json'), { force: true })
  await mkdir(projects, { recursive: true })
  await writeFile(video, 'video')
})

test('a typed name becomes a file name', () => {
  for (const [typed, name] of [
    ['Demo: part 1.TAVRIX', 'Demo part 1'], ['  a \t b... ', 'a b'], ['x.kestova', 'x.kestova'], ['../up', '..up'],
    ['<>:"/\\|?*', null], ['..', null], ['', null], [7, null],
  ]) expect(sanitizeProjectName(typed)).toBe(name)
})

test('saving under a name renames the open project and never takes the name of another', async () => {
  const first = await saveProjectFileNamed({ version: 1, videoPath: video, editor: {} }, 'One.tavrix', png)
  expect(first).toEqual({ success: true, path: at('One.tavrix'), projectId: expect.stringMatching(/^[0-9a-f-]{36}$/), message: 'Project saved successfully' })
  expect(await readFile(at('One.tavrix'), 'utf8')).toBe(
    JSON.stringify({ version: 1, videoPath: video, editor: {}, projectId: first.projectId }, null, 2))
  const project = await readJson(at('One.tavrix'))

  expect(await saveProjectFileNamed(project, 'Two', png)).toMatchObject({ success: true, projectId: first.projectId })
  expect((await readdir(projects)).sort()).toEqual(['Two.tavrix', 'Two.tavrix.preview.png'])
  expect(await readRecentProjects()).toEqual([at('Two.tavrix')])
  expect(currentRecording.projectPath).toBe(at('Two.tavrix'))

  await writeFile(at('Taken.tavrix'), JSON.stringify({ projectId: 'another', videoPath: video }))
  await writeFile(at('Unnamed.tavrix'), JSON.stringify({ videoPath: video }))
  await writeFile(at('Elsewhere.tavrix'), JSON.stringify({ videoPath: '/other.mp4' }))
  await writeFile(at('Broken.tavrix'), '{')
  for (const [name, message] of [
    ['Taken', 'A different project already uses this name'],
    ['Elsewhere', 'A different project already uses this name'],
    ['Unnamed', 'Unable to verify project identity for the chosen name'],
    ['Broken', 'Unable to verify project identity for the chosen name'],
    ['?', 'Project name is required'],
  ]) {
    const before = await readFile(at(`${name}.tavrix`), 'utf8').catch(() => null)
    expect(await saveProjectFileNamed(project, name)).toEqual({ success: false, message })
    expect(await readFile(at(`${name}.tavrix`), 'utf8').catch(() => null)).toBe(before)
  }
  expect(currentRecording.projectPath).toBe(at('Two.tavrix'))

  // Another project has been opened before the first one's last save arrives.
  const renamed = saveProjectFileNamed(project, 'Three')
  expect(await openProjectFileAtPath(at('Taken.tavrix'))).toMatchObject({ success: true })
  expect(await renamed).toMatchObject({ success: true })
  expect(currentRecording.projectPath).toBe(at('Taken.tavrix'))
  await saveProjectFileNamed(project, 'Four')
  expect(await readJson(at('Taken.tavrix'))).toMatchObject({ projectId: 'another' })
})

test('saving writes over the open project only, else asks where to', async () => {
  dialogAnswer = at('Chosen')
  expect(await saveProjectFile(page, { videoPath: video }, 'My: film', at('not open.tavrix'))).toMatchObject({ success: true, path: at('Chosen.tavrix') })
  expect(asked).toMatchObject([{ title: 'Save Tavrix Project', path: at('My film.tavrix') }])
  await saveProjectFile(page, { videoPath: video, editor: { showCursor: true } }, 'ignored', at('Chosen.tavrix'), png)
  expect(asked).toHaveLength(1)
  expect(await readJson(at('Chosen.tavrix'))).toMatchObject({ editor: { showCursor: true } })

  // Another window has chosen something else while the last edits were on their way.
  const { projectId } = await readJson(at('Chosen.tavrix'))
  await writeFile(at('Next.tavrix'), JSON.stringify({ videoPath: video, projectId: 'next' }))
  for (const choose of [() => openProjectFileAtPath(at('Next.tavrix')), () => setCurrentVideoPath(video)]) {
    await choose()
    const { projectPath } = currentRecording
    expect(await saveProjectFile(page, { videoPath: video, projectId }, '', at('Chosen.tavrix'))).toMatchObject({ success: true, path: at('Chosen.tavrix') })
    expect([asked.length, currentRecording.projectPath]).toEqual([1, projectPath])
  }
  dialogAnswer = null
  expect(await saveProjectFile(page, { videoPath: video, projectId }, '', at('Next.tavrix'))).toMatchObject({ canceled: true })
  await openProjectFileAtPath(at('Chosen.tavrix'))

  // The picture stays without a word, goes with an empty one, and must be a PNG.
  const hasPicture = async () => (await readdir(projects)).includes('Chosen.tavrix.preview.png')
  await saveProjectFile(page, { videoPath: video }, '', at('Chosen.tavrix'))
  expect(await hasPicture()).toBe(true)
  await saveProjectFile(page, { videoPath: video }, '', at('Chosen.tavrix'), null)
  expect(await hasPicture()).toBe(false)
  expect(await saveProjectFile(page, { videoPath: video }, '', at('Chosen.tavrix'), 'data:image/jpeg;base64,AA'))
    .toMatchObject({ success: false, message: 'Failed to save project file', error: 'Project thumbnail must be a PNG data URL.' })

  dialogAnswer = null
  expect(await saveProjectFile(page, { videoPath: video })).toEqual({ success: false, canceled: true, message: 'Save project canceled' })
})

test('saves that overlap leave the last one, whole', async () => {
  await saveProjectFileNamed({ videoPath: video, projectId: 'p' }, 'Busy')
  const saves = Array.from({ length: 30 }, (_, turn) => {
    const document = { projectId: 'p', videoPath: video, editor: { turn, filling: 'x'.repeat((30 - turn) * 5000) } }
    const side = saveRecordingProject(video, document)
    return turn % 2 ? saveProjectFileNamed(document, 'Busy') : Promise.all([saveProjectFile(page, document, '', at('Busy.tavrix')), side])
  })
  await Promise.all(saves)
  expect((await readJson(at('Busy.tavrix'))).editor.turn).toBe(29)
  expect((await readJson(`${video}.project.json`)).editor.turn).toBe(29)
  expect(await readdir(projects)).toEqual(['Busy.tavrix'])
})

test('a save replaces the file whole, and of two at once the later one stays', async () => {
  const document = (turn: number, filling = '') => ({ projectId: 'p', videoPath: video, editor: { turn, filling } })
  await saveProjectFileNamed(document(0), 'Open')
  for (const [path, save] of [
    [at('Open.tavrix'), (project: unknown) => saveProjectFileNamed(project, 'Open')],
    [at('Open.tavrix'), (project: unknown) => saveProjectFile(page, project, '', at('Open.tavrix'))],
    [`${video}.project.json`, (project: unknown) => saveRecordingProject(video, project)],
  ] as const) {
    await save(document(0))
    // Whoever has the old file open keeps it as it was; a write into it would show here, and so would one that breaks off.
    const old = `${path}.old`
    await link(path, old)
    // The first takes longer than the second.
    await Promise.all([save(document(1, 'x'.repeat(2e7))), save(document(2))])
    expect([await readJson(path), await readJson(old)].map(({ editor }) => editor.turn)).toEqual([2, 0])
    await rm(old)
  }
})

test('an opened project may use all the media that it names, also after its video has been announced again', async () => {
  const media = Object.fromEntries(['webcam.webm', 'music.mp3', 'voice.wav', 'card.mp4', 'track.m4a'].map((name) => [name, join(userDataDir, name)]))
  for (const path of Object.values(media)) await writeFile(path, 'media')
  await writeFile(join(userDataDir, 'diary.txt'), 'private')
  const project = {
    version: 1,
    videoPath: `file://${video}`,
    editor: {
      webcam: { sourcePath: media['webcam.webm'] },
      backgroundMusic: { audioPath: media['music.mp3'] },
      audioRegions: [{ audioPath: media['voice.wav'] }, { audioPath: join(userDataDir, 'diary.txt') }, null],
      audioTracks: [{ sourcePath: media['track.m4a'] }],
      introOutro: { intro: { videoPath: media['card.mp4'] }, outro: 7 },
    },
  }
  await writeFile(at('Film.tavrix'), `\ufeff${JSON.stringify(project)}`)
  dialogAnswer = at('Film.tavrix')
  expect(await loadProjectFile(page)).toEqual({ success: true, path: at('Film.tavrix'), project })
  await setCurrentVideoPath(video, { preserveProjectPath: true })
  for (const path of [video, ...Object.values(media)]) expect(isServableMediaPath(path), path).toBe(true)
  expect(isServableMediaPath(join(userDataDir, 'diary.txt'))).toBe(false)
  expect(await loadCurrentProjectFile()).toMatchObject({ success: true })

  await writeFile(join(userDataDir, 'next.mp4'), 'video')
  await setCurrentVideoPath(join(userDataDir, 'next.mp4'))
  expect(isServableMediaPath(media['music.mp3'])).toBe(false)
  expect(await loadCurrentProjectFile()).toEqual({ success: false, message: 'No active project' })
  await saveRecordingProject(join(userDataDir, 'next.mp4'), project)
  expect(await loadRecordingProject(join(userDataDir, 'next.mp4'))).toEqual({ success: true, project })
  expect(isServableMediaPath(media['music.mp3'])).toBe(true)
})

test('a picked file may be used whatever it is called, also behind a link, and leaves the open project', async () => {
  const clip = join(userDataDir, 'clip.raw')
  await writeFile(clip, 'media')
  await symlink(clip, join(userDataDir, 'link.mp3'))
  currentRecording.projectPath = at('open.tavrix')
  dialogAnswer = join(userDataDir, 'link.mp3')
  expect(await openAudioFilePicker(page)).toEqual({ success: true, path: dialogAnswer })
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
  expect(isServableMediaPath(clip)).toBe(true)
  dialogAnswer = null
  expect(await openVideoFilePicker(page)).toEqual({ success: false, canceled: true })
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
  dialogAnswer = video
  expect(await openVideoFilePicker(page)).toEqual({ success: true, path: video })
  // What a picked video is for, nobody knows yet: a wallpaper and a webcam film leave the project as it is.
  expect(currentRecording.projectPath).toBe(at('open.tavrix'))
})

test('says why a project does not open', async () => {
  for (const [content, message] of [
    ['{', /^Failed to read project file: /],
    ['[]', /^Invalid project file format$/],
    ['{}', /^Project file is missing a video path$/],
    ['{"videoPath":"  "}', /^Project file is missing a valid video path$/],
    ['{"videoPath":"/moved.mp4"}', /^Project video file not found: \/moved\.mp4$/],
  ] as const) {
    await writeFile(at('bad.tavrix'), content)
    expect(await openProjectFileAtPath(at('bad.tavrix'))).toMatchObject({ success: false, canceled: false, message: expect.stringMatching(message) })
  }
  expect(currentRecording.projectPath).toBeNull()
})

test('a project brings no file to the pages but media, unless the user has picked it', async () => {
  const [keys, film] = [join(userDataDir, 'sign-in.json'), join(userDataDir, 'film.raw')]
  const disguised = join(userDataDir, 'disguised.mp4')
  for (const path of [keys, film]) await writeFile(path, 'private')
  await symlink(keys, disguised)
  const open = async (videoPath: string) => {
    await writeFile(at('given.tavrix'), JSON.stringify({ videoPath, editor: {} }))
    return openProjectFileAtPath(at('given.tavrix'))
  }
  for (const path of [keys, disguised, film]) {
    expect(await open(path), path).toMatchObject({ success: false, message: expect.stringContaining(path) })
    expect([path, keys].map(isReadableMediaPath), path).toEqual([false, false])
  }
  expect(currentRecording.projectPath).toBeNull()

  dialogAnswer = film
  await openVideoFilePicker(page)
  expect(await open(film)).toMatchObject({ success: true })
})

test('lists saved and recent projects and deletes only those of the projects folder', async () => {
  const afar = join(userDataDir, 'afar.lumenfold')
  await writeFile(afar, JSON.stringify({ videoPath: video }))
  await openProjectFileAtPath(afar)
  for (let index = 0; index < 20; index++) await writeFile(at(`${index}.tavrix`), '{}')
  await writeFile(at('plain.json'), '{}')
  await writeFile(at('3.tavrix.preview.png'), 'png')
  const { entries } = await listProjectFiles()
  expect(entries).toHaveLength(21)
  expect(entries.find((entry) => entry.path === afar)).toMatchObject({ name: 'afar', isCurrent: true, isInProjectsDirectory: false, thumbnailPath: null })
  expect(entries.find((entry) => entry.name === '3')).toMatchObject({ isInProjectsDirectory: true, thumbnailPath: at('3.tavrix.preview.png') })
  expect(isServableMediaPath(at('3.tavrix.preview.png'))).toBe(true)
  expect(await readRecentProjects()).toHaveLength(16)

  expect(await deleteProject(at('3.tavrix'))).toEqual({ success: true })
  expect(await stat(at('3.tavrix.preview.png')).catch(() => null)).toBeNull()
  expect(await deleteProject(at('3.tavrix'))).toEqual({ success: false, error: 'File not found' })
  for (const path of [afar, at('plain.json'), at('../x.tavrix'), projects, 7]) {
    expect(await deleteProject(path)).toEqual({ success: false, error: 'Not a deletable project' })
  }
})
