/*
 * Turns a recording and its edit into a row of frames, one for each frame of the film.
 * loadMetadata opens the file and must come first; its length then yields the kept pieces, from
 * which decodeAll plans the output slots and asks ShownPictures for the picture of each. Frames
 * are handed out one at a time, and the next is fetched only after the handler's promise has
 * settled, so a slow handler slows the reading. Cancelling lasts for the life of the object.
 */
import type { FrameSourceMetadata } from '../media/forward-frame-source'
import { breaksOffAtSec, mediaLengthSec, notedEndSec, openMediaInput, type MediaInput } from '../media/media-input'
import { recordingLengthSec } from '../media/media-time'
import { computeSegments, outputFrameCount, outputSlots, splitBySpeed, type PacedSpan, type SpeedRange, type TimeRange } from './output-grid'
import { ShownPictures } from './shown-pictures'

export interface SourceVideoMetadata extends FrameSourceMetadata {
  /** Where an MP4 breaks off that promises more than is there. */
  breaksOffAtSec?: number
  frameRate: number
  hasAudio: boolean
  audioCodec?: string
  audioSampleRate?: number
  audioChannels?: number
}

/** The frame belongs to the decoder: use it before the promise settles, and don't close it. */
export type OutputFrameHandler = (frame: VideoFrame, outputTimestampUs: number, sourceMs: number) => Promise<void>

/** Reads a recording once, front to back, and hands out one frame for each output frame of the edit. */
export class StreamingVideoDecoder {
  /**
   * How far decoding may run ahead of the handler.
   */
  private readonly limits
  private media: MediaInput | null = null
  private metadata: SourceVideoMetadata | null = null
  private pictures: ShownPictures | null = null
  /**
   * Nothing sets this back to false, so another run needs another decoder.
   */
  private cancelled = false

  constructor(options: { maxDecodeQueue?: number; maxPendingFrames?: number } = {}) {
    // Fractions are rounded down and the result is at least 1: 7.9 becomes 7, and 0 becomes 1.
    this.limits = {
      maxDecodeQueue: Math.max(1, Math.floor(options.maxDecodeQueue ?? 12)),
      maxPendingFrames: Math.max(1, Math.floor(options.maxPendingFrames ?? 32)),
    }
  }

  async loadMetadata(mediaValue: string, options: { forceReadableFileSource?: boolean } = {}): Promise<SourceVideoMetadata> {
    // Loading again first stops the pictures that read from the old file, then closes that file.
    this.pictures?.cancel()
    this.media?.input.dispose()
    this.media = await openMediaInput(mediaValue, { fromBytes: options.forceReadableFileSource })
    const { input, video, audio } = this.media
    // The media is already stored here, so destroy still closes a file that turns out to have no
    // video.
    if (!video) throw new Error('This file has no video')
    const streamStartTime = await video.getFirstTimestamp()
    const streamDuration = await notedEndSec(video)
    // An average over about 120 packets instead of a walk through the whole file. Without a usable
    // rate, 60 is assumed below.
    const { averagePacketRate } = await video.computePacketStats(120)
    this.metadata = {
      width: (await video.getDisplayWidth()) || 1920,
      height: (await video.getDisplayHeight()) || 1080,
      duration: await mediaLengthSec(this.media),
      mediaStartTime: await input.getFirstTimestamp(),
      streamStartTime,
      ...(streamDuration === null ? {} : { streamDuration }),
      breaksOffAtSec: await breaksOffAtSec(this.media),
      frameRate: Number.isFinite(averagePacketRate) && averagePacketRate > 0 ? averagePacketRate : 60,
      codec: (await video.getCodecParameterString()) ?? 'unknown',
      hasAudio: audio !== null,
      ...(audio ? { audioCodec: (await audio.getCodecParameterString()) ?? undefined, audioSampleRate: await audio.getSampleRate(), audioChannels: await audio.getNumberOfChannels() } : {}),
    }
    return this.metadata
  }

  /** The kept stretches of the recording with their speeds. */
  piecesOf(trims?: readonly TimeRange[], speeds?: readonly SpeedRange[]): PacedSpan[] {
    if (!this.metadata) throw new Error('Must call loadMetadata() first')
    // Cuts are taken out first, then what is left is split wherever the speed changes. Both are
    // given in source time.
    return splitBySpeed(computeSegments(recordingLengthSec(this.metadata), trims), speeds)
  }

  async decodeAll(
    frameRate: number,
    trims: readonly TimeRange[] | undefined,
    speeds: readonly SpeedRange[] | undefined,
    onFrame: OutputFrameHandler,
  ): Promise<void> {
    if (!this.media?.video || !this.metadata) throw new Error('Must call loadMetadata() before decodeAll()')
    const pieces = this.piecesOf(trims, speeds)
    // Counted before anything is decoded, so an edit that leaves nothing fails at once.
    const planned = outputFrameCount(pieces, frameRate)
    if (planned === 0) throw new Error('Everything in this recording has been cut away, so there is nothing to export')

    const pictures = new ShownPictures(this.media.video, this.limits, pieces, planned)
    // Stored so that cancel can reach a run that is waiting for a picture.
    this.pictures = pictures
    // A cancel that came before this call ends it without a frame and without an error.
    if (this.cancelled) return
    try {
      for (const slot of outputSlots(pieces, frameRate)) {
        const frame = await pictures.at(slot)
        // No picture means that the run is over; the promise resolves quietly.
        if (!frame) return
        // Film time in microseconds, source time in milliseconds: frame 45 at 30 per second is
        // stamped 1 500 000, whatever moment of the recording it shows.
        await onFrame(frame, (slot.frame * 1e6) / frameRate, slot.sourceSec * 1000)
        // The handler may have taken long, and a cancel may have come meanwhile.
        if (this.cancelled) return
      }
    } finally {
      // Also reached when the handler throws, so that pictures still held are let go.
      pictures.close()
    }
  }

  cancel(): void {
    // decodeAll doesn't reject on a cancel, so a caller has to remember that it asked for one.
    this.cancelled = true
    this.pictures?.cancel()
  }

  /** The open file, for whoever else reads in it. */
  getMedia(): MediaInput {
    if (!this.media) throw new Error('Must call loadMetadata() first')
    return this.media
  }

  destroy(): void {
    // The pictures stop before the file under them is closed. A second call finds no media and
    // does no harm.
    this.cancel()
    this.media?.input.dispose()
    this.media = null
    this.metadata = null
  }
}
