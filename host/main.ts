// Starts the application: one instance for each user-data folder. The page engine takes longest, so it is started
// first, and everything else loads meanwhile. What this file imports keeps the engine waiting.

import { mkdir } from 'node:fs/promises'
import { Ground } from '../desktop/x11/ground'
import { takeSingleInstance } from '../desktop/x11/system/single-instance'
import { appendDebugLog } from './debug-log'
import { APP_ROOT, DEBUG_PORT, USER_DATA_DIR } from './folders'
import { canQuit, isQuitting, quit } from './quit'

const IMPATIENCE_MS = 2000

/** An error in one feature must not end a recording in another. */
function surviveErrors(): void {
  const log = (title: string, console_: string) => (error: unknown) => {
    console.error(console_, error)
    appendDebugLog('rec', `${title}: ${error instanceof Error && error.stack ? error.stack : String(error)}`)
  }
  process.on('uncaughtException', log('UNCAUGHT EXCEPTION', '[main] Uncaught exception:'))
  process.on('unhandledRejection', log('UNHANDLED REJECTION', '[main] Unhandled rejection:'))
  for (const stream of [process.stdout, process.stderr]) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE') throw error
    })
  }
}

/** The session or the terminal ends. Who asks again after a while does not want to wait for a take any longer. */
function quitOnSignals(): void {
  let askedAtMs = 0
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!canQuit() || (isQuitting() && Date.now() - askedAtMs > IMPATIENCE_MS)) process.exit(1)
      if (!isQuitting()) askedAtMs = Date.now()
      void quit({ quietly: true })
    })
  }
}

async function main(): Promise<void> {
  surviveErrors()
  process.env.APP_ROOT = APP_ROOT
  const args = process.argv.slice(2)
  try {
    await mkdir(USER_DATA_DIR, { recursive: true, mode: 0o700 })
    const instance = await takeSingleInstance(USER_DATA_DIR, args)
    if (!instance) return
    quitOnSignals()
    const ground = await Ground.open({ userDataDir: USER_DATA_DIR, debugPort: DEBUG_PORT })
    const { startApplication } = await import('./application')
    await startApplication(instance, ground, args)
  } catch (error) {
    console.error(`Tavrix could not start: ${error instanceof Error ? error.message : String(error)}`)
    process.exit(1)
  }
}

void main()
