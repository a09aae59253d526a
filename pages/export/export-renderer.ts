/** A moment of the recording, and where the finished video shows it. */
export interface ExportMoment {
  sourceMs: number
  outputMs: number
}

/** Draws the frames of an export, in order of time. */
export interface ExportRenderer {
  /** What draws, once initialised: for reports and error texts. */
  readonly backend: string
  /** Names of pictures and videos that could not be loaded and are missing from the result. */
  readonly missingMedia: readonly string[]
  initialize(source: { width: number; height: number }): Promise<void>
  /** The source frame stays the caller's. */
  renderFrame(frame: VideoFrame, time: ExportMoment): Promise<void>
  /** The camera has come to rest with the last drawn picture. */
  readonly isAtRest?: boolean
  /** The last drawn picture as a new frame, owned by the caller. May be asked for more than once. */
  capture(timestampUs: number, durationUs: number): VideoFrame | Promise<VideoFrame>
  destroy(): void
}
