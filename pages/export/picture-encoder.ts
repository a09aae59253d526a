import type { ChunkData } from '../../workers/codec-protocol'
import { WorkerVideoEncoder } from '../media/worker-video-encoder'
import type { ExportRoad } from './export-road'
import { FirstFailure } from './first-failure'

type EncodedPictures = Pick<ExportRoad, 'encoding' | 'take'>

/** Encodes pictures that follow each other and hands them on to a road, in order. */
export class PictureEncoder {
  /** How often, and for how long, drawing had to wait. */
  waitEvents = 0
  waitMs = 0
  peakInside = 0
  private readonly road: EncodedPictures
  private readonly encoder: WorkerVideoEncoder
  private readonly failure = new FirstFailure()
  private taking: Promise<void> = Promise.resolve()
  /** Pictures that the road has not taken yet: a slow disk holds drawing back. */
  private inside = 0

  constructor(road: EncodedPictures) {
    this.road = road
    this.encoder = new WorkerVideoEncoder({
      output: (chunk, meta) => this.handOn(chunk, meta),
      error: (error) => this.failure.set(error),
      dequeue: () => this.failure.notify(),
    })
    this.encoder.configure(road.encoding.config)
  }

  /**
   * Settles when the next picture may be drawn. Takes the picture over in every case.
   * @param isKey one more key frame than the film's usual ones
   */
  async encode(picture: VideoFrame, frameIndex: number, isKey = false): Promise<void> {
    const { maxInside, keyFrameInterval } = this.road.encoding
    try {
      const hasRoom = () => Math.max(this.inside, this.encoder.encodeQueueSize) < maxInside
      if (!hasRoom()) {
        const sinceMs = performance.now()
        this.waitEvents += 1
        await this.failure.until(hasRoom)
        this.waitMs += performance.now() - sinceMs
      }
      this.failure.throwIfSet()
      this.inside += 1
      this.peakInside = Math.max(this.peakInside, this.inside)
      this.encoder.encode(picture, { keyFrame: isKey || frameIndex % keyFrameInterval === 0 })
    } finally {
      picture.close()
    }
  }

  private handOn(chunk: ChunkData, meta?: EncodedVideoChunkMetadata): void {
    this.taking = this.taking
      .then(() => this.road.take(chunk, meta))
      .then(() => {
        this.inside -= 1
        this.failure.notify()
      })
      .catch((error) => this.failure.set(error))
  }

  /** Settles when the road has taken everything encoded so far. */
  async flush(): Promise<void> {
    this.failure.throwIfSet()
    await this.encoder.flush()
    await this.taking
    this.failure.throwIfSet()
  }

  /** Whoever waits on the encoder wakes with an error. Calling it twice is harmless. */
  close(): void {
    this.encoder.close()
    this.failure.set(new Error('The encoder was closed'))
  }
}
