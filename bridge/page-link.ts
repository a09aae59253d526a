import { Line } from './line'
import { secretHeader, socketPath, socketProtocol, syncPath, type Hello, type HostPacket, type PagePacket, type PageSettings } from './protocol'
import { packText, unpackText } from './wire'

/** The page's end of the channels to the host. */
export interface PageLink {
  /** Resolves with the host's answer; rejects with its error. */
  ask(channel: string, args: unknown[]): Promise<unknown>
  tell(channel: string, args: unknown[]): void
  /** Blocks the page until the host has answered. */
  askNow(channel: string, args: unknown[]): unknown
  /** With `kept`, the last event that came before anybody listened reaches the first listener. */
  on(channel: string, listener: (...values: unknown[]) => void, options?: { kept?: boolean }): () => void
}

type Listener = (...values: unknown[]) => void

export class SocketLink implements PageLink {
  private readonly line = new Line((packet) => this.handle(packet as HostPacket))
  private readonly load = crypto.randomUUID()
  private readonly answers = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  private readonly listeners = new Map<string, Set<Listener>>()
  /** Last event of each channel that nobody has listened to yet. */
  private readonly early = new Map<string, unknown[]>()
  private readonly heard = new Set<string>()
  private lastId = 0
  private retryMs = 50

  constructor(private readonly settings: PageSettings) {
    this.connect()
  }

  ask(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.lastId
      this.post(['ask', id, channel, args])
      this.answers.set(id, { resolve, reject })
    })
  }

  tell(channel: string, args: unknown[]): void {
    this.post(['tell', channel, args])
  }

  post(packet: PagePacket): void {
    this.line.send(packet)
  }

  askNow(channel: string, args: unknown[]): unknown {
    const request = new XMLHttpRequest()
    request.open('POST', this.settings.origin + syncPath, false)
    request.setRequestHeader(secretHeader, this.settings.secret)
    request.send(packText([channel, ...args]))
    if (request.status !== 200) throw new Error(request.responseText || `The host did not answer "${channel}"`)
    return unpackText(request.responseText)
  }

  on(channel: string, listener: Listener, { kept = false } = {}): () => void {
    // A set of its own entries, so that one function may listen twice and each is let go by itself.
    const entry: Listener = (...values) => listener(...values)
    const known = this.listeners.get(channel) ?? new Set()
    this.listeners.set(channel, known.add(entry))
    const missed = this.early.get(channel)
    this.early.delete(channel)
    const first = !this.heard.has(channel)
    this.heard.add(channel)
    if (kept && first && missed) {
      // After the caller has what it needs to let go again.
      queueMicrotask(() => { if (known.has(entry)) call(entry, missed) })
    }
    return () => { known.delete(entry) }
  }

  private connect(): void {
    const { origin, secret } = this.settings
    const socket = new WebSocket(origin.replace(/^http/, 'ws') + socketPath, [socketProtocol, secret])
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => socket.send(JSON.stringify({ load: this.load, count: this.line.count } satisfies Hello))
    socket.onmessage = ({ data }) => {
      this.retryMs = 50
      this.line.connect(socket, (JSON.parse(data) as Hello).count)
      socket.onmessage = (message) =>
        this.line.take(typeof message.data === 'string' ? message.data : new Uint8Array(message.data))
    }
    socket.onclose = () => {
      this.line.disconnect()
      setTimeout(() => this.connect(), this.retryMs)
      this.retryMs = Math.min(this.retryMs * 2, 2000)
    }
  }

  private handle(packet: HostPacket): void {
    if (packet[0] === 'event') return this.deliver(packet[1], packet[2])
    const waiting = this.answers.get(packet[1])
    this.answers.delete(packet[1])
    if (packet[0] === 'answer') waiting?.resolve(packet[2])
    else waiting?.reject(new Error(packet[2]))
  }

  private deliver(channel: string, values: unknown[]): void {
    if (!this.heard.has(channel)) this.early.set(channel, values)
    for (const listener of [...(this.listeners.get(channel) ?? [])]) call(listener, values)
  }
}

/** A listener that throws keeps no other from its event. */
function call(listener: Listener, values: unknown[]): void {
  try {
    listener(...values)
  } catch (error) {
    reportError(error)
  }
}
