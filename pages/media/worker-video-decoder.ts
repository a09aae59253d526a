/*
 * Gives the page a video decoder whose work happens in a worker. Each decoder starts its own
 * worker, while questions about support share another. Configurations and chunks are copied and
 * the copies moved over; frames come back through deliver.
 */
import type { DecoderRequest } from '../../workers/codec-protocol'
import { SupportQueries, WorkerCodec, type WorkerCodecInit } from './worker-codec'

const createVideoDecoderWorker = () =>
  new Worker(new URL('../../workers/video-decoder.worker.ts', import.meta.url), { type: 'module', name: 'video-decoder' })

const supportQueries = new SupportQueries<VideoDecoderConfig>(createVideoDecoderWorker)

/** The platform's video decoder in a worker. Whoever receives a frame owns it and closes it. */
export class WorkerVideoDecoder extends WorkerCodec<VideoDecoderConfig, { frame: VideoFrame }, [frame: VideoFrame]> {
  static isConfigSupported(config: VideoDecoderConfig) {
    return supportQueries.ask(config)
  }

  constructor(init: WorkerCodecInit<[frame: VideoFrame]>) {
    super(createVideoDecoderWorker(), init)
  }

  /**
   * With 5 chunks sent, 3 taken and 2 waiting inside the codec, this is 5 - 3 + 2 = 4.
   */
  get decodeQueueSize(): number {
    return this.queueSize
  }

  configure(config: VideoDecoderConfig): void {
    const { description, ...rest } = config
    if (!description) return this.postConfigure(rest, [])
    // A view may cover only part of its buffer, so its offset and length must be kept.
    const bytes = ArrayBuffer.isView(description)
      ? new Uint8Array(description.buffer, description.byteOffset, description.byteLength)
      : new Uint8Array(description)
    // Moving a buffer detaches it. The copy leaves the caller's description usable for configuring
    // again.
    const copy = bytes.slice().buffer as ArrayBuffer
    this.postConfigure({ ...rest, description: copy }, [copy])
  }

  decode(chunk: EncodedVideoChunk): void {
    if (this.state !== 'configured') throw new DOMException(`Cannot decode in state ${this.state}`, 'InvalidStateError')
    const data = new ArrayBuffer(chunk.byteLength)
    chunk.copyTo(data)
    const { type, timestamp, duration } = chunk
    const message: DecoderRequest = {
      kind: 'decode',
      chunk: { type, timestamp, ...(duration == null ? {} : { duration }), data },
    }
    this.postWork(message, [data])
  }

  /**
   * After closing nobody receives the frame, so it is closed here to free its memory.
   */
  protected override deliver({ frame }: { frame: VideoFrame }, closed: boolean): void {
    if (closed) frame.close()
    else this.emit(frame)
  }
}
