import { spawn } from 'node:child_process'
import type { Readable } from 'node:stream'

export interface VirtualScreen {
  /** The display's name, such as ":7". */
  name: string
  stop(): Promise<void>
}

/** A screen in memory, for machines without one. It takes the first free display number and ends with its last program. */
export async function startVirtualScreen(): Promise<VirtualScreen> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp', '-terminate'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const number = await new Promise<string>((resolve, reject) => {
    let text = ''
    ;(server.stdio[3] as Readable).setEncoding('utf8').on('data', (piece: string) => {
      text += piece
      if (text.includes('\n')) resolve(text.trim())
    })
    server.once('error', (error: NodeJS.ErrnoException) => reject(error.code === 'ENOENT'
      ? new Error('This machine has no screen, and Xvfb is not installed. On Debian: apt-get install xvfb')
      : error))
    server.once('exit', (code) => reject(new Error(`Xvfb ended at once (${code})`)))
  })
  return {
    name: `:${number}`,
    stop: () => new Promise((resolve) => {
      if (server.exitCode !== null || server.signalCode !== null) return resolve()
      server.once('exit', () => resolve())
      server.kill()
    }),
  }
}
