import { spawn } from 'node:child_process'

export interface ProgramResult {
  /** Null when the program was ended by a signal, its time limit included. */
  code: number | null
  stdout: string
  /** Some programs report everything here, successes too. */
  stderr: string
  timedOut: boolean
}

export interface ProgramOptions {
  /** Ends the program after this time. Only a dialog, which waits for the user, goes without. */
  timeLimitMs?: number
  /** A program that writes more is ended. */
  maxOutputBytes?: number
  input?: string
  env?: NodeJS.ProcessEnv
  signal?: AbortSignal
  /** Gets what the program reports while it runs. */
  onErrorText?: (text: string) => void
}

export class ProgramMissingError extends Error {
  constructor(readonly program: string) {
    super(`The program "${program}" is not installed.`)
  }
}

/** Runs a program to its end, with its arguments as they are: no shell reads them. Rejects only when it cannot be started. */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}): Promise<ProgramResult> {
  const { timeLimitMs, maxOutputBytes = 10 * 1024 * 1024, input, env, signal } = options
  return new Promise((resolve, reject) => {
    // An input that is there but closed keeps programs from waiting for keys.
    const child = spawn(program, args, { env, signal, killSignal: 'SIGKILL', windowsHide: true })
    if (options.onErrorText) child.stderr.on('data', (chunk: Buffer) => options.onErrorText!(chunk.toString()))
    const output = collect(child.stdout)
    const errors = collect(child.stderr)
    let timedOut = false
    const limit = timeLimitMs === undefined ? undefined : setTimeout(() => {
      timedOut = true
      child.kill('SIGKILL')
    }, timeLimitMs)

    function collect(stream: NodeJS.ReadableStream): Buffer[] {
      const chunks: Buffer[] = []
      let size = 0
      stream.on('data', (chunk: Buffer) => {
        size += chunk.length
        if (size > maxOutputBytes) child.kill('SIGKILL')
        else chunks.push(chunk)
      })
      return chunks
    }

    child.on('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(limit)
      reject(error.code === 'ENOENT' ? new ProgramMissingError(program) : error)
    })
    child.on('close', (code) => {
      clearTimeout(limit)
      resolve({ code, stdout: text(output), stderr: text(errors), timedOut })
    })
    // A program may end without reading its input.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })
}

const text = (chunks: Buffer[]) => Buffer.concat(chunks).toString()

/**
 * Starts a program that lives on by itself, also after the application's end. Fails when it cannot start or gives up
 * within `settleMs`; one that is still running by then counts as started.
 */
export function launchProgram(program: string, args: string[], options: { input?: string; settleMs?: number; env?: NodeJS.ProcessEnv } = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { env: options.env, detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    const settled = setTimeout(resolve, options.settleMs ?? 5000)
    child.on('error', (error: NodeJS.ErrnoException) => {
      clearTimeout(settled)
      reject(error.code === 'ENOENT' ? new ProgramMissingError(program) : error)
    })
    child.on('exit', (code, signal) => {
      clearTimeout(settled)
      if (code === 0) resolve()
      else reject(new Error(`"${program}" failed (${signal ?? `exit code ${code}`}).`))
    })
    child.stdin!.on('error', () => {})
    child.stdin!.end(options.input)
    child.unref()
  })
}
