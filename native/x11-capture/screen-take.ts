// One take of a screen or window: the stretches between its pauses, each filmed by a run of its own, in one file.

import { Grabber, LATE_SHARE, type GrabbedArea, type GrabbedPicture } from './grabber'
import { RecordedTime } from './recorded-time'
import { TakeFile } from './take-file'

/** A machine that does not keep up in this part of the take gets fewer frames to take; everything is slow at the very start. */
const TRIAL_MS = { from: 1000, until: 3000 }
const NEEDED_SHARE = 0.9
/** By then a prepared grabber can begin at once. */
const LOADING_MS = 500

export interface ScreenTakeOptions {
  ffmpegPath: string
  outputPath: string
  area: GrabbedArea
  /** Frames in a second; where the machine cannot keep up, half of them. */
  fps: number
  onStart(firstPictureAtMs: number): void
  /** The grabber ended without being asked to, or the file cannot be written. */
  onBroken(reason: string): void
}

/** A part of the take without a pause in it. */
interface Stretch {
  grabber: Grabber
  /** Wall clock; none while the grabber only waits for its turn. */
  beganAt: number | null
  endedAt: number
  /** The stretch's first frame on the take's grid. */
  firstFrame: number
  /** The stretch before has handed over its last pictures. */
  turn: Promise<unknown>
}

export class ScreenTake {
  private time: RecordedTime | null = null
  private file: Promise<TakeFile> | null = null
  private grabFps: number
  private area: GrabbedArea
  private stretch: Stretch
  /** Being loaded to take over from the running one. */
  private coming: Stretch | null = null
  /** The first frame of the grid that has no picture yet. */
  private freeFrame = 0
  private trialPictures = 0
  private onTrial = true
  private ending = false

  constructor(private readonly options: ScreenTakeOptions) {
    this.grabFps = options.fps
    this.area = options.area
    this.stretch = this.prepareStretch(Promise.resolve())
    this.stretch.grabber.start()
  }

  /** Recorded ms at a moment; null when nothing was recorded then. */
  recordedMs(moment: number): number | null {
    return this.time && moment < (this.time.pausedAt ?? Infinity) ? this.time.at(moment) : null
  }

  pause(at: number): void {
    if (!this.time || this.time.pausedAt !== null || this.ending) return
    this.time.pause(at)
    this.changeStretch(at, this.prepareStretch(this.stretch.grabber.ended))
  }

  resume(at: number): void {
    if (!this.time || this.time.pausedAt === null || this.ending) return
    this.time.resume(at)
    this.beginStretch(at)
  }

  /** Ends the take and gives its length in ms; null when no picture was taken. */
  async finish(at: number): Promise<number | null> {
    this.ending = true
    this.coming?.grabber.kill()
    this.time?.pause(at)
    if (this.stretch.beganAt === null) this.stretch.grabber.kill()
    else this.stretch.grabber.stop()
    this.stretch.endedAt = at
    await Promise.all([this.stretch.grabber.ended, this.stretch.turn])
    if (!this.file || !this.time) return null
    await (await this.file).finish(this.frameAt(at))
    return this.time.at(at)
  }

  private frameAt(moment: number): number {
    return Math.round((this.time!.at(moment) * this.options.fps) / 1000)
  }

  /** Ends the running stretch; the next one's grabber is loaded and waits. */
  private changeStretch(at: number, next: Stretch): void {
    this.stretch.endedAt = at
    this.stretch.grabber.stop()
    this.stretch = next
  }

  private beginStretch(at: number): void {
    this.stretch.beganAt = at
    this.stretch.firstFrame = this.frameAt(at)
    this.stretch.grabber.start()
  }

  private prepareStretch(turn: Promise<unknown>): Stretch {
    const { ffmpegPath, onBroken } = this.options
    const grabber = new Grabber(ffmpegPath, this.area, this.grabFps, {
      onStart: (firstPictureAtMs, description) => {
        if (!this.time) this.startFile(firstPictureAtMs, description)
      },
      onPicture: (picture) => {
        void turn.then(() => this.keep(stretch, picture))
        if (this.onTrial && stretch === this.stretch) this.judgeSpeed(picture)
      },
    })
    const stretch: Stretch = { grabber, beganAt: null, endedAt: Infinity, firstFrame: 0, turn }
    void grabber.ended.then(({ output }) => {
      if (stretch === this.stretch && !this.ending) onBroken(output)
    })
    return stretch
  }

  private startFile(firstPictureAtMs: number, description: Buffer): void {
    const { area: { width, height }, fps, outputPath, onStart, onBroken } = this.options
    this.time = new RecordedTime(firstPictureAtMs)
    this.stretch.beganAt = firstPictureAtMs
    this.file = TakeFile.create(outputPath, { width, height, fps, description }, (error) => onBroken(error.message))
    this.file.then(() => onStart(firstPictureAtMs), (error) => onBroken(String(error)))
  }

  /** Puts a picture on the take's grid of frames. */
  private keep(stretch: Stretch, { takenAtMs, isKey, data }: GrabbedPicture): void {
    // The grabber goes on for a moment after the pause.
    if (takenAtMs >= stretch.endedAt) return
    // Its first picture also stands for the moment that it needed to begin.
    const passed = isFirst(stretch, this.freeFrame) ? 0 : ((takenAtMs - stretch.beganAt!) * this.options.fps) / 1000
    const frame = Math.max(this.freeFrame, stretch.firstFrame + Math.ceil(passed - LATE_SHARE))
    this.freeFrame = frame + 1
    void this.file!.then((file) => file.add({ frame, isKey, data }))
  }

  /** Fewer frames that are all there look better than many with holes. */
  private judgeSpeed({ takenAtMs }: GrabbedPicture): void {
    const recordedMs = this.time!.at(takenAtMs)
    if (recordedMs < TRIAL_MS.from) return
    this.trialPictures++
    if (recordedMs < TRIAL_MS.until || this.ending) return
    this.onTrial = false
    const needed = ((recordedMs - TRIAL_MS.from) * this.grabFps * NEEDED_SHARE) / 1000
    if (this.trialPictures >= needed) return
    this.grabFps = this.options.fps / 2
    this.renewGrabber()
  }

  /** The same size, filmed otherwise from now on. */
  changeArea(area: GrabbedArea): void {
    this.area = area
    this.renewGrabber()
  }

  /** Loads another grabber while the running one goes on, then hands over without a gap. */
  private renewGrabber(): void {
    if (this.ending || !this.time) return
    const last = this.stretch
    if (last.beganAt === null) {
      // A pause; its grabber only waits.
      this.stretch = this.prepareStretch(last.turn)
      return last.grabber.kill()
    }
    const next = this.prepareStretch(last.grabber.ended)
    this.coming?.grabber.kill()
    this.coming = next
    setTimeout(() => {
      // One that was asked for later films as wanted now.
      if (this.coming !== next) return
      this.coming = null
      // A pause has changed the grabber already.
      if (this.stretch !== last || this.ending) return next.grabber.kill()
      const now = Date.now()
      this.changeStretch(now, next)
      this.beginStretch(now)
    }, LOADING_MS)
  }
}

const isFirst = (stretch: Stretch, freeFrame: number) => freeFrame <= stretch.firstFrame
