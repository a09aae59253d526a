import type { InputVideoTrack } from 'mediabunny'
import { FrameFeed, type DecodedFrame, type FeedLimits } from './frame-feed'
import { keyPacketBetween, mediaLengthSec, notedEndSec, openMediaInput, preRollSec, type MediaInput } from './media-input'
import { clampMediaTime, resolveEffectiveDurationSec } from './media-time'

export interface FrameSourceMetadata {
  width: number
  height: number
  duration: number
  mediaStartTime: number
  streamStartTime: number
  /** Where the pictures end on the file's own timeline, which a media element plays from zero. */
  streamDuration?: number
  codec: string
}

/** BT.601 */
export const standardColors = { primaries: 'smpte170m', transfer: 'smpte170m', matrix: 'smpte170m', fullRange: false } as const satisfies VideoColorSpaceInit

/** Callers ask on a grid of their own; a hair backwards is the same moment. */
const SAME_MOMENT_SEC = 0.001
/** Several of these may be open at once. */
const limits: FeedLimits = { maxDecodeQueue: 8, maxPendingFrames: 8 }
/** Further ahead than this, what lies between is not decoded where a key frame allows it. */
const FAR_AHEAD_SEC = 2

/** Players take BT.601 for what a VP9 or AV1 file leaves open, however large it is; painters go by the height. */
async function colorsLeftOpen(video: InputVideoTrack): Promise<VideoColorSpaceInit | undefined> {
  const codec = await video.getCodec()
  const { matrix, fullRange } = await video.getColorSpace()
  return (codec === 'vp9' || codec === 'av1') && !matrix ? { ...standardColors, fullRange: fullRange ?? false } : undefined
}

/**
 * The pictures of a second video (webcam, moving wallpaper, avatar) for a renderer that draws frame by frame. It decodes
 * once, from the first moment that is asked for, and only moves forward; to go back, make a new one.
 */
export class ForwardFrameSource {
  private media: MediaInput | null = null
  private metadata: FrameSourceMetadata | null = null
  private feed: FrameFeed | null = null
  private held: DecodedFrame | null = null
  private next: DecodedFrame | null = null
  private lastAskedSec = 0
  private hasEnded = false
  private asking = false
  private cancelled = false

  async initialize(mediaValue: string): Promise<FrameSourceMetadata> {
    const media = await openMediaInput(mediaValue)
    this.media = media
    const { input, video } = media
    if (!video) throw new Error('This file has no video')
    const mediaStartTime = await input.getFirstTimestamp()
    const streamStartTime = await video.getFirstTimestamp()
    const streamDuration = await notedEndSec(video)
    const metadata: FrameSourceMetadata = {
      width: await video.getDisplayWidth(),
      height: await video.getDisplayHeight(),
      duration: await mediaLengthSec(media),
      mediaStartTime,
      streamStartTime,
      ...(streamDuration === null ? {} : { streamDuration }),
      codec: (await video.getCodecParameterString()) ?? 'unknown',
    }
    if (!(await video.getDecoderConfig())) throw new Error('This video has no format that can be decoded here')
    this.metadata = metadata
    return metadata
  }

  /** A copy of the frame nearest to this time, owned by the caller; null when there is none. */
  async getFrameAtTime(seconds: number): Promise<VideoFrame | null> {
    if (!this.metadata) throw new Error('Frame source not initialized')
    if (this.asking) throw new Error('Concurrent getFrameAtTime() calls are not supported')
    const durationSec = resolveEffectiveDurationSec(this.metadata)
    const target = clampMediaTime(seconds, durationSec || undefined)
    if (target + SAME_MOMENT_SEC < this.lastAskedSec) throw new Error('ForwardFrameSource only supports increasing timestamps')
    this.lastAskedSec = target
    this.asking = true
    try {
      return await this.nearest(await this.feedFor(target), target)
    } finally {
      this.asking = false
    }
  }

  /** The one that runs, or a new one from the key frame before a moment far ahead. */
  private async feedFor(target: number): Promise<FrameFeed> {
    const reachedSec = (this.next ?? this.held)?.timeSec ?? 0
    const isFarAhead = !this.hasEnded && target - reachedSec > FAR_AHEAD_SEC
    const { video } = this.media!
    if (this.feed) {
      const key = isFarAhead ? await keyPacketBetween(video!, reachedSec, target) : null
      if (!key || this.cancelled) return this.feed
      this.feed.stop()
      this.letGo()
    }
    const feed = new FrameFeed(video!, limits, [{ startSec: target, endSec: Infinity }], await colorsLeftOpen(video!))
    this.feed = feed
    if (this.cancelled) feed.stop()
    else await feed.start()
    return feed
  }

  private async nearest(feed: FrameFeed, target: number): Promise<VideoFrame | null> {
    this.held ??= await feed.take()
    while (this.held && !this.cancelled && !this.hasEnded) {
      this.next ??= await feed.take()
      if (!this.next) {
        this.hasEnded = !this.cancelled
        break
      }
      if (target <= (this.held.timeSec + this.next.timeSec) / 2) break
      this.held.frame.close()
      this.held = this.next
      this.next = null
    }
    return this.held?.frame.clone() ?? null
  }

  /** How long the pictures really go on, whatever the file promises. */
  async pictureLengthSec(): Promise<number> {
    if (!this.media?.video) throw new Error('Frame source not initialized')
    return this.media.video.computeDuration({ metadataOnly: true })
  }

  /** How far before a moment decoding has to begin to show it. */
  async preRollSec(atSec: number): Promise<number> {
    if (!this.media || !this.metadata) throw new Error('Frame source not initialized')
    const durationSec = resolveEffectiveDurationSec(this.metadata)
    return preRollSec(this.media, durationSec > 0 ? atSec % durationSec : atSec)
  }

  cancel(): void {
    this.cancelled = true
    this.feed?.stop()
  }

  async destroy(): Promise<void> {
    this.cancel()
    this.letGo()
    this.media?.input.dispose()
    this.media = null
    this.metadata = null
  }

  private letGo(): void {
    this.held?.frame.close()
    this.next?.frame.close()
    this.held = null
    this.next = null
  }
}
