import { spawn } from 'node:child_process'
import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket } from 'ws'

export interface BarePage {
  /** Of the engine, which has started all of its others. */
  processId: number
  /** The value that an expression comes to, once it is there. */
  evaluate(expression: string): Promise<unknown>
  close(): Promise<void>
}

/**
 * A page in an engine of its own, for measuring memory: test drivers have the engine keep hundreds of megabytes of what a
 * page and its workers load, in the page's own process.
 */
export async function openBarePage(url: string, switches: readonly string[]): Promise<BarePage> {
  const profile = mkdtempSync(join(tmpdir(), 'bare-page-'))
  const engine = spawn('/usr/bin/chromium', [
    '--headless=new', '--remote-debugging-port=0', `--user-data-dir=${profile}`, '--no-first-run', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), ...switches, url,
  ], { stdio: ['ignore', 'ignore', 'pipe'] })
  const ended = new Promise<void>((resolve) => engine.once('exit', () => resolve()))
  const close = async () => {
    engine.kill()
    await ended
    // Processes of the engine may outlive it for a moment, and still write.
    await rm(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }
  try {
    const port = await new Promise<string>((resolve, reject) => {
      let text = ''
      engine.stderr.on('data', (data) => {
        const [, found] = /listening on ws:\/\/127\.0\.0\.1:(\d+)/.exec((text += data)) ?? []
        if (found) resolve(found)
      })
      engine.once('exit', () => reject(new Error(`The engine ended: ${text}`)))
    })
    const pages = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as { type: string; webSocketDebuggerUrl: string }[]
    const socket = new WebSocket(pages.find(({ type }) => type === 'page')!.webSocketDebuggerUrl)
    await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
    let asked = 0
    return {
      processId: engine.pid!,
      evaluate: (expression) => new Promise((resolve, reject) => {
        const id = (asked += 1)
        socket.on('message', function receive(data) {
          const answer = JSON.parse(String(data))
          if (answer.id !== id) return
          socket.off('message', receive)
          const { result, exceptionDetails } = answer.result ?? { exceptionDetails: { text: answer.error.message } }
          if (exceptionDetails) reject(new Error(exceptionDetails.exception?.description ?? exceptionDetails.text))
          else resolve(result.value)
        })
        socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params: { expression, awaitPromise: true, returnByValue: true } }))
      }),
      close,
    }
  } catch (error) {
    await close()
    throw error
  }
}
