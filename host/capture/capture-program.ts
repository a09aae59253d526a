// A running capture program and the few words it understands: "start", "pause", "resume" and "stop" on its
// standard input, markers in its output. One class for the programs of all systems.

import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'

const STARTED = 'Recording started'
/** Bytes. Told again and again while a stopped program waits for its disk. */
const REST = /Still to write: (\d+)\n/
const STOPPED = /Recording stopped\. Output path: (.*)(?:\r?\n|$)/
const START_LIMIT_MS = 12_000
const ANSWER_LIMIT_MS = 5000

export interface ProgramNames {
  /** "Timed out waiting for ... to start". */
  recorder: string
  /** "... exited with code 1". */
  program: string
}

export interface CaptureCommand {
  program: string
  args: string[]
  folder: string
  env?: NodeJS.ProcessEnv
  /** For what a program of ours tells all the time, beside its output. */
  onMessage?: (message: unknown) => void
}

export class CaptureProgram {
  /** Everything the program has written, in the order in which it came. */
  output = ''
  isRecording = false
  isPaused = false
  stopRequested = false
  private startOutput = ''
  private readonly process: ChildProcessWithoutNullStreams
  private readonly closed: Promise<{ code: number | null; error?: Error }>

  constructor(command: CaptureCommand, private readonly names: ProgramNames) {
    this.process = spawn(command.program, command.args, {
      cwd: command.folder, env: command.env, windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe', ...(command.onMessage ? ['ipc' as const] : [])],
    }) as ChildProcessWithoutNullStreams
    if (command.onMessage) this.process.on('message', command.onMessage)
    this.process.stdout.on('data', (text: Buffer) => {
      this.output += text
      if (!this.isRecording) this.startOutput += text
    })
    this.process.stderr.on('data', (text: Buffer) => { this.output += text })
    // The end is noticed by its closing.
    this.process.stdin.on('error', () => {})
    this.closed = new Promise((resolve) => {
      this.process.once('error', (error) => resolve({ code: null, error }))
      this.process.once('close', (code) => resolve({ code }))
    })
  }

  get pid(): number | undefined {
    return this.process.pid
  }

  /** Called once, however the program ends. */
  onClose(listener: () => void): void {
    void this.closed.then(listener)
  }

  /** Settles with "Recording started" on standard output; rejects when that does not come. */
  async whenStarted(limitMs = START_LIMIT_MS): Promise<void> {
    await this.whenTold(() => this.startOutput.includes(STARTED), 'start', limitMs)
    this.isRecording = true
  }

  /** Settles with the first sign that the output so far holds; rejects when the program ends or takes too long. */
  private whenTold<Sign>(find: () => Sign, what: 'start' | 'pause' | 'resume', limitMs: number): Promise<Sign> {
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        clearTimeout(limit)
        this.process.stdout.off('data', look)
        settle()
      }
      const look = () => {
        const sign = find()
        if (sign) finish(() => resolve(sign))
      }
      const limit = setTimeout(() => finish(() => reject(new Error(`Timed out waiting for ${this.names.recorder} to ${what}`))), limitMs)
      this.process.stdout.on('data', look)
      void this.closed.then(({ code, error }) => finish(() => reject(error ?? new Error(
        this.output.trim() || `${this.names.program} exited before recording started (code ${code ?? 'unknown'})`))))
    })
  }

  /** Settles when the system has taken the line. */
  command(line: 'start' | 'pause' | 'resume' | 'stop'): Promise<void> {
    return new Promise((resolve, reject) => {
      this.process.stdin.write(`${line}\n`, (error) => error ? reject(error) : resolve())
    })
  }

  /** Pauses or resumes a program that tells the moment (wall clock) from which on it does so. */
  async moment(line: 'pause' | 'resume'): Promise<number> {
    const before = this.output.length
    const sign = line === 'pause' ? /Paused at: ([\d.]+)\n/ : /Resumed at: ([\d.]+)\n/
    const told = this.whenTold(() => sign.exec(this.output.slice(before)), line, ANSWER_LIMIT_MS)
    await Promise.all([this.command(line), told])
    return Number((await told)![1])
  }

  /**
   * Gives the path of the written video: the one reported, else `expectedPath` after a clean end. A program that still writes tells
   * how many bytes there are left, and has as long again as often as `waitsFor` agrees to that.
   */
  async stop(expectedPath: string, limitMs: number, waitsFor: (restBytes: number) => boolean = () => false): Promise<string> {
    this.stopRequested = true
    // A program that has just ended by itself may have left a whole file.
    await this.command('stop').catch(() => {})
    let giveUp = () => {}
    const late = new Promise<null>((resolve) => { giveUp = () => resolve(null) })
    const limit = setTimeout(giveUp, limitMs)
    const hear = (text: Buffer) => {
      const [, rest] = REST.exec(String(text)) ?? []
      if (rest && waitsFor(Number(rest))) limit.refresh()
    }
    this.process.stdout.on('data', hear)
    const end = await Promise.race([this.closed, late])
    this.process.stdout.off('data', hear)
    clearTimeout(limit)
    if (!end) {
      this.kill()
      throw new Error(`Timed out waiting for ${this.names.recorder} to stop`)
    }
    if (end.error) throw end.error
    const reported = this.reportedPath
    if (reported) return reported
    if (end.code === 0) return expectedPath
    throw new Error(this.output.trim() || `${this.names.program} exited with code ${end.code ?? 'unknown'}`)
  }

  get reportedPath(): string | null {
    return STOPPED.exec(this.output)?.[1].trim() || null
  }

  kill(): void {
    this.process.kill('SIGKILL')
  }
}
