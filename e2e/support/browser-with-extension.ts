// A real browser with a companion extension as small as can be: while a recording runs it tells five steps a second, each
// with the wall clock as its text, and after the stop it hands over all of them.

import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type BrowserContext } from 'playwright-core'

export const stepEveryMs = 200

/**
 * The source of the extension's service worker, with the port and the interval written in as plain
 * numbers. Each message stops the ticking, and only a start begins it again, with an empty list,
 * so no step carries over from one recording to the next. `t` counts from the `startedAt` that
 * came with the start: with 1000 there and a clock at 1400, `t` is 400 and `preview` is "1400".
 */
const script = (port: number) => `
  const socket = new WebSocket('ws://127.0.0.1:${port}/?role=chrome')
  const tell = (message) => socket.send(JSON.stringify(message))
  let steps = []
  let timer
  socket.onopen = () => {
    tell({ type: 'extension:hello', extensionId: chrome.runtime.id, buildId: 'test', profileEmail: 'ada@example.com' })
    // The browser ends the script of an extension that is quiet for half a minute.
    setInterval(() => tell({ type: 'alive' }), 10_000)
  }
  socket.onmessage = ({ data }) => {
    const { type, sessionId, startedAt } = JSON.parse(data)
    clearInterval(timer)
    if (type === 'recording:start') {
      steps = []
      timer = setInterval(() => {
        const now = Date.now()
        const event = { t: now - startedAt, type: 'input', preview: String(now), client: 'ada' }
        steps.push(event)
        tell({ type: 'event:live', event })
      }, ${stepEveryMs})
    }
    if (type === 'recording:stop') tell({ type: 'events:upload', sessionId, clientId: 'ada', events: steps })
  }`

export interface BrowserWithExtension {
  context: BrowserContext
  close(): Promise<void>
}

/**
 * Resolves once the browser runs, which may be before the extension has said hello. The socket is
 * opened once and not retried, so something must already listen on `port`.
 */
export async function openBrowserWithExtension(port: number): Promise<BrowserWithExtension> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrix-browser-'))
  const extension = join(folder, 'extension')
  mkdirSync(extension)
  writeFileSync(join(extension, 'manifest.json'), JSON.stringify({
    manifest_version: 3, name: 'Steps', version: '1.0', background: { service_worker: 'background.js' },
  }))
  writeFileSync(join(extension, 'background.js'), script(port))
  // Extensions need a persistent profile. `headless: false` keeps Playwright from adding its own
  // headless switch; the new mode in `args` shows no window either, but does run extensions.
  const context = await chromium.launchPersistentContext(join(folder, 'profile'), {
    executablePath: process.env.TAVRIX_CHROMIUM ?? '/usr/bin/chromium',
    headless: false,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: ['--headless=new', '--no-sandbox', `--load-extension=${extension}`],
  })
  return {
    context,
    close: async () => {
      // The browser goes first, as it writes to its profile inside the folder until it ends.
      await context.close()
      await rm(folder, { recursive: true, force: true, maxRetries: 25, retryDelay: 100 })
    },
  }
}
