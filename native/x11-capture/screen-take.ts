// One take of a screen or window: the stretches between its pauses and changes, each filmed by a run of its own, in one
// file. A stretch begins with its grabber's first picture, and only then does the one before end.

import { LATE_SHARE, type FilmGrabber, type GrabbedArea, type GrabbedPicture, type GrabberEvents } from './grabber'
import { GrabbingRate } from './grabbing-rate'
import { RecordedTime } from '../../bridge/recorded-time'
import { TakeFile } from './take-file'

const TICKS_PER_FRAME = 1000
const CLOCK_LOOK_MS = 50

export interface ScreenTakeOptions {
  openGrabber(area: GrabbedArea, fps: number, events: GrabberEvents): FilmGrabber
  outputPath: string
  area: GrabbedArea
  /** Frames in a second; while the machine cannot keep up, half of them. */
  fps: number
  onStart(firstPictureAtMs: number): void
  onResume(firstPictureAtMs: number): void
  /** The grabber ended without being asked to, or the file cannot be written. */
  onBroken(reason: string): void
}

interface Stretch {
  grabber: FilmGrabber
  isStarted: boolean
  beganAt: number
  endedAt: number
  /** The stretch's first frame on the take's grid. */
  firstFrame: number
  /** Not in the file yet. */
  pictures: GrabbedPicture[]
  isOver: boolean
}

export class ScreenTake {
  private time: RecordedTime | null = null
  private file: Promise<TakeFile> | null = null
  private readonly rate: GrabbingRate
  private area: GrabbedArea
  /** In their order, until their last pictures are in the file. */
  private readonly filmed: Stretch[] = []
  /** None during a pause. */
  private running: Stretch | null = null
  /** Loads, or waits for the end of a pause; takes over with its first picture. */
  private next: Stretch | null
  /** The first frame of the grid that has no picture yet. */
  private freeFrame = 0
  private ending = false
  private readonly areaAwaited: (() => void)[] = []
  /** Each stretch stands on the machine's clock as it went when it began. */
  private readonly clockLook = setInterval(() => this.followClock(), CLOCK_LOOK_MS)

  /** Loads the first grabber. */
  constructor(private readonly options: ScreenTakeOptions) {
    this.rate = new GrabbingRate(options.fps)
    this.area = options.area
    this.next = this.prepareStretch()
  }

  start(): void {
    if (this.next && !this.time) this.open(this.next)
  }

  /** Recorded ms at a moment; null when nothing was recorded then. */
  recordedMs(moment: number): number | null {
    return this.time?.isRecorded(moment) ? this.time.at(moment) : null
  }

  pause(at: number): void {
    if (!this.time || !this.running || this.ending) return
    this.time.pause(at)
    this.end(this.running, at)
    this.running = null
    for (const settle of this.areaAwaited.splice(0)) settle()
    this.prepareNext(false)
  }

  /** Recording goes on with the next picture. */
  resume(): void {
    if (this.running) this.options.onResume(this.running.beganAt)
    else if (this.next && !this.ending) this.open(this.next)
  }

  /** The same size, filmed otherwise from the moment on in which this settles. */
  async changeArea(area: GrabbedArea): Promise<void> {
    this.area = area
    this.renewGrabber()
    if (this.next?.isStarted) await new Promise<void>((resolve) => this.areaAwaited.push(resolve))
  }

  /** Ends the take and gives its length in ms; null when no picture was taken. */
  async finish(at: number): Promise<number | null> {
    this.ending = true
    clearInterval(this.clockLook)
    this.dropNext()
    this.time?.pause(at)
    if (this.running) this.end(this.running, at)
    await Promise.all(this.filmed.map(({ grabber }) => grabber.ended))
    if (!this.file || !this.time) return null
    await (await this.file).finish(this.frameAt(at))
    return this.time.at(at)
  }

  private frameAt(moment: number): number {
    return Math.round((this.time!.at(moment) * this.options.fps) / 1000)
  }

  private prepareStretch(): Stretch {
    const stretch: Stretch = {
      grabber: this.options.openGrabber(this.area, this.rate.fps, {
        onStart: (firstPictureAtMs, description) => {
          this.followClock()
          if (stretch === this.next) this.begin(stretch, firstPictureAtMs, description)
        },
        onPicture: (picture) => {
          this.followClock()
          stretch.pictures.push(picture)
          this.keepPictures()
          if (stretch === this.running && !this.next && stretch.grabber.isSteady && this.rate.count(picture.takenAtMs)) this.renewGrabber()
        },
      }),
      isStarted: false, beganAt: 0, endedAt: Infinity, firstFrame: 0, pictures: [], isOver: false,
    }
    void stretch.grabber.ended.then(({ output }) => this.noticeEnd(stretch, output))
    return stretch
  }

  private open(stretch: Stretch): void {
    if (!stretch.isStarted) stretch.grabber.start()
    stretch.isStarted = true
  }

  private begin(stretch: Stretch, at: number, description: Buffer): void {
    const before = this.running
    const isFirst = !this.time
    this.time ??= new RecordedTime(at)
    this.time.resume(at)
    stretch.beganAt = at
    stretch.firstFrame = this.frameAt(at)
    this.rate.begin(at)
    if (before) this.end(before, at)
    this.running = stretch
    this.next = null
    this.filmed.push(stretch)
    for (const settle of this.areaAwaited.splice(0)) settle()
    if (isFirst) this.startFile(at, description)
    else if (!before) this.options.onResume(at)
  }

  private end(stretch: Stretch, at: number): void {
    stretch.endedAt = at
    stretch.grabber.stop()
  }

  private noticeEnd(stretch: Stretch, output: string): void {
    stretch.isOver = true
    const isMissed = stretch === this.running || (stretch === this.next && !this.running)
    // One that was to take over leaves the running one in its place.
    if (stretch === this.next) this.next = null
    this.keepPictures()
    if (isMissed && !this.ending) this.options.onBroken(output)
  }

  private startFile(firstPictureAtMs: number, description: Buffer): void {
    const { area: { width, height }, fps, outputPath, onStart, onBroken } = this.options
    const format = { size: { width, height }, ticksPerSecond: fps * TICKS_PER_FRAME, ticksPerFrame: TICKS_PER_FRAME, description }
    this.file = TakeFile.create(outputPath, format, (error) => onBroken(error.message))
    this.file.then(() => onStart(firstPictureAtMs), (error) => onBroken(String(error)))
  }

  private keepPictures(): void {
    while (this.filmed.length > 0) {
      const [first] = this.filmed
      // Where it will end is known when the next one begins.
      if (first === this.running && this.next?.isStarted) return
      for (const picture of first.pictures.splice(0)) this.keep(first, picture)
      if (!first.isOver) return
      this.filmed.shift()
    }
  }

  /** Puts a picture on the take's grid of frames. */
  private keep(stretch: Stretch, { takenAtMs, isKey, data }: GrabbedPicture): void {
    // The grabber goes on for a moment after its end.
    if (takenAtMs >= stretch.endedAt) return
    const passed = ((takenAtMs - stretch.beganAt) * this.options.fps) / 1000
    const frame = Math.max(this.freeFrame, stretch.firstFrame + Math.ceil(passed - LATE_SHARE))
    this.freeFrame = frame + 1
    void this.file!.then((file) => file.add({ frame, isKey, data }))
  }

  private followClock(): void {
    const newest = this.next ?? this.running
    if (newest?.isStarted && newest.grabber.isOutOfTime) this.renewGrabber()
  }

  private renewGrabber(): void {
    if (!this.ending) this.prepareNext(this.running !== null || Boolean(this.next?.isStarted))
  }

  private prepareNext(startsAtOnce: boolean): void {
    this.dropNext()
    this.next = this.prepareStretch()
    if (startsAtOnce) this.open(this.next)
  }

  private dropNext(): void {
    const dropped = this.next
    this.next = null
    dropped?.grabber.kill()
    this.keepPictures()
  }
}
