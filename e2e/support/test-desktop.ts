// The desktop layer by itself, with a small page that does what a test tells it to.

import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildPageScript } from '../../bridge/build-page-script'
import { beginDesktop, type Desktop, type DesktopWindow, type WindowOptions } from '../../desktop'
import type { TestScreen } from './screen'

const icon = join(import.meta.dirname, '../../public/app-icons/tavrix-512.png')

/**
 * The page's half of `run`: it evaluates the code it is sent and returns the outcome under the
 * same id. The indirect eval works in the global scope, and the await lets the code yield a
 * promise. Errors travel as strings.
 */
const page = `<!doctype html><title>Page</title><body style="margin:0;background:#204060">
<script>
  window.wrenlow.onAutomation(async ({ id, action }) => {
    let result
    try {
      result = { value: await (0, eval)(action) }
    } catch (error) {
      result = { error: String(error) }
    }
    window.wrenlow.automationResult(id, result)
  })
</script>`

export interface TestDesktop {
  desktop: Desktop
  origin: string
  open(options?: Partial<WindowOptions> & { query?: string }): Promise<DesktopWindow>
  /** Runs code in the window's page, by way of the bridge. */
  run<Answer>(window: DesktopWindow, code: string): Promise<Answer>
  stop(): Promise<void>
}

export async function startTestDesktop(screen: TestScreen | null, engineSwitches?: string[]): Promise<TestDesktop> {
  const folder = await mkdtemp(join(tmpdir(), 'tavrix-desktop-'))
  const pageScript = join(folder, 'page-script.js')
  await writeFile(pageScript, await buildPageScript())
  // The screen's variables must be in place before the desktop begins. They stay in this process's
  // environment after stop.
  if (screen) Object.assign(process.env, screen.environment)
  const server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(page))
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const begun = await beginDesktop({ name: 'Tavrix', icon, userDataDir: folder, pageScript, engineSwitches })
  const desktop = await begun!.start()
  desktop.usePageServer(server, origin)

  // Requests still waiting for the page, by id. `run` adds an entry before it sends, and the
  // listener below removes it with the answer; an unknown id is ignored.
  const answers = new Map<string, (result: { value?: unknown; error?: string }) => void>()
  desktop.pages.listen('corvane:automation-result', (_page, answer) => {
    const { id, result } = answer as { id: string; result: { value?: unknown; error?: string } }
    answers.get(id)?.(result)
    answers.delete(id)
  })
  return {
    desktop,
    origin,
    // `query` is taken out of the options because it belongs in the address. The rest is spread
    // last, so a caller can replace the defaults, even the url.
    async open({ query = '', ...options } = {}) {
      const window = await desktop.openWindow({
        url: `${origin}/${query}`, title: 'Window', bounds: { x: 100, y: 100, width: 600, height: 400 }, ...options,
      })
      await window.whenLoaded()
      return window
    },
    // For the code `1 + 1` the page answers { value: 2 } under the same id, and the promise
    // resolves with 2. A non-empty error rejects it instead.
    run: (window, code) => new Promise((resolve, reject) => {
      const id = crypto.randomUUID()
      answers.set(id, ({ value, error }) => error ? reject(new Error(error)) : resolve(value as never))
      window.send('corvane:automation', { id, action: code })
    }),
    async stop() {
      await desktop.stop()
      await begun!.instance.release()
      // Connections kept alive would hold up server.close, whose callback waits for the last of
      // them.
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
      // The page engine's last processes may still write for a moment.
      await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
    },
  }
}
