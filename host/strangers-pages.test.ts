/*
 * Calls the host's operations as a page would and checks that its arguments alone get no file of
 * the user changed and nothing opened. The fake channels put each handler that the two
 * `register…Ipc` calls hand over into `handlers`, where `ask` finds it by its channel. The fake
 * desktop notes save dialogs in `asked` and opened paths in `opened`. Each case then compares
 * these lists and the folders on the disk with what was there before.
 */
import { userDataDir } from '../testing/own-user-data'
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { appApiOperations as operations } from '../bridge/operations'
import type { Desktop, DesktopWindow, PageChannels, SaveDialog } from '../desktop/desktop'
import { useChannels } from './bridge'
import { registerExportIpc } from './export/export-ipc'
import { registerLibraryIpc } from './library/library-ipc'
import { useDesktop } from './running-desktop'

const home = join(userDataDir, 'home')
const at = (name: string) => join(home, name)
/**
 * Outside `home`, so that a project which is saved where it belongs doesn't show in the listing of
 * `home`.
 */
const projects = join(userDataDir, 'recordings', 'Projects')
const video = join(userDataDir, 'recordings', 'recording-1700000000099.mp4')
/**
 * A shell that read this as part of its start file would run the words between the brackets.
 */
const document = { version: 1, videoPath: video, projectId: 'gift', editor: { words: '$(id > proof)' } }

/**
 * Filled by `answer` alone. `listen` and `answerSync` keep nothing, so `ask` throws for a channel
 * registered through them.
 */
const handlers = new Map<string, (page: DesktopWindow, ...args: unknown[]) => unknown>()
const page = { isGone: () => false, on: () => () => {}, send() {} } as unknown as DesktopWindow
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each operation answers something else
const ask = async (operation: { channel: string }, ...args: unknown[]): Promise<any> => handlers.get(operation.channel)!(page, ...args)

const asked: SaveDialog[] = []
const opened: string[] = []

beforeAll(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Set before the handlers are registered, so that the run works with the test's home and not
  // with that of whoever starts it.
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', at('.config'))
  useDesktop({
    windows: () => [],
    dialogs: { save: async (dialog: SaveDialog) => (asked.push(dialog), null) },
    system: {
      keepAwake: () => () => {},
      // A desktop without a file manager.
      revealFile: async () => { throw new Error('No program could show it') },
      // Of `x.desktop/x` the parent is the exported file itself, not a folder. Were it opened for
      // want of a file manager, its path would end up here.
      openPath: async (path: string) => void opened.push(path),
    },
  } as unknown as Desktop)
  const register = () => () => {}
  useChannels({ answer: (channel: string, handler: never) => (handlers.set(channel, handler), () => {}), listen: register, answerSync: register } as unknown as PageChannels)
  registerLibraryIpc()
  registerExportIpc()
})

beforeEach(async () => {
  // Emptied in place, since the fake desktop holds on to these very arrays.
  asked.length = 0
  opened.length = 0
  await rm(home, { recursive: true, force: true })
  await mkdir(at('.config'), { recursive: true })
  await mkdir(projects, { recursive: true })
  await writeFile(video, 'film')
  await writeFile(at('.profile'), 'export EDITOR=vi')
  await writeFile(at('code.project.json'), '{"name":"code"}')
})

/**
 * Leaves a finished export whose extension the page has chosen and whose content is a line for a
 * shell, not a film.
 */
async function exported(extension: string): Promise<string> {
  const { streamId, tempPath } = await ask(operations.openExportStream, { extension })
  await ask(operations.writeExportStreamChunk, streamId, 0, Buffer.from('id > proof'))
  await ask(operations.closeExportStream, streamId)
  return tempPath
}

/**
 * With `quietly` no dialog may come up, so a path that is not allowed has to end in a refusal. The
 * last test leaves it out and gets the dialog.
 */
const quietly = { revision: null, quietly: true }
const refused = { success: false }

/** What a page asks for, such as an extension's code, and what it gets. */
const wishes: [what: string, ask: () => Promise<unknown>, answer: object][] = [
  ['a project over a file of the user', () => ask(operations.saveProjectFile, document, 'x', at('.profile'), undefined, quietly),
    { ...refused, message: expect.stringContaining('No project has been opened at') }],
  ['a project where there is no file yet', () => ask(operations.saveProjectFile, document, 'x', at('.bash_profile'), undefined, quietly), refused],
  ['a project among the settings', () => ask(operations.saveProjectFile, { path: '/bin/bash' }, 'x', join(userDataDir, 'speech-program.json'), undefined, quietly), refused],
  ['a project over a file that it has had opened as one', async () => {
    // The answer doesn't matter: merely having asked to open `.profile` must not make it count as
    // a project that may be saved over.
    await ask(operations.openProjectFileAtPath, at('.profile'))
    return ask(operations.saveProjectFile, document, 'x', at('.profile'), undefined, quietly)
  }, refused],
  ['another name for a file of the user', () => ask(operations.saveProjectFileNamed, document, 'Mine', undefined, { path: at('.profile'), revision: null }),
    { success: true, path: join(projects, 'Mine.tavrix') }],
  ['the edits of a film that nobody has opened', () => ask(operations.loadRecordingProject, at('code')), refused],
  ['an export without a dialog that is no film', async () => ask(operations.finalizeExportedVideo, { tempPath: await exported('mp4'), fileName: '.bash_profile', toDownloads: true }),
    { success: true, path: at('.bash_profile.mp4') }],
  ['the folder of something "below" a file', async () => ask(operations.revealInFolder, join(await exported('desktop'), 'x')), refused],
]

test.each(wishes)('on a page’s word alone nothing is written over, moved or run: %s', async (_what, wish, answer) => {
  // The cases share `userDataDir`, which is not emptied between them, so only names that this wish
  // adds count.
  const before = await readdir(userDataDir)
  // Not every wish is refused. Some succeed under another path than the page gave: `.bash_profile`
  // becomes `.bash_profile.mp4`, which no shell reads at its start.
  expect(await wish()).toMatchObject(answer)
  expect([asked, opened]).toEqual([[], []])
  // Films are left out because an export may land in `home`. The same file without its `.mp4`
  // would fail here.
  expect((await readdir(home)).filter((name) => !name.endsWith('.mp4')).sort()).toEqual(['.config', '.profile', 'code.project.json'])
  expect(await readFile(at('.profile'), 'utf8')).toBe('export EDITOR=vi')
  expect((await readdir(userDataDir)).filter((name) => !before.includes(name) && name !== 'recent-projects.json')).toEqual([])
})

test('a save that the user asks for, and that may not go where the page says, asks where to', async () => {
  // The fake dialog answers null, as if the user had closed it, hence `canceled`. What it proposed
  // is built from the name `Tour` in the projects folder, not from the path that the page gave.
  expect(await ask(operations.saveProjectFile, document, 'Tour', at('.profile'), undefined, { revision: null })).toMatchObject({ canceled: true })
  expect(asked).toMatchObject([{ path: join(projects, 'Tour.tavrix') }])
  expect(await readFile(at('.profile'), 'utf8')).toBe('export EDITOR=vi')
})
