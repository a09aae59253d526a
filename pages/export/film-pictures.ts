import type { FeedLimits } from '../media/frame-feed'
import type { ExportRoad } from './export-road'
import type { SpeedRange, TimeRange } from './output-grid'
import type { SourceVideoMetadata, StreamingVideoDecoder } from './streaming-video-decoder'

/** What a film is drawn from, and how far it goes. */
export interface FilmToDraw {
  recording: StreamingVideoDecoder
  source: SourceVideoMetadata
  frameRate: number
  /** Both in source time. */
  trimRegions?: readonly TimeRange[]
  speedRegions?: readonly SpeedRange[]
  /** Those included that hold still at the end while the sound goes on. */
  totalFrames: number
  limits: FeedLimits
}

/** What drawing and encoding took, in milliseconds where nothing else is said. */
export interface PictureFigures {
  frameCount: number
  /** Sum over frames of drawing and handing over to the encoder. */
  frameCallbackMs: number
  renderFrameMs: number
  encodeWaitMs: number
  encodeWaitEvents: number
  peakEncodeQueueSize: number
  /** Frames that the processor's painter left to the scene library. */
  sceneLibraryFrames: number
}

export const nothingDrawn: Readonly<PictureFigures> = Object.freeze({
  frameCount: 0, frameCallbackMs: 0, renderFrameMs: 0, encodeWaitMs: 0, encodeWaitEvents: 0, peakEncodeQueueSize: 0, sceneLibraryFrames: 0,
})

/** Draws the pictures of a film and hands them to a road, encoded and in order. */
export interface FilmPictures {
  /** What draws, once prepared: for reports and error texts. */
  readonly backend: string
  /** Names of pictures and videos that could not be loaded and are missing from the result. */
  readonly missingMedia: readonly string[]
  readonly figures: PictureFigures
  prepare(film: FilmToDraw): Promise<void>
  /** Settles when the last picture has been drawn. Reports how many are done. */
  draw(road: ExportRoad, onProgress: (frames: number) => void): Promise<void>
  /** Settles when the road has taken them all. */
  flush(): Promise<void>
  /** Ends everything at once. Whoever waits wakes, and calling it twice is harmless. */
  destroy(): void
}
