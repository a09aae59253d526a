import { spawn, type ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'

export interface VirtualScreen {
  /** The display's name, such as ":7". */
  name: string
  stop(): Promise<void>
}

/**
 * A screen in memory, for machines without one. It takes the first free display number, lets in only who knows the
 * cookie in the user-data folder, and goes with this process. The environment names it, so that everything that looks
 * for a screen finds this one.
 */
export async function startVirtualScreen(userDataDir: string): Promise<VirtualScreen> {
  const authority = await provideCookie(join(userDataDir, 'screen-cookie'))
  const args = ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp', '-terminate', '-auth', authority]
  // With its help the server ends also when this process is killed, and with it whatever still holds on to the screen.
  const server = await start('setpriv', ['--pdeathsig', 'TERM', 'Xvfb', ...args])
    .catch((error) => isMissing(error) ? start('Xvfb', args) : Promise.reject(error))
    .catch((error) => Promise.reject(isMissing(error)
      ? new Error('This machine has no screen, and Xvfb is not installed. On Debian: apt-get install xvfb') : error))
  const before = { DISPLAY: process.env.DISPLAY, XAUTHORITY: process.env.XAUTHORITY }
  Object.assign(process.env, { DISPLAY: server.display, XAUTHORITY: authority })
  return {
    name: server.display,
    async stop() {
      for (const [name, value] of Object.entries(before)) {
        if (value === undefined) delete process.env[name]
        else process.env[name] = value
      }
      await server.stop()
    },
  }
}

const notFound = 127
const isMissing = (error: NodeJS.ErrnoException) => error.code === 'ENOENT'

async function start(program: string, args: string[]): Promise<{ display: string; stop(): Promise<void> }> {
  const server: ChildProcess = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe', 'pipe'] })
  let complaints = ''
  server.stderr!.setEncoding('utf8').on('data', (text: string) => { complaints = (complaints + text).slice(-2000) })
  const number = await new Promise<string>((resolve, reject) => {
    let text = ''
    ;(server.stdio[3] as Readable).setEncoding('utf8').on('data', (piece: string) => {
      text += piece
      if (text.includes('\n')) resolve(text.trim())
    })
    server.once('error', reject)
    server.once('close', (code) => reject(code === notFound
      ? Object.assign(new Error(`"${program}" found no Xvfb`), { code: 'ENOENT' })
      : new Error(`The virtual screen could not start. Xvfb says: ${complaints.trim().split('\n').pop() || `exit code ${code}`}`)))
  })
  return {
    display: `:${number}`,
    stop: () => new Promise((resolve) => {
      if (server.exitCode !== null || server.signalCode !== null) return resolve()
      server.once('exit', () => resolve())
      server.kill()
    }),
  }
}

const cookieName = 'MIT-MAGIC-COOKIE-1'
const cookieBytes = 16
const anyHost = 65535

/** One for each user-data folder: made once, so that a disk that has filled up since does not matter. */
async function provideCookie(path: string): Promise<string> {
  // Host, display number, kind and secret, each after its length. Neither host nor number: it holds for any display.
  const beginning = Buffer.concat([numbers(anyHost, 0, 0, cookieName.length), Buffer.from(cookieName), numbers(cookieBytes)])
  const known = await readFile(path).catch(() => null)
  if (known?.length === beginning.length + cookieBytes && known.subarray(0, beginning.length).equals(beginning)) return path
  await writeFile(`${path}.new`, Buffer.concat([beginning, randomBytes(cookieBytes)]), { mode: 0o600 })
  await rename(`${path}.new`, path)
  return path
}

function numbers(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2)
  values.forEach((value, index) => bytes.writeUInt16BE(value, index * 2))
  return bytes
}
