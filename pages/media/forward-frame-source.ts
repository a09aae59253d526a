import { FrameFeed, type DecodedFrame } from './frame-feed'
import { openMediaInput, type MediaInput } from './media-input'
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

/** Callers ask on a grid of their own; a hair backwards is the same moment. */
const SAME_MOMENT_SEC = 0.001

/**
 * The pictures of a second video (webcam, moving wallpaper, avatar) for a renderer that draws frame by frame. It decodes
 * once, from the start, and only moves forward; to go back, make a new one.
 */
export class ForwardFrameSource {
  private media: MediaInput | null = null
  private metadata: FrameSourceMetadata | null = null
  private feed: FrameFeed | null = null
  private held: DecodedFrame | null = null
  private next: DecodedFrame | null = null
  private lastAskedSec = 0
  private lastIntervalSec = 0
  private resolvedDurationSec: number | null = null
  private asking = false
  private cancelled = false

  async initialize(mediaValue: string): Promise<FrameSourceMetadata> {
    const media = await openMediaInput(mediaValue)
    this.media = media
    const { input, video } = media
    if (!video) throw new Error('This file has no video')
    const mediaStartTime = await input.getFirstTimestamp()
    const streamStartTime = await video.getFirstTimestamp()
    const streamDuration = await video.getDurationFromMetadata()
    const metadata: FrameSourceMetadata = {
      width: await video.getDisplayWidth(),
      height: await video.getDisplayHeight(),
      duration: (await input.getDurationFromMetadata()) ?? (await input.computeDuration()),
      mediaStartTime,
      streamStartTime,
      ...(streamDuration === null ? {} : { streamDuration }),
      codec: (await video.getCodecParameterString()) ?? 'unknown',
    }
    this.metadata = metadata
    this.feed = new FrameFeed(video, { maxDecodeQueue: 12, maxPendingFrames: 32 })
    await this.feed.start()
    return metadata
  }

  /** A copy of the frame nearest to this time, owned by the caller; null when there is none. */
  async getFrameAtTime(seconds: number): Promise<VideoFrame | null> {
    if (!this.metadata || !this.feed) throw new Error('Frame source not initialized')
    if (this.asking) throw new Error('Concurrent getFrameAtTime() calls are not supported')
    const durationSec = resolveEffectiveDurationSec(this.metadata)
    const target = clampMediaTime(seconds, durationSec || undefined)
    if (target + SAME_MOMENT_SEC < this.lastAskedSec) throw new Error('ForwardFrameSource only supports increasing timestamps')
    this.lastAskedSec = target
    this.asking = true
    try {
      return await this.nearest(this.feed, target)
    } finally {
      this.asking = false
    }
  }

  private async nearest(feed: FrameFeed, target: number): Promise<VideoFrame | null> {
    this.held ??= await feed.take()
    while (this.held && !this.cancelled && this.resolvedDurationSec === null) {
      this.next ??= await feed.take()
      if (!this.next) {
        if (!this.cancelled) this.resolvedDurationSec = this.held.timeSec + this.lastIntervalSec
        break
      }
      if (target <= (this.held.timeSec + this.next.timeSec) / 2) break
      this.lastIntervalSec = Math.max(0, this.next.timeSec - this.held.timeSec)
      this.held.frame.close()
      this.held = this.next
      this.next = null
    }
    return this.held?.frame.clone() ?? null
  }

  /** How long the video really is; known once its end has been decoded. */
  getResolvedDurationSec(): number | null {
    return this.resolvedDurationSec
  }

  hasReachedEndOfStream(): boolean {
    return this.feed !== null && this.feed.finished && this.next === null
  }

  cancel(): void {
    this.cancelled = true
    this.feed?.stop()
  }

  async destroy(): Promise<void> {
    this.cancel()
    this.held?.frame.close()
    this.next?.frame.close()
    this.held = null
    this.next = null
    this.media?.input.dispose()
    this.media = null
    this.metadata = null
  }
}
