import { keepPitchOnRateChange } from '../../media/media-time'
import { resolvePlayableSource, type PlayableSource } from '../../media/media-address'
import { clampPlaybackRate } from '../../render/preview/playback-controller'

/** Where a sound should be now. */
export interface SoundMoment {
  /** Seconds into the file; null when nothing of it is heard now. */
  atSec: number | null
  rate: number
  volume: number
  isPlaying: boolean
  /** A playing file that is further off than this jumps. */
  toleranceSec: number
  /** Smaller lags are made up, as by a voice that belongs to the picture; music would be heard to change its pace. */
  catchesUp?: boolean
  /** Begins anew at its end by itself, without a hole. */
  loops?: boolean
}

export interface SoundEvents {
  /** The file cannot be found, or its element cannot read it, which then says why. */
  onMissing(error: unknown, element?: HTMLMediaElement): void
  onRefused?(error: unknown, element: HTMLMediaElement): void
  onPlaying?(element: HTMLMediaElement): void
}

/** A playhead that moves further than this between two looks was moved by somebody. */
const JUMP_SEC = 0.25
const PAUSED_TOLERANCE_SEC = 0.01
const NOTICED_LAG_SEC = 0.1

/**
 * How much faster or slower a voice plays to come back into step: one change that holds until the lag is made up. A pace
 * that followed each small lag would make every tone warble.
 */
export function paceBackIntoStep(pace: number, lagSec: number): number {
  if (pace === 1) return Math.abs(lagSec) > NOTICED_LAG_SEC ? 1 + 0.1 * Math.sign(lagSec) : 1
  return (pace - 1) * lagSec > 0 ? pace : 1
}

/** One sound file that follows the playhead. */
export class FollowingSound {
  readonly path: string
  private readonly events: SoundEvents
  private readonly element = new Audio()
  private source: PlayableSource | null = null
  private isOver = false
  private pace = 1
  private last: { atSec: number; timeMs: number } | null = null

  constructor(path: string, events: SoundEvents) {
    this.path = path
    this.events = events
    const element = this.element
    element.crossOrigin = 'anonymous'
    element.preload = 'auto'
    keepPitchOnRateChange(element)
    element.onerror = () => element.getAttribute('src') && events.onMissing(new Error(element.error?.message || `code ${element.error?.code}`), element)
    element.onplaying = () => events.onPlaying?.(element)
    void this.load()
  }

  private async load(): Promise<void> {
    try {
      const source = await resolvePlayableSource(this.path)
      if (this.isOver) return source.revoke()
      this.source = source
      this.element.src = source.src
    } catch (error) {
      if (!this.isOver) this.events.onMissing(error)
    }
  }

  /** Seconds; NaN while unknown. */
  get durationSec(): number {
    return this.element.duration
  }

  follow({ atSec, rate, volume, isPlaying, toleranceSec, catchesUp = false, loops = false }: SoundMoment): void {
    const element = this.element
    element.volume = Math.min(1, Math.max(0, volume))
    element.loop = loops
    if (!this.source) return
    if (atSec === null || atSec >= element.duration) {
      this.last = null
      return element.pause()
    }
    // In a loop its end lies beside its beginning.
    const from = (earlierSec: number) => (loops ? atSec - earlierSec - element.duration * Math.round((atSec - earlierSec) / element.duration) : atSec - earlierSec)
    const now = performance.now()
    const expected = this.last && this.last.atSec + (isPlaying ? ((now - this.last.timeMs) / 1000) * rate : 0)
    const isJump = expected === null || Math.abs(from(expected)) > JUMP_SEC
    this.last = { atSec, timeMs: now }
    const lag = from(element.currentTime)
    // A seek under way would only begin again.
    const isLost = !element.seeking && Math.abs(lag) > (isPlaying ? toleranceSec : PAUSED_TOLERANCE_SEC)
    if (isLost || (isJump && Math.abs(lag) > PAUSED_TOLERANCE_SEC)) element.currentTime = atSec
    this.pace = catchesUp && isPlaying && !isJump && !isLost ? paceBackIntoStep(this.pace, lag) : 1
    // An element refuses more than it can, and whoever else follows the playhead would not hear of it.
    const wanted = clampPlaybackRate(rate * this.pace)
    if (Math.abs(element.playbackRate - wanted) > 0.001) element.playbackRate = wanted
    if (!isPlaying) element.pause()
    else if (element.paused) {
      element.play().catch((error: unknown) => {
        // Paused again before it began: nothing went wrong.
        if (!(error instanceof DOMException && error.name === 'AbortError')) this.events.onRefused?.(error, element)
      })
    }
  }

  end(): void {
    this.isOver = true
    this.element.pause()
    this.element.removeAttribute('src')
    this.element.load()
    this.source?.revoke()
    this.source = null
  }
}
