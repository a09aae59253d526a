/*
 * Puts media and projects on a share that falls silent midway, then checks that work beside it
 * still gets done first. Whatever the share has to hold is written, approved and opened before the
 * mount, as nothing there answers afterwards. Calls that need the share are started and left
 * pending, and later steps race against them. In the end those calls must have come back with
 * failures instead of hanging. A second test has a child process end while its request for a file
 * is still open.
 */
import { userDataDir } from '../../testing/own-user-data'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { DesktopWindow } from '../../desktop/desktop'
import { mountSilentShare } from '../../testing/small-disk'
import { approveMediaFile, approveMediaPath } from '../media/approved-media'
import { currentRecording } from './current-recording'
import { loadCurrentProjectFile, loadRecordingProject, openProjectFileAtPath } from './project-library'
import { saveProjectFile, saveProjectFileNamed, saveRecordingProject } from './save-project'

const share = join(userDataDir, 'share')
/**
 * Three of the four lie on the share; `here` lies next to it and stays within reach.
 */
const [song, picture, afar, here] = [join(share, 'song.mp3'), join(share, 'sea.png'), join(share, 'afar.mp4'), join(userDataDir, 'here.mp4')]
const film = (videoPath: string, editor: object = {}) => ({ version: 1, projectId: videoPath, videoPath, editor })
const readEdits = async (path: string) => JSON.parse(await readFile(path, 'utf8')).editor

/** Whoever waits for the share does so for 20 s. */
const isFirst = (one: Promise<unknown>, others: Promise<unknown>[]) => Promise.race([one.then(() => true), ...others.map((other) => other.then(() => false))])

test('a share that stops answering holds up only what lies there: all else opens and is stored', async ({ skip }) => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  const projects = join(share, 'Projects')
  await mkdir(projects, { recursive: true })
  for (const path of [song, picture, afar, here]) {
    await writeFile(path, 'media')
    approveMediaPath(path)
  }
  // The first project lies within reach but names a song and a picture on the share; the second
  // lies on the share itself.
  const [withSong, onShare] = [join(userDataDir, 'With song.tavrix'), join(projects, 'Afar.tavrix')]
  const { revision } = await saveRecordingProject(here, film(here), null)
  await writeFile(withSong, JSON.stringify(film(here, { wallpaper: picture, backgroundMusic: { audioPath: song } })))
  await writeFile(onShare, JSON.stringify(film(afar)))
  // Opened while the share still answers, because the save below has to pass this revision.
  const opened = await openProjectFileAtPath(onShare)
  if (!mountSilentShare(share)) return skip()

  const page = {} as DesktopWindow
  // More than there are threads for files.
  const played = Array.from({ length: 6 }, () => approveMediaFile(song))
  const saved = [
    saveProjectFile(page, film(afar, { turn: 1 }), '', onShare, undefined, { revision: opened.revision, quietly: true }),
    saveRecordingProject(afar, film(afar, { turn: 1 }), null),
  ]
  // Six approvals and two saves: if any of these eight settles before the step under test,
  // `isFirst` gives false.
  const waiting = [...played, ...saved]
  const save = saveRecordingProject(here, film(here, { turn: 1 }), revision)
  expect(await isFirst(save, waiting)).toBe(true)
  expect([(await save).success, await readEdits(`${here}.project.json`)]).toEqual([true, { turn: 1 }])

  // Opening must not wait for the song and the picture, and the project must still name both
  // although neither can be reached.
  const open = openProjectFileAtPath(withSong)
  expect(await isFirst(open, waiting)).toBe(true)
  expect(await open).toMatchObject({ success: true, project: { editor: { wallpaper: picture, backgroundMusic: { audioPath: song } } } })
  expect(await loadCurrentProjectFile()).toMatchObject({ success: true, path: withSong })
  const name = saveProjectFileNamed(film(here, { turn: 2 }), 'Named')
  expect(await isFirst(name, waiting)).toBe(true)
  expect(await readEdits((await name).path!)).toEqual({ turn: 2 })

  // What was chosen last stays, whenever the others come to their end.
  const late = openProjectFileAtPath(onShare)
  // This one is asked for second but gets done while `late` still waits for the share. The late
  // one then has to fail and leave the current project path alone.
  await openProjectFileAtPath(withSong)
  expect(await late).toMatchObject({ success: false })
  expect(currentRecording.projectPath).toBe(withSong)
  // Null although the song's path was approved above: a name alone is not enough when the file
  // cannot be looked at.
  expect(await Promise.all(played)).toEqual(played.map(() => null))
  for (const answer of await Promise.all(saved)) expect(answer).toMatchObject({ success: false, error: expect.stringContaining('does not answer') })
  expect(await loadRecordingProject(afar)).toMatchObject({ success: false, error: expect.stringContaining('does not answer') })
})

test('the application ends although a disk still owes it an answer', async ({ skip }) => {
  const folder = join(userDataDir, 'silent')
  await mkdir(folder)
  if (!mountSilentShare(folder)) return skip()
  const program = spawn(process.execPath, ['--import', 'tsx', '-e', `
    import { open } from 'node:fs'
    import { endDespiteSilence, isAnsweringSoon } from ${JSON.stringify(join(import.meta.dirname, '../storage/answering-disks.ts'))}
    process.on('exit', endDespiteSilence)
    open(${JSON.stringify(join(folder, 'film.mp4'))}, () => {})
    void isAnsweringSoon(${JSON.stringify(folder)}).then(() => process.exit())
  `], { stdio: 'inherit' })
  // A child held back by its open request would never close, and the test would run into its time
  // limit.
  await once(program, 'close')
})
