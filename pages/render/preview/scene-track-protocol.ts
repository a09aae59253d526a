import type { PreparedFrame } from '../processor/prepared-frame'
import type { Size } from '../scene/layout'
import type { PreviewPictures } from './preview-surface'

export interface PaintedFrame {
  prepared: PreparedFrame
  pictures: PreviewPictures
}

/** The worker takes one request after the other, and answers each. */
export type TrackRequest =
  /** Begins anew, with none of the pictures that were handed over before. */
  | { size: Size; colorSpace: VideoColorSpaceInit; writable?: WritableStream<VideoFrame> }
  /** Paints a frame, or shows the last one again. */
  | { timestampUs: number; paint?: PaintedFrame }

/** What the painter could not draw: then nothing is shown. After an error the worker is of no more use. */
export type TrackReply = { missing: string[] } | { error: string }
