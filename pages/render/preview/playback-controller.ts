import type { SpeedRegion, TrimRegion } from '../../model/region'
import { keepPitchOnRateChange } from '../../media/media-time'
import { spanIndex } from '../scene/span-index'

/** The edit as the player needs it, in source time. */
export interface PlaybackPlan {
  trimRegions: readonly TrimRegion[]
  speedRegions: readonly Pick<SpeedRegion, 'id' | 'startMs' | 'endMs' | 'speed'>[]
  /** Where the last clip ends; null lets the media run out. */
  playbackEndSourceMs: number | null
}

export interface PreviewPlaybackOptions {
  video: HTMLVideoElement
  /** Read at every step, so that an edit acts at once. */
  plan: () => PlaybackPlan
  onPlayStateChange: (playing: boolean) => void
  onTimeUpdate: (seconds: number) => void
  /** A new picture to show, which the receiver closes. Pictures of removed footage are held back. */
  onPicture: (picture: VideoFrame, timeMs: number) => void
  /** The video goes on, but brings pictures too seldom to carry what moves on them. */
  onMoment: (timeMs: number) => void
}

/** The highest rate that a media element plays at. */
const highestRate = 16
/** Without a presented frame for this long, steps go by the clock. */
const stallMs = 200
const watchMs = 50
/** Pictures that come further apart than this leave movements to be drawn between them. */
const seldomMs = 40
/** The media's frames and the edit's times do not fall together exactly. */
const hairSec = 0.001
/** Cuts lie on whole milliseconds: a picture that begins within the one before a cut is the first one behind it. */
const cutSlackMs = 0.99

export function clampPlaybackRate(speed: number): number {
  return Number.isFinite(speed) && speed > 0 ? Math.min(speed, highestRate) : 1
}

/**
 * Makes the element that holds the unedited recording play like the edited video: it jumps over removed footage, keeps
 * each clip's speed and stops at the end of the last clip.
 */
export class PreviewPlaybackController {
  private allowed = false
  /** Counts the wishes to play: one that a pause has overtaken fails late, and must not end the next one. */
  private wishes = 0
  private frameRequest: number | null = null
  private watchdog: ReturnType<typeof setInterval> | null = null
  private lastFrameAt = performance.now()
  private frameGapMs = 0
  private momentRequest: number | null = null
  /** What was shown last: the next picture may have been taken before it, and the element's clock may lag behind it. */
  private lastMomentSec = -1
  /** Where the last jump led. The picture that is there was taken before, on a still screen long before. */
  private landedAtSec = -1
  private readonly listeners = new AbortController()

  constructor(private readonly options: PreviewPlaybackOptions) {
    const { video } = options
    keepPitchOnRateChange(video)
    const on = (event: string, listener: () => void) => video.addEventListener(event, listener, { signal: this.listeners.signal })
    on('play', () => this.handlePlay())
    on('pause', () => this.handlePause())
    on('ended', () => this.handlePause())
    on('seeking', () => {
      this.lastMomentSec = -1
      this.landedAtSec = video.currentTime
      this.report(video.currentTime)
    })
    on('seeked', () => this.handleSeeked())
    on('loadeddata', () => this.reportStill())
    this.awaitFrame()
    if (video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) this.reportStill()
  }

  get isPlaying(): boolean {
    return this.allowed && !this.options.video.paused
  }

  async play(): Promise<void> {
    this.allowed = true
    const wish = ++this.wishes
    try {
      await this.options.video.play()
    } catch (error) {
      if (wish === this.wishes) this.allowed = false
      throw error
    }
  }

  pause(): void {
    this.allowed = false
    this.options.video.pause()
  }

  /** Moves to a source time; into removed footage leads to its end. */
  seek(seconds: number): void {
    const end = this.endSec()
    // The picture at the end itself is already removed footage.
    const latest = Number.isFinite(end) ? Math.max(0, end - hairSec) : Infinity
    const trim = this.trimAt(seconds)
    const target = Math.min(Math.max(0, trim ? trim.endMs / 1000 : seconds), latest)
    this.jumpTo(target)
    this.report(target)
  }

  /** The plan is another one: a playhead that rests in footage which has been cut out moves on to where the film does. */
  leaveRemoved(): void {
    const { video } = this.options
    if (video.paused && this.isRemoved(video.currentTime)) this.seek(video.currentTime)
  }

  dispose(): void {
    this.listeners.abort()
    this.stopWatching()
    if (this.frameRequest !== null) this.options.video.cancelVideoFrameCallback(this.frameRequest)
    this.frameRequest = null
  }

  private handlePlay(): void {
    if (!this.allowed) return this.options.video.pause()
    this.lastFrameAt = performance.now()
    this.options.onPlayStateChange(true)
    this.stopWatching()
    this.watchdog = setInterval(() => this.stepWithoutFrames(), watchMs)
    this.awaitMoment()
    this.followSpeed(this.options.video.currentTime)
  }

  private handlePause(): void {
    // Played again since: this is about the pause before.
    if (!this.options.video.paused && !this.options.video.ended) return
    this.allowed = false
    this.stopWatching()
    this.options.onPlayStateChange(false)
    this.report(this.options.video.currentTime)
  }

  private handleSeeked(): void {
    const { video } = this.options
    const trim = this.trimAt(video.currentTime)
    if (trim) return this.skip(trim)
    this.report(video.currentTime)
    this.reportStill()
  }

  /** Reports the picture at which the element rests: one that is not seen does not always present it. */
  reportStill(attempts = 60): void {
    const { video } = this.options
    if (!video.paused || this.listeners.signal.aborted || this.handOver(video.currentTime) || attempts === 0) return
    requestAnimationFrame(() => this.reportStill(attempts - 1))
  }

  private awaitFrame(): void {
    const { video } = this.options
    this.frameRequest = video.requestVideoFrameCallback((_, { mediaTime }) => {
      this.awaitFrame()
      const now = performance.now()
      this.frameGapMs = now - this.lastFrameAt
      this.lastFrameAt = now
      const time = this.momentOf(mediaTime)
      if (this.isPlaying && !video.seeking && !this.step(time)) return
      this.handOver(time)
    })
  }

  /** The moment that a picture stands for, by when it was taken. */
  private momentOf(takenSec: number): number {
    const { video } = this.options
    if (video.paused && !video.ended) return video.currentTime
    return video.seeking ? takenSec : Math.max(takenSec, this.landedAtSec, this.lastMomentSec)
  }

  /** False while the element has no picture to give, as right after a seek. */
  private handOver(timeSec: number): boolean {
    let picture: VideoFrame
    try {
      picture = new VideoFrame(this.options.video)
    } catch {
      return false
    }
    const takenSec = picture.timestamp / 1e6
    // The element may have moved on since it presented the picture that it tells of.
    const shownSec = Math.max(timeSec, this.momentOf(takenSec))
    // On a jump out of removed footage, the picture from there still stands in the element.
    if (this.isRemoved(shownSec) || (this.options.video.seeking && this.isRemoved(takenSec))) picture.close()
    else {
      this.lastMomentSec = shownSec
      this.options.onPicture(picture, shownSec * 1000)
    }
    return true
  }

  private awaitMoment(): void {
    this.momentRequest = requestAnimationFrame(() => {
      if (!this.isPlaying) return
      this.awaitMoment()
      const { video } = this.options
      if (video.seeking || Math.max(this.frameGapMs, performance.now() - this.lastFrameAt) < seldomMs) return
      const timeSec = video.currentTime
      if (timeSec <= this.lastMomentSec || !this.step(timeSec)) return
      this.lastMomentSec = timeSec
      this.options.onMoment(timeSec * 1000)
    })
  }

  /** Carries the edit on to a moment; false when that led away from it. */
  private step(timeSec: number): boolean {
    const { video } = this.options
    const end = this.endSec()
    if (Number.isFinite(end) && timeSec >= end - hairSec) {
      this.pause()
      this.jumpTo(Math.max(0, end - hairSec))
      this.options.onTimeUpdate(end)
      return false
    }
    const trim = this.trimAt(timeSec)
    if (trim && !video.ended) {
      this.skip(trim)
      return false
    }
    this.followSpeed(timeSec)
    this.report(timeSec)
    return true
  }

  private skip(trim: TrimRegion): void {
    const end = this.endSec()
    const target = trim.endMs / 1000
    if (Number.isFinite(end) && target >= end - hairSec) {
      this.pause()
      // Back to the last picture that is kept, or to the very start when nothing is.
      this.jumpTo(Math.max(0, Math.min(end, trim.startMs / 1000) - hairSec))
      this.options.onTimeUpdate(end)
      return
    }
    this.jumpTo(target)
    this.report(target)
  }

  private followSpeed(timeSec: number): void {
    const { video, plan } = this.options
    const region = spanIndex(plan().speedRegions).at(timeSec * 1000)
    const rate = clampPlaybackRate(region?.speed ?? 1)
    if (video.playbackRate !== rate) video.playbackRate = rate
  }

  /** Keeps the edit going while no frame arrives, and makes up for what lies above the highest rate. */
  private stepWithoutFrames(): void {
    const { video, plan } = this.options
    const now = performance.now()
    const elapsedMs = now - this.lastFrameAt
    if (!this.isPlaying || video.seeking || elapsedMs < stallMs) return
    const region = spanIndex(plan().speedRegions).at(video.currentTime * 1000)
    if (region && region.speed > highestRate && Number.isFinite(region.speed)) {
      const missed = (elapsedMs / 1000) * (region.speed - highestRate)
      this.jumpTo(Math.min(video.currentTime + missed, this.endSec() || Infinity))
      this.lastFrameAt = now
    }
    this.step(video.currentTime)
  }

  private stopWatching(): void {
    if (this.watchdog !== null) clearInterval(this.watchdog)
    this.watchdog = null
    if (this.momentRequest !== null) cancelAnimationFrame(this.momentRequest)
    this.momentRequest = null
  }

  private jumpTo(seconds: number): void {
    this.options.video.currentTime = seconds
  }

  private report(seconds: number): void {
    // On its way to an end that it does not know yet.
    if (!Number.isFinite(seconds)) return
    const end = this.endSec()
    // The last picture that is kept stands for the end.
    this.options.onTimeUpdate(seconds >= end - 2 * hairSec ? end : seconds)
  }

  private isRemoved(seconds: number): boolean {
    return this.trimAt(seconds) !== null || seconds >= this.endSec()
  }

  private trimAt(seconds: number): TrimRegion | null {
    return spanIndex(this.options.plan().trimRegions).at(seconds * 1000 + cutSlackMs)
  }

  /** NaN until the media knows its length. */
  private endSec(): number {
    const limit = this.options.plan().playbackEndSourceMs
    const { duration } = this.options.video
    return limit === null || !Number.isFinite(limit) ? duration : Math.min(duration, limit / 1000)
  }
}
