import type { WorkerCodecInit } from './worker-codec'
import { WorkerVideoDecoder } from './worker-video-decoder'

/** What a feed needs of a video decoder. */
export interface FrameDecoder {
  readonly decodeQueueSize: number
  configure(config: VideoDecoderConfig): void
  decode(chunk: EncodedVideoChunk): void
  flush(): Promise<void>
  close(): void
}

type Init = WorkerCodecInit<[frame: VideoFrame]>

/** A page keeps decoding off the thread that draws; a worker has nothing to keep it from. */
export const openFrameDecoder = (init: Init): FrameDecoder => ('window' in globalThis ? new WorkerVideoDecoder(init) : new OwnVideoDecoder(init))

/** The platform's decoder on the thread that asks for it. */
class OwnVideoDecoder implements FrameDecoder {
  private readonly decoder: VideoDecoder

  constructor({ output, error, dequeue }: Init) {
    this.decoder = new VideoDecoder({ output, error })
    if (dequeue) this.decoder.ondequeue = dequeue
  }

  get decodeQueueSize(): number {
    return this.decoder.decodeQueueSize
  }

  configure(config: VideoDecoderConfig): void {
    this.decoder.configure(config)
  }

  decode(chunk: EncodedVideoChunk): void {
    this.decoder.decode(chunk)
  }

  flush(): Promise<void> {
    return this.decoder.flush()
  }

  /** One that has failed is closed already. */
  close(): void {
    if (this.decoder.state !== 'closed') this.decoder.close()
  }
}
