/*
 * Frames JSON messages with a closing zero byte in both directions and matches answers to calls. A
 * call waits in a map under its number until a packet with the same number settles it; packets
 * without a numeric id go to the listeners of their session. When the output closes or either
 * stream fails, the pipe ends for good: waiting calls are rejected and later ones refused at once.
 */
import type { Readable, Writable } from 'node:stream'

type Fields = Record<string, unknown>
type Listener = (event: string, values: Fields) => void

/** Commands to the page engine and its events, over the two ends of its debugging pipe. */
export class EnginePipe {
  private lastId = 0
  private readonly answers = new Map<number, { resolve: (answer: Fields) => void; reject: (error: Error) => void; method: string }>()
  private readonly listeners = new Map<string, Set<Listener>>()
  /**
   * The start of a message whose closing zero has not arrived yet. It stays in bytes, since a
   * piece may stop in the middle of a UTF-8 character.
   */
  private pieces: Buffer[] = []
  private ended = false

  constructor(private readonly input: Writable, output: Readable) {
    output.on('data', (piece: Buffer) => this.take(piece))
    output.on('close', () => this.end())
    output.on('error', () => this.end())
    input.on('error', () => this.end())
  }

  /** Rejects with the engine's own words, or when the engine ends first. */
  call<Answer = Fields>(method: string, values: Fields = {}, session?: string): Promise<Answer> {
    if (this.ended) return Promise.reject(new Error(`The page engine has ended (${method})`))
    const id = ++this.lastId
    return new Promise<Answer>((resolve, reject) => {
      this.answers.set(id, { resolve: resolve as (answer: Fields) => void, reject, method })
      this.input.write(JSON.stringify({ id, method, params: values, sessionId: session }) + '\0')
    })
  }

  /** Events of one session, or with "" those of the whole engine. */
  on(session: string, listener: Listener): () => void {
    const known = this.listeners.get(session) ?? new Set()
    this.listeners.set(session, known.add(listener))
    return () => {
      known.delete(listener)
      if (known.size === 0) this.listeners.delete(session)
    }
  }

  end(): void {
    if (this.ended) return
    // Set first, because several stream events may lead here for the same ending.
    this.ended = true
    for (const { reject, method } of this.answers.values()) reject(new Error(`The page engine has ended (${method})`))
    this.answers.clear()
    this.input.destroy()
  }

  private take(piece: Buffer): void {
    let from = 0
    // A piece may hold several messages or part of one: "ab\0cd" hands on "ab" and keeps "cd", and
    // a following "e\0" completes "cde".
    for (let end = piece.indexOf(0); end >= 0; end = piece.indexOf(0, from)) {
      this.pieces.push(piece.subarray(from, end))
      const text = Buffer.concat(this.pieces).toString('utf8')
      this.pieces = []
      from = end + 1
      this.handle(JSON.parse(text))
    }
    if (from < piece.length) this.pieces.push(piece.subarray(from))
  }

  private handle(packet: Fields): void {
    if (typeof packet.id === 'number') {
      const waiting = this.answers.get(packet.id)
      // Removed before it is settled, so a second answer with the same id is ignored.
      this.answers.delete(packet.id)
      if (!waiting) return
      const error = packet.error as { message: string } | undefined
      if (error) waiting.reject(new Error(`${waiting.method}: ${error.message}`))
      else waiting.resolve(packet.result as Fields)
      return
    }
    const session = (packet.sessionId as string | undefined) ?? ''
    // Goes over a copy, since a listener may release itself or add another during the event.
    for (const listener of [...(this.listeners.get(session) ?? [])]) listener(packet.method as string, packet.params as Fields)
  }
}
