/** Takes finished frames of an export, in order, and makes an H.264 stream of them. */
export interface ExportEncoder {
  readonly encodeBackend: 'ffmpeg' | 'webcodecs'
  /** What encodes, for progress, reports and error texts. */
  readonly encoderName: string
  /** Settles when the next frame may be drawn. Takes the frame over in every case. */
  encode(frame: VideoFrame, frameIndex: number): Promise<void>
  /** Settles when everything encoded so far has been handed on. */
  flush(): Promise<void>
  /** Lets go of the encoder; whoever waits on it wakes with an error. Calling it twice is harmless. */
  close(): void
  readonly stats: EncoderStats
}

export interface EncoderStats {
  /** How often, and for how long, drawing had to wait for the encoder. */
  waitEvents: number
  waitMs: number
  peakQueue: number
  /** Most batches on their way to the host at once. */
  peakWritesInFlight: number
}

export const createEncoderStats = (): EncoderStats => ({ waitEvents: 0, waitMs: 0, peakQueue: 0, peakWritesInFlight: 0 })

/** The first failure of a stream of work, and the waits that it ends. */
export class FirstFailure {
  #error: Error | null = null
  #waiting: (() => void)[] = []

  get error(): Error | null {
    return this.#error
  }

  set(error: unknown): void {
    this.#error ??= error instanceof Error ? error : new Error(String(error))
    this.notify()
  }

  throwIfSet(): void {
    if (this.#error) throw this.#error
  }

  /** Something has changed: room in a queue, or a failure. */
  notify(): void {
    for (const wake of this.#waiting.splice(0)) wake()
  }

  /** Waits until the condition holds; throws as soon as there is a failure. */
  async until(condition: () => boolean): Promise<void> {
    this.throwIfSet()
    while (!condition()) {
      await new Promise<void>((wake) => this.#waiting.push(wake))
      this.throwIfSet()
    }
  }
}

/** Waits until an encoder can take the next frame, and counts what the wait costs. */
export async function waitForRoom(hasRoom: () => boolean, failure: FirstFailure, stats: EncoderStats): Promise<void> {
  if (!hasRoom()) {
    const since = performance.now()
    stats.waitEvents += 1
    await failure.until(hasRoom)
    stats.waitMs += performance.now() - since
  }
  failure.throwIfSet()
}
