import type { InputVideoTrack } from 'mediabunny'
import { FrameFeed, type DecodedFrame, type FeedLimits, type WantedSpan } from '../media/frame-feed'
import type { OutputSlot } from './output-grid'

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

/** The recording's pictures for output frames that follow each other. */
export class ShownPictures {
  private readonly feed: FrameFeed
  private readonly endSec: number
  private readonly plannedFrames: number
  private held: DecodedFrame | null = null
  private next: DecodedFrame | null = null
  private isStarted = false

  /** @param spans hold the source times of all frames that will be asked for */
  constructor(track: InputVideoTrack, limits: FeedLimits, spans: readonly WantedSpan[], plannedFrames: number) {
    this.plannedFrames = plannedFrames
    this.feed = new FrameFeed(track, limits, spans)
    this.endSec = spans.at(-1)!.endSec
  }

  /** The picture stays here: it is closed when a later one takes its place. Null after a cancel. */
  async at(slot: OutputSlot): Promise<VideoFrame | null> {
    const { feed } = this
    if (!this.isStarted) {
      this.isStarted = true
      await feed.start()
      this.held = await feed.take()
      if (!this.held && !feed.isStopped) throw new Error('No picture of this recording could be decoded')
      if (this.held) this.next = await feed.take()
    }
    while (this.held && this.next && showsLater(this.held, this.next, slot)) {
      this.held.frame.close()
      this.held = this.next
      this.next = await feed.take()
    }
    if (feed.isStopped) return null
    if (this.held && !this.next) this.assertReached(this.held, slot)
    return this.held?.frame ?? null
  }

  /**
   * The last picture fills what remains, unless the file went on while its pictures stopped: then the decoder has given up
   * early, and a frozen picture would pass for a finished video.
   */
  private assertReached({ timeSec }: DecodedFrame, { frame }: OutputSlot): void {
    if (this.feed.lastChunkSec <= timeSec + EARLY_END_SEC || this.endSec <= timeSec + EARLY_END_SEC) return
    throw new Error(
      `Video decode ended early at ${timeSec.toFixed(3)}s (needed ${this.endSec.toFixed(3)}s; rendered ${frame}/${this.plannedFrames} frames).`,
    )
  }

  /** Whoever waits for a picture gets null. The one that was handed out last can still be used. */
  cancel(): void {
    this.feed.stop()
  }

  close(): void {
    this.feed.stop()
    this.held?.frame.close()
    this.next?.frame.close()
    this.held = this.next = null
  }
}
