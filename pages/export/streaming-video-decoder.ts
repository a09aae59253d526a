import type { Input } from 'mediabunny'
import { FrameFeed, type DecodedFrame } from '../media/frame-feed'
import { openMediaInput, type MediaInput } from '../media/media-input'
import { resolveEffectiveDurationSec } from '../media/media-time'
import {
  computeSegments, outputDurationSec, outputFrameCount, outputSlots, splitBySpeed, type OutputSlot, type PacedSpan,
  type SpeedRange, type TimeRange,
} from './output-grid'

export interface SourceVideoMetadata {
  width: number
  height: number
  duration: number
  mediaStartTime: number
  streamStartTime: number
  /** Where the pictures end on the file's own timeline, which a media element plays from zero. */
  streamDuration?: number
  frameRate: number
  codec: string
  hasAudio: boolean
  audioCodec?: string
  audioSampleRate?: number
}

/** The frame belongs to the decoder: use it before the promise settles, and don't close it. */
export type OutputFrameHandler = (frame: VideoFrame, outputTimestampUs: number, sourceTimeMs: number, cursorTimeMs: number) => Promise<void>

/** Recorders of still screens write a frame only when something changes; beyond this gap the earlier picture simply stays. */
const STILL_GAP_SEC = 0.1
/** The file may end this much before the edit does without anything being wrong. */
const EARLY_END_SEC = 1

/** Time stamps are rounded to microseconds or, in WebM, to milliseconds; exactly between two frames means the earlier one. */
const TIE_SEC = 0.0006

/** Whether the later of two neighbouring frames is the one to show. */
function showsLater(earlier: DecodedFrame, later: DecodedFrame, slot: OutputSlot): boolean {
  if (later.timeSec > slot.sourceSec && later.timeSec > slot.pieceEndSec - TIE_SEC) return false
  const gap = later.timeSec - earlier.timeSec
  const changeoverSec = gap > STILL_GAP_SEC ? later.timeSec - slot.stepSec / 2 : earlier.timeSec + gap / 2
  return slot.sourceSec > changeoverSec + TIE_SEC
}

/** Reads a recording once, front to back, and hands out one frame for each output frame of the edit. */
export class StreamingVideoDecoder {
  private readonly limits
  private media: MediaInput | null = null
  private metadata: SourceVideoMetadata | null = null
  private feed: FrameFeed | null = null
  private cancelled = false

  constructor(options: { maxDecodeQueue?: number; maxPendingFrames?: number } = {}) {
    this.limits = {
      maxDecodeQueue: Math.max(1, Math.floor(options.maxDecodeQueue ?? 12)),
      maxPendingFrames: Math.max(1, Math.floor(options.maxPendingFrames ?? 32)),
    }
  }

  async loadMetadata(mediaValue: string, options: { forceReadableFileSource?: boolean } = {}): Promise<SourceVideoMetadata> {
    this.feed?.stop()
    this.media?.input.dispose()
    this.media = await openMediaInput(mediaValue, { fromBytes: options.forceReadableFileSource })
    const { input, video, audio } = this.media
    if (!video) throw new Error('This file has no video')
    const streamStartTime = await video.getFirstTimestamp()
    const streamDuration = await video.getDurationFromMetadata()
    const { averagePacketRate } = await video.computePacketStats(120)
    this.metadata = {
      width: (await video.getDisplayWidth()) || 1920,
      height: (await video.getDisplayHeight()) || 1080,
      duration: (await input.getDurationFromMetadata()) ?? (await input.computeDuration()),
      mediaStartTime: await input.getFirstTimestamp(),
      streamStartTime,
      ...(streamDuration === null ? {} : { streamDuration }),
      frameRate: Number.isFinite(averagePacketRate) && averagePacketRate > 0 ? averagePacketRate : 60,
      codec: (await video.getCodecParameterString()) ?? 'unknown',
      hasAudio: audio !== null,
      ...(audio ? { audioCodec: (await audio.getCodecParameterString()) ?? undefined, audioSampleRate: await audio.getSampleRate() } : {}),
    }
    return this.metadata
  }

  /** The kept stretches of the recording with their speeds. */
  piecesOf(trims?: readonly TimeRange[], speeds?: readonly SpeedRange[]): PacedSpan[] {
    if (!this.metadata) throw new Error('Must call loadMetadata() first')
    return splitBySpeed(computeSegments(resolveEffectiveDurationSec(this.metadata), trims), speeds)
  }

  getEffectiveDuration(trims?: readonly TimeRange[], speeds?: readonly SpeedRange[]): number {
    return outputDurationSec(this.piecesOf(trims, speeds))
  }

  async decodeAll(
    frameRate: number,
    trims: readonly TimeRange[] | undefined,
    speeds: readonly SpeedRange[] | undefined,
    onFrame: OutputFrameHandler,
  ): Promise<void> {
    if (!this.media?.video || !this.metadata) throw new Error('Must call loadMetadata() before decodeAll()')
    const pieces = this.piecesOf(trims, speeds)
    const planned = outputFrameCount(pieces, frameRate)
    if (planned === 0) throw new Error('Everything in this recording has been cut away, so there is nothing to export')

    const feed = new FrameFeed(this.media.video, this.limits, pieces)
    this.feed = feed
    if (this.cancelled) return
    let held: DecodedFrame | null = null
    let next: DecodedFrame | null = null
    try {
      await feed.start()
      held = await feed.take()
      if (!held && !this.cancelled) throw new Error('No picture of this recording could be decoded')
      if (held) next = await feed.take()
      for (const slot of outputSlots(pieces, frameRate)) {
        while (held && next && showsLater(held, next, slot)) {
          held.frame.close()
          held = next
          next = await feed.take()
        }
        if (this.cancelled || !held) return
        if (!next) assertReached(feed, held, pieces, slot.frame, planned)
        const sourceMs = slot.sourceSec * 1000
        await onFrame(held.frame, (slot.frame * 1e6) / frameRate, sourceMs, sourceMs)
        if (this.cancelled) return
      }
    } finally {
      held?.frame.close()
      next?.frame.close()
      feed.stop()
    }
  }

  cancel(): void {
    this.cancelled = true
    this.feed?.stop()
  }

  /** The open file, for whoever reads its sound. */
  getDemuxer(): Input | null {
    return this.media?.input ?? null
  }

  destroy(): void {
    this.cancel()
    this.media?.input.dispose()
    this.media = null
    this.metadata = null
  }
}

/**
 * The last picture fills what remains, unless the file went on while its pictures stopped: then the decoder has given up
 * early, and a frozen picture would pass for a finished video.
 */
function assertReached(feed: FrameFeed, last: DecodedFrame, pieces: PacedSpan[], rendered: number, planned: number): void {
  const needed = pieces.at(-1)!.endSec
  if (feed.lastChunkSec <= last.timeSec + EARLY_END_SEC || needed <= last.timeSec + EARLY_END_SEC) return
  throw new Error(
    `Video decode ended early at ${last.timeSec.toFixed(3)}s (needed ${needed.toFixed(3)}s; rendered ${rendered}/${planned} frames).`,
  )
}
