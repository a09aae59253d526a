import { randomBytes } from 'node:crypto'
import { closeSync, linkSync, mkdirSync, openSync, readdirSync, rmSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import type { SingleInstance } from '../../desktop'

// The lock is a listening socket, so it dies with its process. Its name carries a number that only grows: whoever finds
// the newest socket dead may link the next number, and linking fails for all but one. A dead socket is never removed by
// name while it is the newest, so a slow starter cannot remove the lock of a faster one.

const SOCKET_NAME = /^instance-(\d+)\.sock$/
const ANSWER_LIMIT_MS = 5000

/**
 * The lock of this user-data folder, or null when another process holds it and has been given `args`. `onRunning` is then
 * told that one's screen: empty when it had none, undefined when it does not say.
 */
export async function takeSingleInstance(userDataDir: string, args: string[], onRunning?: (screen?: string) => void): Promise<SingleInstance | null> {
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  const folder = new SocketFolder(userDataDir)
  const received = new SecondStarts()
  const ownName = `starting-${process.pid}-${randomBytes(4).toString('hex')}.sock`
  const server = createServer((socket) => received.read(socket))
  try {
    await listen(server, folder.address(ownName))
    for (;;) {
      const newest = folder.newest()
      const answer = newest > 0 ? await handOver(folder.address(socketName(newest)), args) : null
      if (answer !== null) {
        server.close()
        folder.close()
        onRunning?.(answer.split(' ')[1])
        return null
      }
      if (!folder.link(ownName, socketName(newest + 1))) continue
      folder.removeOlderThan(newest + 1)
      break
    }
  } catch (error) {
    server.close()
    folder.close()
    throw error
  } finally {
    folder.remove(ownName)
  }
  // Nobody's reason to keep the process alive.
  server.unref()
  return {
    onSecondStart: (listener) => received.subscribe(listener),
    release: () => new Promise((resolve) => {
      if (!server.listening) return resolve()
      received.disconnect()
      server.close(() => {
        folder.close()
        resolve()
      })
    }),
  }
}

const socketName = (number: number) => `instance-${number}.sock`

/** Socket paths end at 107 bytes; through the open folder they stay short wherever the folder lies. */
class SocketFolder {
  private descriptor: number | null
  constructor(private readonly path: string) {
    this.descriptor = openSync(path, 'r')
  }

  address(name: string): string {
    return `/proc/self/fd/${this.descriptor}/${name}`
  }

  newest(): number {
    return Math.max(0, ...readdirSync(this.path).map((name) => Number(SOCKET_NAME.exec(name)?.[1] ?? 0)))
  }

  /** False when the name is taken. */
  link(from: string, to: string): boolean {
    try {
      linkSync(join(this.path, from), join(this.path, to))
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
      throw error
    }
  }

  remove(name: string): void {
    rmSync(join(this.path, name), { force: true })
  }

  removeOlderThan(number: number): void {
    for (const name of readdirSync(this.path)) {
      const match = SOCKET_NAME.exec(name)
      if (match && Number(match[1]) < number) this.remove(name)
    }
  }

  close(): void {
    if (this.descriptor !== null) closeSync(this.descriptor)
    this.descriptor = null
  }
}

function listen(server: Server, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    server.listen(address, () => {
      server.off('error', reject)
      resolve()
    })
  })
}

/** What the socket's owner answers, or null when it has gone. One that is too busy to answer lives as well. */
function handOver(address: string, args: string[]): Promise<string | null> {
  return new Promise((resolve, reject) => {
    const socket = connect(address)
    let answer: string | null = null
    socket.setTimeout(ANSWER_LIMIT_MS, () => {
      answer ??= ''
      socket.destroy()
    })
    socket.on('data', (text) => {
      answer = String(text)
      socket.end()
    })
    socket.on('error', (error: NodeJS.ErrnoException) => {
      if (['ECONNREFUSED', 'ENOENT', 'ECONNRESET', 'EPIPE'].includes(error.code ?? '')) resolve(null)
      else reject(error)
    })
    socket.on('close', () => resolve(answer))
    socket.end(JSON.stringify(args))
  })
}

/** Later starts, kept until somebody listens. */
class SecondStarts {
  private readonly listeners = new Set<(args: string[]) => void>()
  private readonly sockets = new Set<Socket>()
  private waiting: string[][] = []
  /** Before a virtual one takes its place. */
  private readonly screen = process.env.DISPLAY ?? ''

  read(socket: Socket): void {
    const chunks: Buffer[] = []
    this.sockets.add(socket)
    socket.on('close', () => this.sockets.delete(socket))
    socket.on('error', () => {})
    socket.on('data', (chunk: Buffer) => chunks.push(chunk))
    socket.on('end', () => {
      const args = parseArguments(Buffer.concat(chunks).toString())
      socket.end(`ok ${this.screen}`)
      if (!args) return
      if (this.listeners.size === 0) this.waiting.push(args)
      else for (const listener of this.listeners) listener(args)
    })
  }

  subscribe(listener: (args: string[]) => void): () => void {
    this.listeners.add(listener)
    const waiting = this.waiting
    this.waiting = []
    for (const args of waiting) listener(args)
    return () => this.listeners.delete(listener)
  }

  disconnect(): void {
    for (const socket of this.sockets) socket.destroy()
  }
}

function parseArguments(text: string): string[] | null {
  try {
    const value: unknown = JSON.parse(text)
    return Array.isArray(value) && value.every((part) => typeof part === 'string') ? value : null
  } catch {
    return null
  }
}
