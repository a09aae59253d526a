import { constants } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { ProgramMissingError, runProgram } from '../../desktop/run-program'
import { access } from '../storage/answering-files'
import { MAIN_DIST, USER_DATA_DIR } from '../storage/folders'
import { SettingsFile } from '../storage/json-file'
import { getBundledWhisperPaths } from '../media/native-programs'
import { resolvePath } from '../storage/paths'

/** The command-line tool of whisper.cpp, or a program that is called like it. */
export interface WhisperRuntime {
  program: string
  /** Go before all others. */
  args: string[]
}

/** The speech program that the user has picked here. Pages cannot write it: whoever names a program has it run. */
export const pickedProgram = new SettingsFile(join(USER_DATA_DIR, 'speech-program.json'))

const isWindows = process.platform === 'win32'
const brewPaths = ['/opt/homebrew/bin', '/usr/local/bin'].flatMap((folder) => ['whisper-cli', 'whisper-cpp'].map((name) => join(folder, name)))
const commandNames = isWindows ? ['whisper-cli.exe', 'whisper.exe', 'main.exe'] : ['whisper-cli', 'whisper-cpp', 'whisper', 'main']

const isExecutable = (path: string) => access(path, constants.R_OK | constants.X_OK).then(() => true, () => false)

async function firstExecutable(paths: readonly (string | null | undefined)[]): Promise<WhisperRuntime | null> {
  for (const path of paths) {
    if (path?.trim() && (await isExecutable(resolvePath(path.trim())))) return { program: resolvePath(path.trim()), args: [] }
  }
  return null
}

/** Our own speech program, where its recogniser has been installed. */
function ownProgram(): WhisperRuntime | null {
  try {
    createRequire(import.meta.url).resolve('@napi-rs/whisper-linux-x64-gnu')
    return { program: process.execPath, args: [join(MAIN_DIST, 'speech.js')] }
  } catch {
    return null
  }
}

async function commandOnPath(): Promise<WhisperRuntime | null> {
  for (const name of commandNames) {
    const lookup = await runProgram(isWindows ? 'where' : 'which', [name], { timeLimitMs: 5000 }).catch((error) => {
      if (error instanceof ProgramMissingError) return null
      throw error
    })
    const found = lookup?.code === 0 && (await firstExecutable([lookup.stdout.split(/\r?\n/)[0]]))
    if (found) return found
  }
  return null
}

/** A page's choice counts only where it is the user's. */
export async function findWhisperRuntime(pagesChoice?: string | null): Promise<WhisperRuntime> {
  const { path } = await pickedProgram.read()
  const chosenPath = typeof path === 'string' && path === pagesChoice?.trim() ? path : null
  const runtime =
    (await firstExecutable([chosenPath, ...getBundledWhisperPaths()])) ??
    ownProgram() ??
    (await firstExecutable([process.env.WHISPER_CPP_PATH, ...(process.platform === 'darwin' ? brewPaths : [])])) ??
    (await commandOnPath())
  if (runtime) return runtime
  throw new Error('No Whisper runtime was found. Tavrix looked for a bundled binary first, then checked common system install locations.')
}
