// The built application on a test screen, with a user-data folder and a debugging port of its own, so that tests
// can run side by side.

import { spawn, type ChildProcess } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { freePort } from '../../testing/free-port'
import { LONGEST_WAIT_MS, waitFor, type TestScreen } from './screen'

/** Where `dist` and `dist-host` lie. Another build is tried with `TAVRIX_TEST_ROOT`. */
export const BUILD_ROOT = resolve(process.env.TAVRIX_TEST_ROOT ?? join(import.meta.dirname, '..', '..'))

export type PageKind = 'home' | 'editor' | 'hud-overlay' | 'source-selector' | 'countdown' | 'update-toast'

/** What this needs of a screen with hands and eyes on it. */
export type ApplicationScreen = Pick<TestScreen, 'environment' | 'movePointer' | 'click' | 'press'> & {
  findWindows(title: string): Promise<{ width: number; visible: boolean }[]>
}

export interface ApplicationOptions {
  screen: ApplicationScreen
  /** Another folder with `dist` and `dist-host`, such as one of `makePlainBuild`. */
  root?: string
  /** An installed release's launcher, in place of the built host. */
  program?: string
  /** Kept after the end; without one the application gets a new folder that goes with it. */
  userDataDir?: string
  environment?: NodeJS.ProcessEnv
  args?: string[]
}

export function makeUserDataDir(): string {
  return mkdtempSync(join(tmpdir(), 'tavrix-test-'))
}

/**
 * The built host with pages of the test's own in place of the bundle: for what the host must do whatever its pages
 * show. Remove the folder afterwards.
 */
export function makePlainBuild(page: string): string {
  const root = mkdtempSync(join(tmpdir(), 'tavrix-plain-'))
  cpSync(join(BUILD_ROOT, 'dist-host'), join(root, 'dist-host'), { recursive: true })
  symlinkSync(join(BUILD_ROOT, 'node_modules'), join(root, 'node_modules'))
  symlinkSync(join(BUILD_ROOT, 'package.json'), join(root, 'package.json'))
  mkdirSync(join(root, 'dist'))
  for (const name of ['app-icons', 'rec-button.png']) symlinkSync(join(BUILD_ROOT, 'dist', name), join(root, 'dist', name))
  // The content policy runs no scripts that stand in the page itself.
  const html = page.replace(/<script>(.*?)<\/script>/s, (_tag, code: string) => {
    writeFileSync(join(root, 'dist', 'page.js'), code)
    return '<script src="/page.js"></script>'
  })
  writeFileSync(join(root, 'dist', 'index.html'), html)
  return root
}

/** Of what the page shows, in screen pixels, as far as it knows. */
const cornerOnScreen = (page: Page) => page.evaluate(() => ({
  x: window.screenX + (window.outerWidth - window.innerWidth) / 2,
  y: window.screenY + window.outerHeight - window.innerHeight,
}))

export class TestApplication {
  /** Everything that the host has printed. */
  output = ''
  exitCode: number | null = null
  private browser: Browser | null = null
  /** What the content policy has kept from the pages. */
  readonly blocked: string[] = []

  private constructor(
    readonly process: ChildProcess,
    readonly screen: ApplicationScreen,
    readonly userDataDir: string,
    private readonly debugPort: number,
    private readonly removesUserData: boolean,
    private readonly hasPagesOfTheTest: boolean,
  ) {
    // Not at its exit: its last words may still be on their way then.
    process.once('close', (code, signal) => {
      this.exitCode = code ?? -1
      if (signal) this.output += `\nended by ${signal}`
    })
    for (const stream of [process.stdout!, process.stderr!]) {
      stream.setEncoding('utf8').on('data', (text: string) => {
        this.output += text
      })
    }
  }

  /** Starts it without waiting for anything. */
  static async launch({ screen, root = BUILD_ROOT, program, userDataDir, environment, args = [] }: ApplicationOptions): Promise<TestApplication> {
    const folder = userDataDir ?? makeUserDataDir()
    const [debugPort, bridgePort] = await Promise.all([freePort(), freePort()])
    const command = program ? [program] : [process.execPath, join(root, 'dist-host', 'main.js')]
    const child = spawn(command[0], [...command.slice(1), ...args], {
      // English, whatever the desktop speaks.
      env: { ...screen.environment, UV_THREADPOOL_SIZE: '32', LC_ALL: 'C.UTF-8', TAVRIX_USER_DATA_DIR: folder, TAVRIX_DEBUG_PORT: String(debugPort), CORVANE_PORT: String(bridgePort), ...environment },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    return new TestApplication(child, screen, folder, debugPort, !userDataDir, realpathSync(join(root, 'dist')) !== realpathSync(join(BUILD_ROOT, 'dist')))
  }

  /** Starts it and waits for the page of its first window. */
  static async start(options: ApplicationOptions, firstPage: PageKind = 'home'): Promise<TestApplication> {
    const application = await TestApplication.launch(options)
    try {
      await application.page(firstPage)
      return application
    } catch (error) {
      await application.stop()
      throw new Error(`The application did not start:\n${application.output}`, { cause: error })
    }
  }

  get isRunning(): boolean {
    return this.exitCode === null
  }

  /** A driver that comes in the middle of a page's first load can make it fail, so this one waits for a loaded page. */
  private async connect(): Promise<Browser> {
    if (this.browser?.isConnected()) return this.browser
    const engine = `http://127.0.0.1:${this.debugPort}`
    await waitFor('a first page', async () => {
      const pages = await (await fetch(`${engine}/json/list`)).json() as { url: string }[]
      return pages.some(({ url }) => url.includes('windowType='))
    })
    this.browser = await chromium.connectOverCDP(engine, { timeout: 5000 })
    // Without a listener the driver lets windows close that the host wants to ask about.
    for (const context of this.browser.contexts()) {
      context.setDefaultTimeout(LONGEST_WAIT_MS)
      context.on('dialog', () => {})
      context.on('console', (message) => {
        if (message.text().includes('Content Security Policy')) this.blocked.push(message.text())
      })
    }
    return this.browser
  }

  async openPages(): Promise<Page[]> {
    return (await this.connect()).contexts().flatMap((context) => context.pages())
  }

  async findPage(kind: PageKind): Promise<Page | null> {
    return (await this.openPages()).findLast((page) => page.url().includes(`windowType=${kind}`)) ?? null
  }

  /** The page of a window that is open or will soon be. Looked for anew each time: the one before it may still be closing. */
  async page(kind: PageKind): Promise<Page> {
    return waitFor(`the ${kind} window`, async () => {
      const page = await this.findPage(kind)
      await page?.waitForLoadState('domcontentloaded')
      // While an extension starts, the host is out of everybody's reach, a test's too.
      const waitsForExtensions = kind === 'editor' && !this.hasPagesOfTheTest
      const isReady = !waitsForExtensions || await page?.evaluate(() => performance.getEntriesByName('extensions-started').length > 0)
      return isReady && page
    })
  }

  /** The recording bar, once it stands on the screen: its page is ready before. */
  async shownBar(): Promise<Page> {
    return waitFor('the bar on the screen', async () => {
      const bar = await this.page('hud-overlay')
      // Under Wayland the window is only as wide as what is seen.
      const widths = await bar.evaluate(() => [window.outerWidth, Math.round(document.querySelector('[data-hud-piece]')!.getBoundingClientRect().width)])
      return (await this.screen.findWindows('^Tavrix$')).some(({ visible, width }) => visible && widths.includes(width)) && bar
    })
  }

  /** The next recording bar counts a minute: time enough to call it off, also on a busy machine. */
  async countLong(): Promise<void> {
    const answer = await (await this.openPages())[0].evaluate(() => window.appApi!.setCountdownDelay(60))
    if (!answer.success) throw new Error(`The countdown could not be set: ${answer.error}`)
  }

  /** Opens a project from Home, and waits until its editor shows it. */
  async openProject(path: string): Promise<Page> {
    const home = await this.page('home')
    await home.evaluate(async (project) => {
      await window.appApi!.openProjectFileAtPath(project)
      void window.appApi!.switchToEditor()
    }, path)
    return this.shownEditor()
  }

  /** The same with a recording, from Home or from the bar. */
  async openRecording(path: string): Promise<Page> {
    const from = await waitFor('Home or the bar', async () => (await this.findPage('home')) ?? (await this.findPage('hud-overlay')))
    await from.evaluate(async (video) => {
      await window.appApi!.setCurrentVideoPath(video)
      void window.appApi!.switchToEditor()
    }, path)
    return this.shownEditor()
  }

  /** The editor, once its preview shows the recording. */
  async shownEditor(): Promise<Page> {
    const page = await waitFor('the preview', async () => {
      const editor = await this.page('editor')
      return (await editor.locator('[data-ready=true]').count()) > 0 && editor
    })
    await this.seen(page)
    return page
  }

  /** Waits for a page's window: until it stands on the screen, clicks and keys go elsewhere, however ready the page is. */
  async seen(page: Page): Promise<void> {
    await waitFor('the window on the screen', async () => {
      const title = (await page.title()).replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
      return (await this.screen.findWindows(`^${title}`)).some(({ visible }) => visible)
    })
  }

  /** The application's own message boxes that are open now. */
  async openQuestions(): Promise<Page[]> {
    const others = (await this.openPages()).filter((page) => !page.url().includes('windowType='))
    const isQuestion = await Promise.all(others.map((page) => page.locator('[role=alertdialog]').count().catch(() => 0)))
    return others.filter((_, place) => isQuestion[place] > 0)
  }

  /** Presses a button of the message box that is open or will soon be, and waits until it has gone. */
  async answerQuestion(button: string): Promise<void> {
    const question = await waitFor('a question', async () => (await this.openQuestions())[0])
    const gone = question.waitForEvent('close')
    await this.click(question, `button:text-is("${button}")`)
    await gone
  }

  /** Clicks the middle of an element with the real pointer. */
  async click(page: Page, selector: string): Promise<void> {
    // A page is ready before its window shows, and before it knows where that stands.
    const { x, y } = await waitFor('the element under the pointer', async () => {
      const place = await this.placeOnScreen(page, selector)
      await this.screen.movePointer(place.x, place.y)
      const isUnderPointer = await page.evaluate(() => document.querySelector(':hover') !== null)
      const { x, y } = await this.placeOnScreen(page, selector)
      return isUnderPointer && Math.hypot(x - place.x, y - place.y) < 3 && place
    })
    await this.screen.click(x, y)
  }

  /** To the clipboard: a path that is pasted arrives whole, while file dialogs complete what is typed in the middle of it. */
  async copy(page: Page, text: string): Promise<void> {
    await page.evaluate((copied) => {
      addEventListener('copy', (event) => {
        event.clipboardData!.setData('text/plain', copied)
        event.preventDefault()
        event.stopImmediatePropagation()
      }, { capture: true, once: true })
      document.execCommand('copy')
    }, text)
  }

  /** Presses a real key until the control of this name has the keyboard. */
  async focusByKey(page: Page, key: string, name: string): Promise<void> {
    const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent ?? '')
    const passed: string[] = []
    while ((await focused()) !== name) {
      if (passed.length === 40) throw new Error(`${key} does not lead to ${name}, but to ${passed.join(', ')}`)
      // One more would lead too far.
      await this.pressHeard(page, key)
      passed.push(await focused())
    }
  }

  /** Presses a real key, and waits until the page has heard of it: on a busy machine that comes late. Not for Return. */
  async pressHeard(page: Page, key: string): Promise<void> {
    // The key before this one may still be on its way, and so may the Shift that was held with it.
    const heard = await page.evaluateHandle((name) => ({
      key: new Promise<void>((done) => {
        const listener = (event: KeyboardEvent) => {
          if (!event.key.endsWith(name)) return
          window.removeEventListener('keyup', listener, { capture: true })
          done()
        }
        window.addEventListener('keyup', listener, { capture: true })
      }),
    }), key.split('+').at(-1)!)
    await this.screen.press(key)
    await heard.evaluate(async ({ key }) => void (await key))
  }

  /** The middle of an element in screen pixels, where it comes to rest: a hand follows what still slides in. */
  async placeOnScreen(page: Page, selector: string): Promise<{ x: number; y: number }> {
    const element = page.locator(selector).first()
    if (!await element.isVisible()) throw new Error(`Nothing to see of ${selector}`)
    await element.evaluate(async (moved) => {
      const animations = document.getAnimations().filter(({ effect, playState }) =>
        playState === 'running' && (effect as KeyframeEffect).target?.contains(moved) && effect!.getComputedTiming().endTime !== Infinity)
      await Promise.allSettled(animations.map(({ finished }) => finished))
    })
    const box = await element.boundingBox()
    if (!box) throw new Error(`Nothing to see of ${selector}`)
    const corner = await cornerOnScreen(page)
    return { x: corner.x + box.x + box.width / 2, y: corner.y + box.y + box.height / 2 }
  }

  /** The log of this run in the user-data folder. */
  debugLog(): string {
    try {
      return readFileSync(join(this.userDataDir, 'wrenlow-debug.log'), 'utf8')
    } catch {
      return ''
    }
  }

  /** An export that runs by itself takes minutes on a busy machine. */
  async waitForExit(timeoutMs = 240_000): Promise<number> {
    await waitFor('the end of the application', () => !this.isRunning, { timeoutMs })
    return this.exitCode!
  }

  /** Ends one that has started anew by itself, and is no longer the process that a test started. */
  async endWithWindow(page: Page): Promise<void> {
    await page.close({ runBeforeUnload: true })
    const isEngine = (name: string) => {
      try {
        return readFileSync(`/proc/${name}/cmdline`, 'utf8').includes(this.userDataDir)
      } catch {
        return false
      }
    }
    await waitFor('the end of the page engine', () => !readdirSync('/proc').some(isEngine))
  }

  /** Ends it as a closing session would, more and more firmly. Fails when the pages' content policy was in the way of something. */
  async stop(): Promise<void> {
    await this.browser?.close().catch(() => {})
    for (const signal of ['SIGTERM', 'SIGTERM', 'SIGKILL'] as const) {
      if (!this.isRunning) break
      this.process.kill(signal)
      await this.waitForExit(4000).catch(() => {})
    }
    // The page engine may still write for a moment, on a busy machine for many seconds.
    if (this.removesUserData) await rm(this.userDataDir, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
    const blocked = this.blocked.splice(0)
    if (blocked.length > 0) throw new Error(`The content policy blocked:\n${blocked.join('\n')}`)
  }
}
