import { spawn } from 'node:child_process'
import { plainFailure, saysDiskFull } from '../storage/plain-failure'

export interface TrackedProcessResult {
  success: boolean
  elapsedMs: number
  /** Error output, or why the program could not be started. */
  stderr: string
  code: number | null
  signal: NodeJS.Signals | null
}

export interface ProcessOwner {
  /** Ends the program; one that starts after the abort ends at once. */
  signal?: AbortSignal
  env?: NodeJS.ProcessEnv
  onStart?: (processId: number) => void
  /** Output as it comes; without a reader there is none. */
  onOutput?: (text: string) => void
  /** Error output as it comes. */
  onErrorOutput?: (text: string) => void
}

/** Runs a program that belongs to an export. It never fails: a killed run is a result like any other. */
export function runTrackedProcess(
  program: string, args: string[], limitMs: number, { signal: abort, env, onStart, onOutput, onErrorOutput }: ProcessOwner = {},
): Promise<TrackedProcessResult> {
  const startedAt = performance.now()
  return new Promise((settle) => {
    const child = spawn(program, args, { stdio: ['ignore', onOutput ? 'pipe' : 'ignore', 'pipe'], env, windowsHide: true })
    const kill = () => void child.kill('SIGKILL')
    const limit = setTimeout(kill, limitMs)
    let stderr = ''
    if (onOutput) child.stdout!.setEncoding('utf8').on('data', onOutput)
    child.stderr!.setEncoding('utf8').on('data', (text: string) => {
      stderr += text
      onErrorOutput?.(text)
    })
    const end = (result: Omit<TrackedProcessResult, 'elapsedMs'>) => {
      clearTimeout(limit)
      abort?.removeEventListener('abort', kill)
      settle({ ...result, elapsedMs: performance.now() - startedAt })
    }
    child.on('error', (error) => end({ success: false, stderr: error.message, code: null, signal: null }))
    child.on('close', (code, signal) => end({ success: endedWell(code, stderr), stderr, code, signal }))
    abort?.addEventListener('abort', kill)
    if (abort?.aborted) kill()
    if (child.pid !== undefined) onStart?.(child.pid)
  })
}

/** FFmpeg reports success also when the disk has no room for the end of the file. */
export const endedWell = (code: number | null, stderr: string) => code === 0 && !saysDiskFull(stderr)

export function describeExit(code: number | null, signal: NodeJS.Signals | null): string {
  return `FFmpeg exited with code ${code ?? 'unknown'}${signal ? ` (signal ${signal})` : ''}`
}

export function describeProcessFailure({ stderr, code, signal }: TrackedProcessResult): string {
  return plainFailure(stderr.trim()) || describeExit(code, signal)
}
