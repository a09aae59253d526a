/*
 * Wraps the D-Bus session bus for method calls and signals. The connection opens when first needed
 * and is shared by later calls through a stored promise. A missing bus shows up differently by
 * method: `call` throws, `has` says false, and `onSignal` returns a release that does nothing.
 * After `close` the object stays unusable.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Message, MessageType, sessionBus, type MessageBus } from 'dbus-next'
import type { Release } from '../../desktop'

export interface BusTarget {
  service: string
  path: string
  interface: string
}

export interface BusCall {
  signature?: string
  body?: unknown[]
  timeLimitMs?: number
}

const CONNECT_LIMIT_MS = 2000
const CALL_LIMIT_MS = 3000
const BUS: BusTarget = { service: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' }

/** The user's session bus, connected at the first call. A machine without one is an ordinary case. */
export class SessionBus {
  private connection: Promise<MessageBus | null> | null = null
  private closed = false

  /** Null when there is no bus, or none that answers. */
  connect(): Promise<MessageBus | null> {
    if (this.closed) return Promise.resolve(null)
    // The promise is stored, not its result, so calls made while the connection is still opening
    // wait for the same one.
    this.connection ??= this.open()
    return this.connection
  }

  async call(target: BusTarget, member: string, { signature = '', body = [], timeLimitMs = CALL_LIMIT_MS }: BusCall = {}): Promise<unknown[]> {
    const bus = await this.connect()
    if (!bus) throw new Error('There is no session bus.')
    const message = new Message({
      destination: target.service, path: target.path, interface: target.interface, member, signature, body,
    })
    const reply = await withTimeLimit(bus.call(message), timeLimitMs, `${target.service} did not answer "${member}".`)
    // Replies without values give an empty array, so callers can destructure the result directly.
    return reply?.body ?? []
  }

  /** Whether the service runs, or the bus can start it. */
  async has(service: string): Promise<boolean> {
    try {
      const [running] = await this.call(BUS, 'NameHasOwner', { signature: 's', body: [service] })
      if (running) return true
      // A service that is not running still counts if the bus can start it on demand.
      const [startable] = await this.call(BUS, 'ListActivatableNames')
      return (startable as string[]).includes(service)
    } catch {
      return false
    }
  }

  async onSignal(source: Partial<BusTarget> & { interface: string }, member: string, listener: (body: unknown[], message: Message) => void): Promise<Release> {
    const bus = await this.connect()
    if (!bus) return () => {}
    const rule = [
      "type='signal'", `interface='${source.interface}'`, `member='${member}'`,
      source.path && `path='${source.path}'`, source.service && `sender='${source.service}'`,
    ].filter(Boolean).join(',')
    // The connection passes on its incoming messages regardless of which rule asked for them, so
    // the listener has to pick out its own.
    const receive = (message: Message) => {
      if (message.type !== MessageType.SIGNAL || message.interface !== source.interface || message.member !== member) return
      if (source.path && message.path !== source.path) return
      listener(message.body, message)
    }
    // Attached before the rule is added, so that a signal arriving right after it is not lost.
    bus.on('message', receive)
    await this.call(BUS, 'AddMatch', { signature: 's', body: [rule] })
    return () => {
      bus.off('message', receive)
      this.call(BUS, 'RemoveMatch', { signature: 's', body: [rule] }).catch(() => {})
    }
  }

  close(): void {
    this.closed = true
    // Also covers a connection that is still opening: it is disconnected once it is there.
    this.connection?.then((bus) => bus?.disconnect())
  }

  private open(): Promise<MessageBus | null> {
    // Failure resolves to null and does not reject. Only the first outcome counts, so a connect
    // after the time limit changes nothing for the waiting caller.
    return new Promise((resolve) => {
      const address = busAddress()
      if (!address) return resolve(null)
      let bus: MessageBus
      try {
        bus = sessionBus({ busAddress: address })
      } catch {
        return resolve(null)
      }
      const limit = setTimeout(() => {
        bus.disconnect()
        resolve(null)
      }, CONNECT_LIMIT_MS)
      bus.on('connect', () => {
        clearTimeout(limit)
        resolve(bus)
      })
      bus.on('error', () => {
        clearTimeout(limit)
        resolve(null)
        // The bus has gone, or was never there; the next call looks again.
        this.connection = null
      })
    })
  }
}

export function busAddress(): string | null {
  // The variable wins. Otherwise a runtime folder of /run/user/1000 gives
  // unix:path=/run/user/1000/bus, provided that this socket exists.
  if (process.env.DBUS_SESSION_BUS_ADDRESS) return process.env.DBUS_SESSION_BUS_ADDRESS
  const path = process.env.XDG_RUNTIME_DIR && join(process.env.XDG_RUNTIME_DIR, 'bus')
  return path && existsSync(path) ? `unix:path=${path}` : null
}

/**
 * Ends only the waiting: the work itself is not cancelled, and its late result is ignored.
 * Clearing the timer keeps it from holding the process open after an early answer.
 */
function withTimeLimit<Value>(work: Promise<Value>, timeLimitMs: number, message: string): Promise<Value> {
  return new Promise((resolve, reject) => {
    const limit = setTimeout(() => reject(new Error(message)), timeLimitMs)
    work.then(resolve, reject).finally(() => clearTimeout(limit))
  })
}
