// What the page and a worker that makes segments of a film say to each other.

import type { ChunkData, ChunkMeta } from '../../../workers/codec-protocol'
import type { FeedLimits } from '../../media/frame-feed'
import type { DrawnOver, PreparedFrame } from '../../render/processor/prepared-frame'
import type { FilmId } from '../../render/scene/layers'
import type { Size } from '../../render/scene/layout'
import type { PictureFigures } from '../film-pictures'
import type { PacedSpan } from '../output-grid'
import type { Segment } from './segment-plan'

/** So many frames are asked for before they are painted: the page may be busy with something else for a while. */
export const FRAMES_AHEAD = 3

export type FilmName = FilmId | 'wallpaper'

/** A film as its workers need to know it. */
export interface SegmentedFilm {
  size: Size
  frameRate: number
  pieces: readonly PacedSpan[]
  /** An address, or the file itself. */
  recording: string | Blob
  films: { readonly [name in FilmName]?: string }
  limits: FeedLimits
  encoding: { config: VideoEncoderConfig; keyFrameInterval: number }
  /** Extensions draw over the frames, each after the one before. */
  hasExtensions: boolean
}

/** The films' pictures at a frame's moment. */
export type FilmFrames = { [name in FilmName]?: VideoFrame | null }

export interface FrameAhead {
  prepared: PreparedFrame
  /** What extensions draw over it; undefined when they have to see it first. */
  over?: DrawnOver | null
}

export type SegmentRequest =
  /** Comes first. */
  | { kind: 'film'; film: SegmentedFilm }
  | { kind: 'make'; segment: Segment }
  | ({ kind: 'prepared' } & FrameAhead)
  | { kind: 'drawn'; picture: VideoFrame }
  | { kind: 'extended'; over: DrawnOver | null }

export type SegmentFigures = Omit<PictureFigures, 'frameCount' | 'sceneLibraryFrames'>

export type SegmentReply =
  /** Frames are asked for in order, some of them ahead; answered by `prepared`. `takenMs`: when the recording's picture was taken. */
  | { kind: 'prepare'; frame: number; takenMs: number }
  /** What the painter here cannot draw. Answered by `drawn`. */
  | { kind: 'draw'; frame: number; recording: VideoFrame; films: FilmFrames; colorSpace: VideoColorSpaceInit; over: FrameAhead['over'] }
  /** What do extensions draw over this painted frame? Answered by `extended`. */
  | { kind: 'extend'; frame: number; picture: VideoFrame }
  | { kind: 'chunk'; chunk: ChunkData; meta?: ChunkMeta }
  | { kind: 'made'; figures: SegmentFigures }
  | { kind: 'error'; message: string }
