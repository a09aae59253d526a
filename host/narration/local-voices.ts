// Voices of a development set-up: a program under "tts" in the application's folder, with a Python of its own.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { NarrationOptions, NarrationResult } from '../../bridge/narration-records'
import { runProgram } from '../../desktop/run-program'
import { appendDebugLog } from '../debug-log'
import { replaceFile } from '../storage/json-file'
import { createLineReader } from '../line-reader'
import { onQuit } from '../quit'
import { nameNarration } from './narration-files'

const DEFAULT_VOICE = 'narrator'
const ERROR_LENGTH = 600
const timingMark = /\[@\d{1,3}:[0-5]\d(?:\.\d)?\][ \t]*/g

export const localVoicesDir = () => join(process.env.APP_ROOT ?? process.cwd(), 'tts')


/**
 * Shared by all runs and aborted at quitting. It cannot be reset, so using it to stop one take
 * would hit the others and all later ones.
 */
const running = new AbortController()
onQuit('the local voices', () => running.abort())

/** `tell` gets how far it has come, for the user. */
export async function speakLocally(script: string, options: NarrationOptions & { engine: string }, tell: (progress: string) => void): Promise<NarrationResult> {
  const program = join(localVoicesDir(), 'narrate.py')
  if (!existsSync(program)) return { ok: false, error: 'narrate.py not found — run the tts/ setup first' }
  const ownPython = join(localVoicesDir(), '.venv', 'bin', 'python')
  const python = existsSync(ownPython) ? ownPython : 'python3'
  const { wavPath, scriptPath } = nameNarration()
  await replaceFile(scriptPath, script.replace(timingMark, ''))

  const { engine, lang = 'hi', speaker = DEFAULT_VOICE, voice = speaker, pace = 1 } = options
  appendDebugLog('rec', `narration: spawning ${python} (${script.length} chars)`)
  tell('Starting…')
  // Progress is read from the error output, a line at a time: "[narrate] chunk 1/2" becomes
  // "Synthesizing 1/2". Lines that match neither pattern tell nothing.
  const readLine = createLineReader((line) => {
    const chunk = /\[narrate\] chunk (\d+\/\d+)/.exec(line)
    if (chunk) tell(`Synthesizing ${chunk[1]}`)
    else if (/loading|downloads/.test(line)) tell('Loading model…')
  })
  const { code, stdout, stderr } = await runProgram(python, [
    program, '--engine', engine, '--lang', lang, '--voice', voice, '--speaker', voice, '--pace', String(pace),
    '--text-file', scriptPath, '--out', wavPath,
  ], { env: { ...process.env, COQUI_TOS_AGREED: '1' }, signal: running.signal, onErrorText: readLine })
  // An exit code of 0 without a sound file is a failure, too. The end of the error output is kept,
  // since Python puts the error itself after its traceback.
  if (code !== 0 || !existsSync(wavPath)) return { ok: false, error: stderr.slice(-ERROR_LENGTH) || `narrate.py exited ${code}` }
  // The last line printed may name another path than the one asked for; without any output it is
  // `wavPath`.
  return { ok: true, path: stdout.trim().split(/\r?\n/).at(-1)?.trim() || wavPath }
}
