// An installed extension draws without an end, and the editor comes back without it.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeUserDataDir, TestApplication } from './support/application'
import { makeProject } from './support/project-file'
import { TestScreen, waitFor } from './support/screen'

/**
 * Both tests share this state and run in order. The first leaves the extension disabled on disk,
 * so the second stops the application and turns the extension on again before it starts a new one.
 */
let screen: TestScreen
let userDataDir: string
let application: TestApplication
let project: string

const stored = () => JSON.parse(readFileSync(join(userDataDir, 'extension-state.json'), 'utf8')) as unknown
/**
 * This replaces the whole state file, and both calls come before a start, never while the
 * application is running.
 */
const turnOn = () => writeFileSync(join(userDataDir, 'extension-state.json'), '{ "endless": "active" }')

beforeAll(async () => {
  screen = await TestScreen.open({ width: 1280, height: 800 })
  userDataDir = makeUserDataDir()
  project = (await makeProject(userDataDir, 2)).project
  const extension = join(userDataDir, 'extensions', 'endless')
  mkdirSync(extension, { recursive: true })
  writeFileSync(join(extension, 'tavrix-extension.json'), JSON.stringify({ id: 'endless', name: 'Endless', version: '1', main: 'main.js', permissions: ['render'] }))
  // The hook never returns, so the first picture drawn with it blocks the page for good.
  writeFileSync(join(extension, 'main.js'), "export const activate = (api) => api.registerRenderHook('final', () => { for (;;); })")
  turnOn()
  application = await TestApplication.start({ screen, userDataDir })
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  if (userDataDir) await rm(userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
})

/**
 * The opening of the project is awaited, but the switch to the editor is not: its promise is
 * dropped on purpose, because the editor it leads to hangs.
 */
async function openHeldUpEditor(): Promise<void> {
  const home = await application.page('home')
  await home.evaluate(async (path) => {
    await window.appApi!.openProjectFileAtPath(path)
    void window.appApi!.switchToEditor()
  }, project)
}

const question = async () => {
  const box = await waitFor('a question', async () => (await application.openQuestions())[0])
  return box.textContent('#message')
}

/**
 * The question has to be answered before the editor is awaited. The stored state shows that the
 * extension stays off for later starts, too.
 */
async function expectEditorWithoutIt(): Promise<void> {
  expect(await question()).toBe('The editor stopped answering while extensions ran. Those that you installed are now off: Endless.')
  await application.answerQuestion('OK')
  await application.shownEditor()
  expect(stored()).toEqual({ endless: 'disabled' })
}

test('whoever is offered to open the editor again gets it without the extension', async () => {
  await openHeldUpEditor()
  expect(await question()).toBe('The editor does not answer. One of your extensions may be holding it up.')
  await application.answerQuestion('Open Again')
  await expectEditorWithoutIt()
})

test('after the application was killed with it, the next start leaves it out', async () => {
  await application.stop()
  turnOn()
  application = await TestApplication.start({ screen, userDataDir })
  await openHeldUpEditor()
  // Killing any earlier could hit the application before the extension had begun, and the next
  // start would have nothing to notice.
  await waitFor('the extension at work', () => existsSync(join(userDataDir, 'extensions-at-work')))
  // SIGKILL cannot be caught, so the application gets no chance to tidy up or to store a choice.
  // The next start has only what already lies on disk.
  application.process.kill('SIGKILL')
  await application.waitForExit()
  await application.stop()
  application = await TestApplication.start({ screen, userDataDir })
  await openHeldUpEditor()
  await expectEditorWithoutIt()
})
