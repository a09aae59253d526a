// Starts the application: one instance for each user-data folder. The page engine takes longest, so it is started
// first, and everything else loads meanwhile. What this file imports keeps the engine waiting.

import { access, constants, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../bridge/error-text'
import { beginDesktop } from '../desktop'
import { appendDebugLog } from './debug-log'
import { APP_ICON, APP_ROOT, DEBUG_PORT, MAIN_DIST, USER_DATA_DIR } from './storage/folders'
import { isQuitting, quitOnSignals } from './quit'
import { startLine } from './release'

/** The start failed for a reason that another version would meet as well: a release's launcher goes back to none. */
const NOT_THIS_VERSIONS_FAULT = 75

/** Every user of the machine sees a program's arguments, and a link holds a sign-in: the launcher of a release hands it over aside. */
function takeArguments(): string[] {
  const { TAVRIX_LINK: link } = process.env
  delete process.env.TAVRIX_LINK
  const args = [...process.argv.slice(2), ...(link ? [link] : [])]
  process.title = 'Tavrix'
  return args
}

/** An error in one feature must not end a recording in another. */
function surviveErrors(): void {
  const log = (title: string, console_: string) => (error: unknown) => {
    console.error(console_, error)
    appendDebugLog('rec', `${title}: ${error instanceof Error && error.stack ? error.stack : String(error)}`)
  }
  process.on('uncaughtException', log('UNCAUGHT EXCEPTION', '[main] Uncaught exception:'))
  process.on('unhandledRejection', log('UNHANDLED REJECTION', '[main] Unhandled rejection:'))
  for (const stream of [process.stdout, process.stderr]) {
    // Nobody may be left to read, as when the terminal has closed. A line about that would fail as well, and so on without end.
    stream.on('error', () => {})
    // Ctrl+S stops a terminal, and each line would wait until it goes on. Node.js offers this only here.
    if (stream.isTTY) (stream as { _handle?: { setBlocking?(blocks: boolean): void } })._handle?.setBlocking?.(false)
  }
}

async function canWriteUserData(): Promise<boolean> {
  try {
    await mkdir(USER_DATA_DIR, { recursive: true, mode: 0o700 })
    await access(USER_DATA_DIR, constants.W_OK)
    return true
  } catch {
    return false
  }
}

async function main(): Promise<void> {
  const args = takeArguments()
  surviveErrors()
  process.env.APP_ROOT = APP_ROOT
  quitOnSignals()
  if (!await canWriteUserData()) {
    console.error(`Tavrix cannot write to ${USER_DATA_DIR}. Another folder: TAVRIX_USER_DATA_DIR=... ${startLine}`)
    process.exit(NOT_THIS_VERSIONS_FAULT)
  }
  try {
    const begun = await beginDesktop({
      name: 'Tavrix', icon: APP_ICON, userDataDir: USER_DATA_DIR, pageScript: join(MAIN_DIST, 'page-script.js'), args, debugPort: DEBUG_PORT, startLine,
    })
    if (!begun) return
    const { startApplication } = await import('./application')
    await startApplication(begun, args)
  } catch (error) {
    // The user has ended it meanwhile; what was still to start then fails.
    if (isQuitting()) return
    console.error(`Tavrix could not start: ${errorText(error)}`)
    process.exit((error as NodeJS.ErrnoException).code === 'ENOSCREEN' ? NOT_THIS_VERSIONS_FAULT : 1)
  }
}

void main()
