import { execFile, spawn, type ChildProcessByStdio } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'

/** Tells when the user, or a plug, chooses another output for the system's sound. Without `pactl` nothing is told. */
export class DefaultOutput {
  private readonly events: ChildProcessByStdio<null, Readable, null>
  private name: string | null = null
  private looking = Promise.resolve()

  constructor(private readonly onChange: (name: string) => void) {
    this.events = spawn('pactl', ['subscribe'], { env: english, stdio: ['ignore', 'pipe', 'ignore'] })
    this.events.on('error', () => {})
    createInterface({ input: this.events.stdout }).on('line', (line) => { if (line.includes(' on server ')) this.look() })
    this.look()
  }

  close(): void {
    this.events.kill()
  }

  private look(): void {
    this.looking = this.looking.then(async () => {
      const name = await defaultSink()
      if (!name || name === this.name) return
      const isNews = this.name !== null
      this.name = name
      if (isNews) this.onChange(name)
    })
  }
}

const english = { ...process.env, LC_ALL: 'C' }

const defaultSink = () => new Promise<string | null>((resolve) => execFile('pactl', ['info'], { env: english, timeout: 5000 },
  (_error, answer) => resolve(/^Default Sink: (.+)$/m.exec(answer)?.[1] ?? null)))
