import { clampMediaTime } from '../../media/media-time'
import { clampPlaybackRate } from './playback-controller'

/** What a video that plays along with the recording should do now. */
export interface CompanionStep {
  rate: number
  /** Seconds; null leaves the element where it is. */
  seekTo: number | null
}

interface CompanionInput {
  /** Where the element stands and where it should, in seconds. */
  current: number
  target: number
  /** How far the recording has moved since the last step; null before the first. */
  moved: number | null
  speed: number
  playing: boolean
}

/** The editor jumped; the companion jumps along. */
const jumpSec = 0.25
const tolerance = (playing: boolean) => (playing ? 0.35 : 0.01)

function needsSeek({ current, target, moved, playing }: CompanionInput): boolean {
  return moved === null || Math.abs(moved) > jumpSec || Math.abs(target - current) > tolerance(playing)
}

/** The webcam keeps to the recording: it plays at its speed and jumps when it falls behind. */
export function webcamStep(input: CompanionInput): CompanionStep {
  return { rate: clampPlaybackRate(input.speed), seekTo: needsSeek(input) ? input.target : null }
}

/** The avatar's clip was made for the edited video. Its lips may run a little faster or slower to meet the voice again. */
export function avatarStep({ current, target, moved, playing }: CompanionInput): CompanionStep {
  const lag = target - current
  if (!playing) return { rate: 1, seekTo: Math.abs(lag) > tolerance(playing) ? target : null }
  if (moved === null || Math.abs(moved) > jumpSec || Math.abs(lag) > 1) return { rate: 1, seekTo: target }
  return { rate: lag > 0.06 ? 1.1 : lag < -0.06 ? 0.9 : 1, seekTo: null }
}

/** A moving wallpaper only has to keep pace: small lags are made up unseen. */
export function wallpaperStep(input: CompanionInput): CompanionStep {
  const base = clampPlaybackRate(input.speed)
  const lag = input.target - input.current
  const correction = Math.abs(lag) > 0.02 ? Math.min(0.12, Math.max(-0.12, lag / 1.5)) : 0
  return { rate: Math.max(0.1, base + correction), seekTo: needsSeek(input) ? input.target : null }
}

/** A wallpaper starts over under a longer recording. */
export const wallpaperTime = (timeSec: number, durationSec: number): number =>
  Number.isFinite(durationSec) && durationSec > 0 ? clampMediaTime(timeSec) % durationSec : clampMediaTime(timeSec)

/** The webcam's element is never sent to exactly 0, where some recordings have no picture. */
export const webcamElementTime = (sourceTimeSec: number, durationSec: number): number =>
  sourceTimeSec <= 0 && durationSec > 0 ? Math.min(1 / 60, durationSec) : sourceTimeSec

/** Lets one media element follow the recording by a rule. */
export class CompanionMedia {
  private lastTimeSec: number | null = null

  constructor(
    readonly video: HTMLVideoElement,
    private readonly rule: (input: CompanionInput) => CompanionStep,
  ) {}

  rest(): void {
    this.video.pause()
  }

  follow(timeSec: number, target: number, speed: number, playing: boolean): void {
    const { video } = this
    const moved = this.lastTimeSec === null ? null : timeSec - this.lastTimeSec
    this.lastTimeSec = timeSec
    const { rate, seekTo } = this.rule({ current: video.currentTime, target, moved, speed, playing })
    if (Math.abs(video.playbackRate - rate) > 0.001) video.playbackRate = rate
    // One that is on its way already is not sent off anew at every picture.
    if (seekTo !== null && !(playing && video.seeking)) video.currentTime = seekTo
    if (!playing) video.pause()
    // Played again after its end, it would start over. A refusal comes when the element is paused again at once.
    else if (video.paused && !video.ended) void video.play().catch(() => {})
  }
}
