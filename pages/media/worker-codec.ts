// The page's end of a codec that runs in a worker of its own. It looks like the platform's codec, but never holds up
// the thread that draws.

import { errorText } from '../../bridge/error-text'
import type { CodecControl, CodecReply } from '../../workers/codec-protocol'

export interface WorkerCodecInit<Output extends unknown[]> {
  output: (...output: Output) => void
  error: (error: DOMException) => void
  /** The codec can take more work. Wake whoever waits for room. */
  dequeue?: () => void
}

interface Pending {
  resolve: () => void
  reject: (error: Error) => void
}

const codecError = (message: string, name = 'EncodingError') => new DOMException(message, name)

export abstract class WorkerCodec<Config, ReplyOutput, Output extends unknown[]> {
  private codecState: CodecState = 'unconfigured'
  private readonly worker: Worker
  private readonly init: WorkerCodecInit<Output>
  private readonly flushes = new Map<number, Pending>()
  private lastId = 0
  /** Work sent to the worker, and how much of it the codec has taken: the difference is still on its way. */
  private sent = 0
  private taken = 0
  private codecQueue = 0

  constructor(worker: Worker, init: WorkerCodecInit<Output>) {
    this.worker = worker
    this.init = init
    worker.onmessage = ({ data }: MessageEvent<CodecReply<ReplyOutput>>) => this.receive(data)
    worker.onerror = (event) => {
      event.preventDefault()
      this.fail(codecError(event.message || 'The codec worker stopped'))
    }
  }

  /** Hands one output on, or lets go of it when the codec has been closed meanwhile. */
  protected abstract deliver(output: ReplyOutput, closed: boolean): void

  get state(): CodecState {
    return this.codecState
  }

  /** Work that the codec has not begun: on its way to the worker, or waiting inside the codec. */
  protected get queueSize(): number {
    return this.sent - this.taken + this.codecQueue
  }

  protected emit(...output: Output): void {
    this.init.output(...output)
  }

  protected postConfigure(config: Config, moved: Transferable[]): void {
    this.codecState = 'configured'
    this.post({ kind: 'configure', id: ++this.lastId, config }, moved)
  }

  protected postWork(message: object, moved: Transferable[]): void {
    this.sent += 1
    this.worker.postMessage(message, moved)
  }

  flush(): Promise<void> {
    if (this.codecState === 'closed') return Promise.reject(codecError('The codec is closed', 'InvalidStateError'))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.flushes.set(id, { resolve, reject })
      this.post({ kind: 'flush', id })
    })
  }

  reset(): void {
    this.codecState = 'unconfigured'
    this.taken = this.sent
    this.codecQueue = 0
    this.post({ kind: 'reset', id: ++this.lastId })
  }

  /** Ends the worker. A flush that still waits is rejected, so that nobody waits for ever. */
  close(): void {
    if (this.codecState === 'closed') return
    this.shut(codecError('The codec was closed', 'AbortError'))
  }

  private shut(reason: DOMException): void {
    this.codecState = 'closed'
    this.taken = this.sent
    this.codecQueue = 0
    this.post({ kind: 'close' })
    // Outputs that are on their way must still be received, or their frames would stay open.
    setTimeout(() => this.worker.terminate(), 200)
    for (const flush of this.flushes.values()) flush.reject(reason)
    this.flushes.clear()
  }

  private fail(error: DOMException): void {
    if (this.codecState === 'closed') return
    this.shut(error)
    this.init.error(error)
  }

  private post(message: CodecControl<Config>, moved: Transferable[] = []): void {
    this.worker.postMessage(message, moved)
  }

  private receive(reply: CodecReply<ReplyOutput>): void {
    if (this.codecState !== 'closed') {
      this.taken = Math.max(this.taken, reply.taken)
      this.codecQueue = reply.queueSize
    }
    switch (reply.kind) {
      case 'output':
        try {
          this.deliver(reply as ReplyOutput, this.codecState === 'closed')
        } catch (error) {
          const failure = error instanceof DOMException ? error : codecError(errorText(error))
          this.init.error(failure)
        }
        break
      case 'error':
        this.fail(codecError(reply.message, reply.name))
        break
      case 'configure-ack':
        if (reply.error !== undefined) this.fail(codecError(reply.error))
        break
      case 'flush-done': {
        const flush = this.flushes.get(reply.id)
        this.flushes.delete(reply.id)
        if (reply.error === undefined) flush?.resolve()
        else flush?.reject(codecError(reply.error))
        break
      }
    }
    if (this.codecState !== 'closed') this.init.dequeue?.()
  }
}

/** Asks one shared worker whether the platform supports a configuration; never rejects. */
export class SupportQueries<Config> {
  private readonly start: () => Worker
  private worker: Worker | null = null
  private lastId = 0
  private readonly waiting = new Map<number, (supported: boolean) => void>()

  constructor(start: () => Worker) {
    this.start = start
  }

  ask(config: Config): Promise<{ supported: boolean; config: Config }> {
    const worker = (this.worker ??= this.open())
    const id = ++this.lastId
    return new Promise((resolve) => {
      this.waiting.set(id, (supported) => resolve({ supported, config }))
      worker.postMessage({ kind: 'isConfigSupported', id, config })
    })
  }

  private open(): Worker {
    const worker = this.start()
    worker.onmessage = ({ data }: MessageEvent<CodecReply<object>>) => {
      if (data.kind !== 'isConfigSupported-result') return
      this.waiting.get(data.id)?.(data.supported)
      this.waiting.delete(data.id)
    }
    worker.onerror = () => {
      // A worker that failed answers nothing more: the next question starts a new one.
      if (this.worker === worker) this.worker = null
      worker.terminate()
      for (const answer of this.waiting.values()) answer(false)
      this.waiting.clear()
    }
    return worker
  }
}
