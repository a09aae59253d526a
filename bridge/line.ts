import { pack, unpack } from './wire'

export interface LineSocket {
  send(data: string | Uint8Array<ArrayBuffer>): void
}

/**
 * One end of a line over which packets arrive once and in order, also when the socket beneath it breaks and another takes
 * its place: each end keeps what it has sent until the other has confirmed it. Packets travel as bytes, counts as text.
 */
export class Line {
  private kept: Uint8Array<ArrayBuffer>[] = []
  private confirmed = 0
  private received = 0
  private unconfirmedBytes = 0
  private timer: ReturnType<typeof setTimeout> | null = null
  private socket: LineSocket | null = null
  /** Each travels once; from then on its number stands for it. */
  private sentTexts: string[] = []
  private readonly receivedTexts: string[] = []

  constructor(private readonly onPacket: (packet: unknown) => void) {}

  /** How many packets have arrived; the other end wants to know it when a new socket is there. */
  get count(): number {
    return this.received
  }

  send(packet: unknown): void {
    // A packet that cannot be sent must leave nothing behind that the other end has never seen.
    const texts = [...this.sentTexts]
    const bytes = pack(packet, texts)
    this.sentTexts = texts
    this.kept.push(bytes)
    this.socket?.send(bytes)
  }

  connect(socket: LineSocket, theirCount: number): void {
    this.confirm(theirCount)
    this.socket = socket
    for (const bytes of this.kept) socket.send(bytes)
  }

  disconnect(): void {
    this.socket = null
    if (this.timer) clearTimeout(this.timer)
    this.timer = null
  }

  take(data: string | Uint8Array): void {
    if (typeof data === 'string') return this.confirm(Number(data))
    this.received++
    this.unconfirmedBytes += data.byteLength
    // Confirming each packet would double the traffic; the other end can hold a few for a moment.
    if (this.unconfirmedBytes > 4_000_000) this.reportCount()
    else this.timer ??= setTimeout(() => this.reportCount(), 200)
    this.onPacket(unpack(data, this.receivedTexts))
  }

  private reportCount(): void {
    if (this.timer) clearTimeout(this.timer)
    this.timer = null
    this.unconfirmedBytes = 0
    this.socket?.send(String(this.received))
  }

  private confirm(count: number): void {
    if (!(count > this.confirmed)) return
    this.kept.splice(0, count - this.confirmed)
    this.confirmed = count
  }
}
