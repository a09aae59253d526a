// Everything that wants the editor to go, alone and in pairs: what is unsaved is never lost without the user's word,
// there is one question at a time, and its answer holds for everybody who waits for it.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { Page } from 'playwright-core'
import { freePort } from '../testing/free-port'
import { Agent } from './support/agent'
import { makePlainBuild, TestApplication, type PageKind } from './support/application'
import { pause, TestScreen, waitFor } from './support/screen'

let screen: TestScreen
let root: string
let application: TestApplication | null = null

beforeAll(async () => {
  screen = await TestScreen.open()
  // Each page begins to listen half a second late and notes what it is asked.
  root = makePlainBuild(`<!doctype html><title>Tavrix</title><body style="background: teal">
    <script>
      window.asked = []
      window.answer = false
      if (location.search.includes('editor') && localStorage.hurry) {
        window.answer = true
        appApi.setHasUnsavedChanges(true)
        appApi.openRecorder()
      }
      setTimeout(() => {
        appApi.onRequestSaveBeforeClose((request) => {
          asked.push(request?.silent ? 'silent save' : 'save')
          localStorage.lastRequest = asked.at(-1)
          return answer
        })
        appApi.onCountdownTick((seconds) => asked.push(seconds))
      }, 500)
      appApi.hudOverlayRendererReady()
    </script>`)
})
afterAll(async () => {
  await application?.stop()
  await screen?.close()
  rmSync(root, { recursive: true, force: true })
})

/** Also waits until the host has taken in the answer before: until then it does not hear of a further wish to close. */
const answerSavesWith = (page: Page, saved: boolean) => page.evaluate(async (value) => {
  Object.assign(window, { answer: value })
  await window.appApi!.getPlatform()
}, saved)
const askedOf = (page: Page) => page.evaluate(() => (window as unknown as { asked: unknown[] }).asked)
/** Those that the user has asked for: what can be stored is stored before anybody is asked. */
const savesOf = async (page: Page) => (await askedOf(page)).filter((request) => request === 'save')

/** The editor with unsaved changes; the application goes on from the last test when it still runs. */
async function openEditor(): Promise<Page> {
  if (!application?.isRunning) {
    // One that has ended by itself still has its folder.
    await application?.stop()
    application = await TestApplication.start({ screen, root })
  }
  const from = (await application.findPage('home')) ?? (await application.findPage('hud-overlay'))
  if (from && !(await application.findPage('editor'))) await from.evaluate(() => window.appApi!.switchToEditor())
  const editor = await application.page('editor')
  await waitFor('the editor', async () => (await editorWindow()).visible)
  // Only then the host guards it.
  await editor.waitForLoadState()
  await editor.evaluate(async () => {
    window.appApi!.setHasUnsavedChanges(true)
    // Answered after the message has arrived.
    await window.appApi!.getPlatform()
  })
  return editor
}

const editorWindow = () => waitFor("the editor's window", async () =>
  (await screen.findWindows('^Tavrix')).find(({ visible, width }) => visible && width > 1500))

const wishes = {
  close: async () => screen.closeWindow((await editorWindow()).id),
  home: (editor: Page) => editor.evaluate(() => void window.appApi!.openHome()),
  record: (editor: Page) => editor.evaluate(() => void window.appApi!.openRecorder()),
  quit: () => void application!.process.kill('SIGTERM'),
}
type Wish = keyof typeof wishes

const isOpen = async (kind: PageKind) => (await application!.findPage(kind)) !== null

test.each(['close', 'home', 'quit'] as const)('what the editor puts down as its window closes (%s) arrives, however long that takes it', async (wish) => {
  onTestFinished(async () => {
    await application?.stop()
    application = null
  })
  const editor = await openEditor()
  await editor.evaluate(async () => {
    addEventListener('pagehide', () => {
      for (const end = performance.now() + 1500; performance.now() < end;);
      window.appApi!.setAppSetting('lastWords', 'heard')
    })
    window.appApi!.setHasUnsavedChanges(false)
    await window.appApi!.getPlatform()
  })
  await wishes[wish](editor)
  await waitFor('its last words', () => readFileSync(join(application!.userDataDir, 'app-settings.json'), 'utf8').includes('heard'), { timeoutMs: 20_000 })
})

describe('the question about unsaved changes', () => {
  afterEach(async () => {
    await application?.stop()
    application = null
  })

  test('Cancel and a refused save keep the editor, a done save lets it go', async () => {
    const editor = await openEditor()
    await wishes.close()
    await application!.answerQuestion('Cancel')
    await wishes.close()
    await application!.answerQuestion('Save & Close')
    await waitFor('the save', async () => (await savesOf(editor)).length === 1)
    await pause(300)
    expect([await isOpen('editor'), (await askedOf(editor)).at(-1)]).toEqual([true, 'save'])
    await answerSavesWith(editor, true)
    await wishes.close()
    await waitFor('the editor to close', async () => !(await isOpen('editor')))
  })

  test('an impatient user who closes it twice is asked once', async () => {
    await openEditor()
    await wishes.close()
    await wishes.close()
    await waitFor('the question', async () => (await application!.openQuestions()).length > 0)
    await pause(500)
    expect(await application!.openQuestions()).toHaveLength(1)
    await application!.answerQuestion('Cancel')
    await pause(500)
    expect([await isOpen('editor'), (await application!.openQuestions()).length]).toEqual([true, 0])
  })

  test('an editor that is busy for seconds is asked about as well', async () => {
    const editor = await openEditor()
    const busy = editor.evaluate(() => {
      for (const endMs = Date.now() + 4000; Date.now() < endMs;);
    })
    await wishes.close()
    await busy
    await application!.answerQuestion('Cancel')
    expect(await isOpen('editor')).toBe(true)
  })

  test('a new recording saves quietly, also when the page begins to listen late', async () => {
    application = await TestApplication.start({ screen, root })
    const home = await application.page('home')
    await home.evaluate(() => {
      localStorage.hurry = 'yes'
      void window.appApi!.switchToEditor()
    })
    const bar = await application!.page('hud-overlay')
    await waitFor('the editor to close', async () => !(await isOpen('editor')))
    expect(await bar.evaluate(() => localStorage.lastRequest)).toBe('silent save')

    // Long enough to be seen on a busy machine; then a short one to its end.
    const answer = bar.evaluate(() => window.appApi!.startCountdown(60))
    const countdown = await application!.page('countdown')
    await waitFor('a tick', async () => (await askedOf(countdown)).length > 0)
    await bar.evaluate(() => window.appApi!.cancelCountdown())
    expect(await answer).toEqual({ success: false, cancelled: true })
    expect(await bar.evaluate(() => window.appApi!.startCountdown(1))).toEqual({ success: true })
  })
})

test('an export without a place is asked about, and an agent that wants to record is told of it', async () => {
  const port = await freePort()
  application = await TestApplication.start({ screen, root, environment: { TAVRIX_MCP_PORT: String(port) } })
  const editor = await openEditor()
  await editor.evaluate(async () => {
    window.appApi!.setHasUnsavedChanges(false)
    await window.appApi!.openExportStream()
  })
  for (const wish of ['close', 'home', 'record'] as const) {
    await wishes[wish](editor)
    await application.answerQuestion('Cancel')
    expect(await isOpen('editor'), wish).toBe(true)
  }
  const agent = await Agent.connect(port)
  expect(await agent.ask('start_recording')).toContain('An export is running')
  await agent.close()
  await wishes.home(editor)
  await application.answerQuestion('End Export & Close')
  await waitFor('Home', () => isOpen('home'))
  // The next test would take the one that is still closing for its own.
  await waitFor('the editor to close', async () => !(await isOpen('editor')))
})

describe('two wishes meet', () => {
  const names = Object.keys(wishes) as Wish[]
  const pairs = names.flatMap((first) => names.filter((second) => second !== first).map((second) => [first, second] as const))

  /** Where the user ends up: the application's end wins, then the place asked for last. */
  const outcome = (first: Wish, second: Wish): Wish => {
    if (first === 'quit' || second === 'quit') return 'quit'
    return second === 'close' ? first : second
  }

  test.each(pairs)('%s, then %s', async (first, second) => {
    const editor = await openEditor()
    const askBoth = async () => {
      await wishes[first](editor)
      await waitFor('the question', async () => (await application!.openQuestions()).length === 1)
      await wishes[second](editor)
      await pause(300)
      expect(await application!.openQuestions()).toHaveLength(1)
    }

    await askBoth()
    await application!.answerQuestion('Cancel')
    await pause(500)
    expect([application!.isRunning, await isOpen('editor'), (await application!.openQuestions()).length]).toEqual([true, true, 0])

    await askBoth()
    await application!.answerQuestion('Discard & Close')
    const end = outcome(first, second)
    if (end === 'quit') {
      expect(await application!.waitForExit()).toBe(0)
      return
    }
    await waitFor('the editor to close', async () => !(await isOpen('editor')))
    await application!.page(end === 'home' ? 'home' : 'hud-overlay')
    // It goes last, and the next test would take it for one that stays.
    if (end !== 'home') await waitFor('Home to close', async () => !(await isOpen('home')))
    await pause(500)
    expect(application!.isRunning).toBe(true)
  })
})
