/*
 * Gives the page a video encoder whose work happens in a worker. Each encoder starts its own
 * worker, while questions about support share another. Frames are moved there without copying
 * their pixels, and encoded chunks come back through deliver to the output callback.
 */
import type { ChunkData, ChunkMeta, EncoderRequest } from '../../workers/codec-protocol'
import { SupportQueries, WorkerCodec, type WorkerCodecInit } from './worker-codec'

const createVideoEncoderWorker = () =>
  new Worker(new URL('../../workers/video-encoder.worker.ts', import.meta.url), { type: 'module', name: 'video-encoder' })

const supportQueries = new SupportQueries<VideoEncoderConfig>(createVideoEncoderWorker)

type EncodedOutput = [chunk: ChunkData, meta?: EncodedVideoChunkMetadata]

/** The platform's video encoder in a worker. */
export class WorkerVideoEncoder extends WorkerCodec<VideoEncoderConfig, { chunk: ChunkData; meta?: ChunkMeta }, EncodedOutput> {
  static isConfigSupported(config: VideoEncoderConfig) {
    return supportQueries.ask(config)
  }

  constructor(init: WorkerCodecInit<EncodedOutput>) {
    super(createVideoEncoderWorker(), init)
  }

  get encodeQueueSize(): number {
    return this.queueSize
  }

  configure(config: VideoEncoderConfig): void {
    this.postConfigure(config, [])
  }

  /** Consumes the frame in every case. */
  encode(frame: VideoFrame, options?: VideoEncoderEncodeOptions): void {
    // The caller has given the frame away, so it must be closed before throwing, or it would stay
    // open.
    if (this.state !== 'configured') {
      frame.close()
      throw new DOMException(`Cannot encode in state ${this.state}`, 'InvalidStateError')
    }
    const message: EncoderRequest = { kind: 'encode', frame, ...(options ? { options } : {}) }
    // Listed as transferable, the frame is moved: the caller's object is closed afterwards and
    // cannot be used again.
    this.postWork(message, [frame])
  }

  /**
   * A chunk that arrives after closing is dropped.
   */
  protected override deliver({ chunk, meta }: { chunk: ChunkData; meta?: ChunkMeta }, closed: boolean): void {
    if (!closed) this.emit(chunk, meta as EncodedVideoChunkMetadata | undefined)
  }
}
