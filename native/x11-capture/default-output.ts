import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { createInterface } from 'node:readline'

const RECONNECT_MS = 1000
const english = { ...process.env, LC_ALL: 'C' }

/**
 * The source that gives back what the default output plays. PipeWire knows it only by its own name: asked for
 * "@DEFAULT_MONITOR@", it gives the microphone. Null when no sound server answers, or `pactl` is missing.
 */
export const defaultMonitor = () => new Promise<string | null>((resolve) => execFile('pactl', ['info'], { env: english, timeout: 5000 }, (_error, answer) => {
  const name = /^Default Sink: (.+)$/m.exec(answer)?.[1]
  resolve(name ? `${name}.monitor` : null)
}))

/** Tells which source gives back the system's sound: at first, and whenever the user, or a plug, chooses another output. */
export class DefaultOutput {
  private events: ChildProcess
  /** Undefined until the sound server has been asked. */
  private monitor: string | null | undefined
  private looking = Promise.resolve()
  private isClosed = false

  /** `onChange` gets null only at first, when there is none. */
  constructor(private readonly onChange: (monitor: string | null) => void) {
    this.events = this.listen()
  }

  close(): void {
    this.isClosed = true
    this.events.kill()
  }

  private listen(): ChildProcess {
    const events = spawn('pactl', ['subscribe'], { env: english, stdio: ['ignore', 'pipe', 'ignore'] })
    events.on('error', () => {})
    // The sound server has ended, and may come back.
    events.on('close', () => setTimeout(() => { if (!this.isClosed) this.events = this.listen() }, RECONNECT_MS).unref())
    createInterface({ input: events.stdout }).on('line', (line) => { if (line.includes(' on server ')) this.look() })
    this.look()
    return events
  }

  private look(): void {
    this.looking = this.looking.then(async () => {
      const monitor = await defaultMonitor()
      if (this.isClosed || monitor === this.monitor || (monitor === null && this.monitor !== undefined)) return
      this.monitor = monitor
      this.onChange(monitor)
    })
  }
}
