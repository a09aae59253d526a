import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { createInterface } from 'node:readline'

const RECONNECT_MS = 1000
const english = { ...process.env, LC_ALL: 'C' }

/** Tells when the user, or a plug, chooses another output for the system's sound. Without `pactl` nothing is told. */
export class DefaultOutput {
  private events: ChildProcess
  private name: string | null = null
  private looking = Promise.resolve()
  private isClosed = false

  constructor(private readonly onChange: () => void) {
    this.events = this.listen()
  }

  /** The source that gives back what it plays. By its own name: the server's word for the default one may lag behind. */
  get monitor(): string {
    return this.name ? `${this.name}.monitor` : '@DEFAULT_MONITOR@'
  }

  close(): void {
    this.isClosed = true
    this.events.kill()
  }

  private listen(): ChildProcess {
    const events = spawn('pactl', ['subscribe'], { env: english, stdio: ['ignore', 'pipe', 'ignore'] })
    events.on('error', () => { this.isClosed = true })
    // The sound server has ended, and may come back.
    events.on('close', () => setTimeout(() => { if (!this.isClosed) this.events = this.listen() }, RECONNECT_MS).unref())
    createInterface({ input: events.stdout }).on('line', (line) => { if (line.includes(' on server ')) this.look() })
    this.look()
    return events
  }

  private look(): void {
    this.looking = this.looking.then(async () => {
      const name = await defaultSink()
      if (!name || name === this.name) return
      const isNews = this.name !== null
      this.name = name
      if (isNews) this.onChange()
    })
  }
}

const defaultSink = () => new Promise<string | null>((resolve) => execFile('pactl', ['info'], { env: english, timeout: 5000 },
  (_error, answer) => resolve(/^Default Sink: (.+)$/m.exec(answer)?.[1] ?? null)))
