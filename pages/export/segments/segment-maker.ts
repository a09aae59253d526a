import { encodedOutput } from '../../../workers/encoded-output'
import { GifEncoder } from '../../../workers/gif/gif-encoder'
import { openMediaInput, type MediaInput } from '../../media/media-input'
import { completeColorSpace } from '../../render/processor/colors'
import { PlanesPainter } from '../../render/processor/planes-painter'
import type { DrawnOver } from '../../render/processor/prepared-frame'
import { isOverlay, layerOf } from '../../render/scene/layers'
import type { SceneFrame } from '../../render/scene/scene'
import { SceneRest } from '../scene-rest'
import { openFilmFile, type Film } from '../film'
import { FirstFailure } from '../first-failure'
import { outputFrameCount, outputSlots, type OutputSlot } from '../output-grid'
import { ShownPictures } from '../shown-pictures'
import { FRAMES_AHEAD, type FilmFrames, type FrameAhead, type FilmName, type SegmentedFilm, type SegmentFigures, type SegmentReply } from './segment-messages'
import type { Segment } from './segment-plan'

/** What only the page can do for its workers. */
export interface PageSide {
  prepare(frame: number, takenMs: number): Promise<FrameAhead>
  draw(request: Omit<Extract<SegmentReply, { kind: 'draw' }>, 'kind'>): Promise<VideoFrame>
  extend(frame: number, picture: VideoFrame): Promise<DrawnOver | null>
  take(output: ReturnType<typeof encodedOutput>): void
}

/** Each picture that waits takes some megabytes, and more of them make no film faster. */
const ENCODE_QUEUE = 4
/** Encoders take ten more out of their queue. One on the processor needs no later picture to finish one, so that few will do. */
const MOST_IN_SOFTWARE = 4
/** One that has an empty queue and still finishes nothing keeps pictures back or has dropped some. */
const HELD_BACK_AFTER_MS = 1000

interface Moment {
  slot: OutputSlot
  recording: VideoFrame
  ahead: Promise<FrameAhead>
}

/** Makes one segment of a film after the other: decodes, paints and encodes on its own thread. */
export class SegmentMaker {
  readonly figures: SegmentFigures = { frameCallbackMs: 0, renderFrameMs: 0, encodeWaitMs: 0, encodeWaitEvents: 0, peakEncodeQueueSize: 0 }
  private readonly film: SegmentedFilm
  private readonly page: PageSide
  private readonly plannedFrames: number
  private readonly encoder: Pick<VideoEncoder, 'configure' | 'encode' | 'encodeQueueSize' | 'flush' | 'ondequeue'>
  private readonly failure = new FirstFailure()
  private readonly films = new Map<FilmName, Promise<Film>>()
  private rest = new SceneRest()
  private isAtRest = false
  private media: MediaInput | null = null
  private painter: PlanesPainter | null = null
  /** The encoder's own clock runs on from segment to segment: its rate control knows nothing of the gaps. */
  private encodedFrames = 0
  /** How many of them the encoder has finished. */
  private finishedFrames = 0
  /** Those that it does not finish before it gets more. */
  private heldBackFrames = 0
  /** What to add to it for the film's clock, in frames. */
  private clockOffset = 0
  private segment: Segment = { from: 0, to: 0 }

  constructor(film: SegmentedFilm, page: PageSide) {
    this.film = film
    this.page = page
    this.plannedFrames = outputFrameCount(film.pieces, film.frameRate)
    const Encoder = film.encoding.config.codec === 'gif' ? GifEncoder : VideoEncoder
    this.encoder = new Encoder({
      output: (chunk, meta) => this.handOn(chunk, meta),
      error: (error) => this.failure.set(error),
    })
    this.encoder.ondequeue = () => this.failure.notify()
    this.encoder.configure(film.encoding.config)
  }

  async make(segment: Segment): Promise<void> {
    const { to } = segment
    const from = segment.from - this.leadFrames(segment)
    this.segment = segment
    this.rest = new SceneRest()
    this.clockOffset = from - this.encodedFrames
    let frame = from
    let last: VideoFrame | null = null
    for await (const moment of ahead(this.moments(from, to), FRAMES_AHEAD)) {
      const startedMs = performance.now()
      const picture = await this.paint(moment, last)
      if (picture !== last) last?.close()
      last = picture
      this.figures.renderFrameMs += performance.now() - startedMs
      await this.encode(last, frame++)
      this.figures.frameCallbackMs += performance.now() - startedMs
    }
    // The picture holds still while the sound ends.
    while (frame < to && last) await this.encode(last, frame++)
    last?.close()
    await this.encoder.flush()
    this.failure.throwIfSet()
  }

  /** A GIF's pictures hold what differs from the one before. Where somebody else makes that one, it is made here too and let go of. */
  private leadFrames({ from }: Segment): number {
    return this.film.encoding.config.codec === 'gif' && from !== this.segment.to ? 1 : 0
  }

  /** The segment's frames with what they are painted from. */
  private async *moments(from: number, to: number): AsyncGenerator<Moment, void, void> {
    const { recording, pieces, frameRate, limits } = this.film
    const slots = [...outputSlots(pieces, frameRate)].slice(from, to)
    this.media ??= await openMediaInput(recording)
    const pictures = new ShownPictures(this.media.video!, limits, spansOf(slots), this.plannedFrames)
    try {
      for (const slot of slots) {
        const picture = await pictures.at(slot)
        if (!picture) return
        yield { slot, recording: picture.clone(), ahead: this.page.prepare(slot.frame, picture.timestamp / 1000) }
      }
    } finally {
      pictures.close()
    }
  }

  /** Gives the last picture once more where nothing has changed. */
  private async paint({ slot, recording, ahead }: Moment, last: VideoFrame | null): Promise<VideoFrame> {
    const timestamp = Math.round((slot.frame * 1e6) / this.film.frameRate)
    const { prepared, over } = await ahead
    this.isAtRest = this.rest.begins(prepared.frame, slot.frame / this.film.frameRate)
    const films = await this.filmsAt(prepared.frame)
    const colorSpace = completeColorSpace(recording)
    const painter = (this.painter ??= await PlanesPainter.create(this.film.size, colorSpace))
    const extend = async () => (over === undefined ? this.page.extend(slot.frame, painter.capture(timestamp, 0)) : over)
    const missing = await painter.paint(prepared, { recording, films }, this.film.hasExtensions ? extend : undefined)
    if (missing.length > 0) return this.page.draw({ frame: slot.frame, recording, films, colorSpace, over })
    recording.close()
    for (const film of Object.values(films)) film?.close()
    return last && painter.isRepeated ? last : painter.capture(timestamp, 0)
  }

  private async filmsAt(frame: SceneFrame): Promise<FilmFrames> {
    const background = layerOf(frame, 'background')
    const shown: [FilmName, number][] = frame.layers.filter(isOverlay).flatMap((layer) => (layer.kind === 'film' ? [[layer.id, layer.timeSec]] : []))
    if (background) shown.push(['wallpaper', background.timeMs / 1000])
    const frames: FilmFrames = {}
    await Promise.all(shown.map(async ([name, timeSec]) => {
      const path = this.film.films[name]
      if (!path) return
      const film = this.films.get(name) ?? openFilmFile(name, path)
      this.films.set(name, film)
      frames[name] = await (await film).pictureAt(timeSec)
    }))
    return frames
  }

  private async encode(picture: VideoFrame, frame: number): Promise<void> {
    const { encoder, figures } = this
    const frameUs = 1e6 / this.film.frameRate
    const mostInside = this.film.encoding.config.hardwareAcceleration === 'prefer-software' ? MOST_IN_SOFTWARE : Infinity
    const hasRoom = () => encoder.encodeQueueSize < ENCODE_QUEUE && this.encodedFrames - this.finishedFrames - this.heldBackFrames < mostInside
    if (!hasRoom()) {
      const sinceMs = performance.now()
      figures.encodeWaitEvents += 1
      const watch = setInterval(() => {
        if (encoder.encodeQueueSize > 0) return
        this.heldBackFrames = this.encodedFrames - this.finishedFrames
        this.failure.notify()
      }, HELD_BACK_AFTER_MS)
      await this.failure.until(hasRoom).finally(() => clearInterval(watch))
      figures.encodeWaitMs += performance.now() - sinceMs
    }
    this.failure.throwIfSet()
    const timestamp = Math.round(this.encodedFrames * frameUs)
    this.encodedFrames += 1
    const timed = new VideoFrame(picture, { timestamp, duration: Math.round(this.encodedFrames * frameUs) - timestamp })
    encoder.encode(timed, { keyFrame: this.isAtRest || frame % this.film.encoding.keyFrameInterval === 0 })
    this.isAtRest = false
    timed.close()
    figures.peakEncodeQueueSize = Math.max(figures.peakEncodeQueueSize, encoder.encodeQueueSize)
  }

  private handOn(encoded: EncodedVideoChunk, meta?: EncodedVideoChunkMetadata): void {
    this.finishedFrames += 1
    this.failure.notify()
    const frameUs = 1e6 / this.film.frameRate
    const frame = Math.round(encoded.timestamp / frameUs) + this.clockOffset
    if (frame < this.segment.from) return
    const result = encodedOutput(encoded, meta)
    const { chunk } = result.output
    chunk.timestamp = Math.round(frame * frameUs)
    chunk.duration = Math.round((frame + 1) * frameUs) - chunk.timestamp
    this.page.take(result)
  }
}

/** The source times that the frames show, piece by piece, and a little more: the nearest picture may come after its frame. */
function spansOf(slots: readonly OutputSlot[]) {
  const spans: { startSec: number; endSec: number; pieceEndSec: number }[] = []
  for (const { sourceSec, stepSec, pieceEndSec } of slots) {
    const endSec = Math.min(pieceEndSec, sourceSec + 2 * stepSec)
    const last = spans.at(-1)
    if (last?.pieceEndSec === pieceEndSec) last.endSec = endSec
    else spans.push({ startSec: sourceSec, endSec, pieceEndSec })
  }
  return spans
}

/** Has some of what a source gives begun before it is asked for. */
async function* ahead<Item>(source: AsyncGenerator<Item, void, void>, count: number): AsyncGenerator<Item, void, void> {
  const coming: Promise<IteratorResult<Item, void>>[] = []
  const begin = () => {
    const next = source.next()
    next.catch(() => {})
    coming.push(next)
  }
  for (let index = 0; index < count; index += 1) begin()
  for (;;) {
    const next = await coming.shift()!
    if (next.done) return
    begin()
    yield next.value
  }
}
