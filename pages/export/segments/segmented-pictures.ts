/*
 * Opens what a film shows, cuts its output frames into segments and has workers encode them side
 * by side, while the chunks go to the road in film order. `prepare` has to finish before `draw`,
 * which reads the film and the scene from it. Workers fill the `waiting` list of their segment and
 * raise `waitingBytes`; `handOn` empties the lists and lowers it. Both sides wait through the
 * shared `failure`, so a change to what they wait for must be followed by `notify`.
 */
import { ForwardFrameSource } from '../../media/forward-frame-source'
import { resolveLocalMediaUrl } from '../../media/media-address'
import { preRollSec } from '../../media/media-input'
import { resolveEffectiveDurationSec } from '../../media/media-time'
import { loadCursorAssets } from '../../render/assets/cursor-assets'
import { loadDeviceFrame, type DeviceFrame } from '../../render/assets/device-frame'
import { loadBackground } from '../../render/paint/background'
import { filmPathsOf, type FilmSize } from '../../render/scene/bubbles'
import { croppedRatio, filmShape } from '../../render/scene/film-shape'
import { filmIds } from '../../render/scene/layers'
import type { RenderLayout, Size } from '../../render/scene/layout'
import { layoutScene, type SceneProject, type SceneSizes } from '../../render/scene/scene'
import type { ExportRoad } from '../export-road'
import { ExtensionLayer } from '../extension-layer'
import type { FilmPictures, FilmToDraw, PictureFigures } from '../film-pictures'
import { FirstFailure } from '../first-failure'
import { MissingMedia } from '../missing-media'
import { outputSlots, type OutputSlot } from '../output-grid'
import { LibraryPainter } from './library-painter'
import { SceneWalk } from './scene-walk'
import type { FilmName, SegmentedFilm, SegmentFigures, SegmentReply } from './segment-messages'
import { gifSharing, planSegments, videoSharing, type Segment, type Sharing } from './segment-plan'
import { SegmentWorker } from './segment-worker'

type Chunk = Extract<SegmentReply, { kind: 'chunk' }>

/** A segment with those of its pictures that the road has not taken yet. */
interface SegmentInWork extends Segment {
  waiting: Chunk[]
}

/** What the frames show, as far as it could be loaded. */
interface Scene {
  project: SceneProject
  sizes: SceneSizes
  layout: RenderLayout
  films: OpenedFilm[]
  deviceFrame: DeviceFrame['picture'] | null
}

/**
 * `frames` serves here for metadata and pre-roll; the workers are given the `address` instead.
 */
interface OpenedFilm {
  name: FilmName
  address: string
  frames: ForwardFrameSource
  size: FilmSize
}

/** Encoded pictures wait for those before them. Beyond this no further segment is begun. */
const MOST_WAITING_BYTES = 64 * 1024 * 1024
/** Beside those that wait to be painted: more would only fill the memory. */
const most = { decodeQueue: 3, pendingFrames: 1 }

/** Draws a film on the processor, in segments that workers make side by side. */
export class SegmentedPictures implements FilmPictures {
  readonly backend = 'cpu'
  private readonly missing = new MissingMedia()
  private readonly size: Size
  private readonly project: SceneProject
  private readonly workerCount: number | undefined
  private readonly failure = new FirstFailure()
  private film: FilmToDraw | null = null
  private scene: Scene | null = null
  private workers: SegmentWorker[] = []
  private library: LibraryPainter | null = null
  private waitingBytes = 0
  /**
   * Counts chunks as they come from the workers, which can be ahead of what the road has taken.
   */
  private frameCount = 0
  private isDestroyed = false

  constructor({ project, width, height, workers }: Size & { project: SceneProject; workers?: number }) {
    this.project = project
    this.size = { width, height }
    this.workerCount = workers
  }

  get missingMedia(): readonly string[] {
    return this.missing.names
  }

  /**
   * Workers run at the same time, so the added times can exceed the time that passed, and the peak
   * is a sum of separate peaks, not the state of one moment.
   */
  get figures(): PictureFigures {
    const sum = (key: keyof SegmentFigures) =>
      this.workers.reduce((total, { figures }) => total + (figures?.[key] ?? 0), 0)
    return {
      frameCount: this.frameCount,
      frameCallbackMs: sum('frameCallbackMs'),
      renderFrameMs: sum('renderFrameMs'),
      encodeWaitMs: sum('encodeWaitMs'),
      encodeWaitEvents: sum('encodeWaitEvents'),
      peakEncodeQueueSize: sum('peakEncodeQueueSize'),
      sceneLibraryFrames: this.library?.frameCount ?? 0,
    }
  }

  async prepare(film: FilmToDraw): Promise<void> {
    this.film = film
    const { missing } = this
    // A copy, because whatever cannot be loaded is switched off in it, and the project that was
    // handed in must stay as it is.
    const project = { ...this.project }
    const deviceFrame = await missing.orMissing(loadDeviceFrame(project.frame, croppedRatio(film.source, project)), project.frame ?? '')
    if (!deviceFrame) project.frame = null
    // Resolving to true tells success from failure, whatever the assets themselves resolve to.
    if (!(await missing.orMissing(loadCursorAssets().then(() => true), 'cursor'))) project.showCursor = false

    const films: OpenedFilm[] = []
    const open = async (name: FilmName, path: string) => void films.push(await openFilm(name, path))
    const openWallpaper = async () => {
      const background = await loadBackground(project.wallpaper)
      if (background.kind === 'video') await open('wallpaper', background.url)
      return true
    }
    // Black takes the place of a picture that does not load as well as of a wallpaper film that
    // does not open.
    if (!(await missing.orMissing(openWallpaper(), project.wallpaper))) project.wallpaper = '#000000'
    // A film that fails to open is merely left out of `films`, and the others are still drawn.
    for (const id of filmIds) {
      const path = filmPathsOf(project)[id]
      if (path) await missing.orMissing(open(id, path), path)
    }

    const { width, height } = film.source
    const filmSizes = Object.fromEntries(films.map(({ name, size }) => [name, size]))
    const sizes: SceneSizes = { canvas: this.size, video: { width, height }, frameInsets: deviceFrame?.insets, films: filmSizes, shape: filmShape(film.source, project) }
    const layout = layoutScene(project, sizes)
    if (!layout) throw new Error('Renderer layout cache is unavailable')
    this.scene = { project, sizes, layout, films, deviceFrame: deviceFrame?.picture ?? null }
    // Cancelled while something was still being opened.
    if (this.isDestroyed) this.letGoOfFilms()
  }

  async draw(road: ExportRoad, onProgress: (frames: number) => void): Promise<void> {
    const { recording, frameRate, trimRegions, speedRegions, limits } = this.film!
    const { project, sizes, layout, films, deviceFrame } = this.scene!
    const pieces = recording.piecesOf(trimRegions, speedRegions)
    // An array, because the plan looks slots up by index and each worker's walk gets an iterator
    // of its own.
    const slots = [...outputSlots(pieces, frameRate)]
    if (slots.length === 0) throw new Error('Everything in this recording has been cut away, so there is nothing to export')
    const sharing = road.encoding.config.codec === 'gif' ? gifSharing() : videoSharing()
    const extensions = ExtensionLayer.of(project)
    // Extensions carry what they draw from frame to frame.
    const workerCount = extensions ? 1 : (this.workerCount ?? sharing.workers)
    const segments = await this.plan(slots, road.encoding.keyFrameInterval, { ...sharing, workers: workerCount })

    const film: SegmentedFilm = {
      size: this.size,
      frameRate,
      pieces,
      recording: recording.getMedia().from,
      films: Object.fromEntries(films.map(({ name, address }) => [name, address])),
      limits: {
        maxDecodeQueue: Math.min(limits.maxDecodeQueue, most.decodeQueue),
        maxPendingFrames: Math.min(limits.maxPendingFrames, most.pendingFrames),
      },
      encoding: road.encoding,
      hasExtensions: extensions !== null,
    }
    // Planning waits for the files, and workers created after a `destroy` in the meantime would
    // never be ended.
    if (this.isDestroyed) return
    // A film planned as one piece starts a single worker, however many are allowed.
    this.workers = Array.from({ length: Math.min(workerCount, segments.length) }, () => new SegmentWorker({
      film,
      scenes: new SceneWalk(project, sizes, layout, slots.values(), frameRate),
      deviceFrame,
      extensions,
      // Created with the first frame that a worker asks the page to draw, then shared by all
      // workers; the colour space of that first request holds for the rest.
      draw: (frame, request) => (this.library ??= new LibraryPainter(project, sizes, request.colorSpace, extensions)).draw(frame, request),
      onError: (error) => this.failure.set(error),
    }))
    // Each worker takes the next segment that nobody has begun.
    const notBegun = segments.values()
    // The loops share one iterator, so no segment is given out twice. With two workers on segments
    // 0 and 1, whichever is done first goes on with 2.
    const work = async (worker: SegmentWorker) => {
      for (const segment of notBegun) await this.make(segment, worker, () => onProgress(++this.frameCount))
    }
    // `handOn` has to run beside the workers, since it makes the room that `make` waits for.
    await Promise.all([this.handOn(segments, road), ...this.workers.map(work)])
  }

  /** One segment where its footage cannot be begun in the middle. */
  private async plan(slots: readonly OutputSlot[], keyFrameInterval: number, sharing: Sharing): Promise<SegmentInWork[]> {
    const { recording, frameRate, totalFrames } = this.film!
    const segmentsFor = (workers: number) =>
      planSegments({ drawnFrames: slots.length, totalFrames, frameRate, keyFrameInterval }, { ...sharing, workers }).map((segment) => ({ ...segment, waiting: [] }))
    const segments = segmentsFor(sharing.workers)
    // For 1800 frames at 30 a second and a share of 0.25 this is 15 seconds. Three later segments
    // with 6 seconds of pre-roll each come to 18, so that film is made in one piece.
    const mostWastedSec = (sharing.mostPreRoll * slots.length) / frameRate
    let wastedSec = 0
    // The first segment does not count, because a film in one piece has to begin there too.
    for (const { from } of segments.slice(1)) {
      if (wastedSec >= mostWastedSec) break
      const { sourceSec } = slots[from]!
      wastedSec += await preRollSec(recording.getMedia(), sourceSec)
      for (const { frames } of this.scene!.films) wastedSec += await frames.preRollSec(sourceSec)
    }
    return wastedSec < mostWastedSec ? segments : segmentsFor(1)
  }

  private async make(segment: SegmentInWork, worker: SegmentWorker, onPicture: () => void): Promise<void> {
    // Waits before a segment and not within it: `handOn` may need the very segment that is in
    // work, and would wait forever if that one stopped for room. The limit can therefore be
    // exceeded by what the begun segments still bring.
    await this.failure.until(() => this.waitingBytes < MOST_WAITING_BYTES)
    let isMade = false
    const making = worker.make(segment, (output) => {
      segment.waiting.push(output)
      this.waitingBytes += output.chunk.data.byteLength
      // Wakes `handOn`, which may be waiting for just this chunk.
      this.failure.notify()
      onPicture()
    })
    void making.then(() => {
      isMade = true
      this.failure.notify()
    })
    // The worker's promise stays open when the worker fails or is terminated, so the wait goes
    // through `failure`, where such errors arrive.
    await this.failure.until(() => isMade)
  }

  /** Gives the road every picture in its order. */
  private async handOn(segments: readonly SegmentInWork[], road: ExportRoad): Promise<void> {
    try {
      // `waiting` is the same array that `make` pushes to, so chunks can leave while their segment
      // is still being made. Putting a new array in its place would cut the two apart.
      for (const { from, to, waiting } of segments) {
        // Relies on one chunk for each output frame of the segment; with fewer, the wait below
        // would not be met.
        for (let frame = from; frame < to; frame += 1) {
          await this.failure.until(() => waiting.length > 0)
          const { chunk, meta } = waiting.shift()!
          this.waitingBytes -= chunk.data.byteLength
          // All workers may be waiting for this room, and then nobody else wakes them.
          this.failure.notify()
          // All encoders have the same settings, so that the first one's description holds for the whole film.
          await road.take(chunk, frame === 0 ? (meta as EncodedVideoChunkMetadata) : undefined)
        }
      }
    } catch (error) {
      // Tells the workers' loops, which wait through `failure`, that the road takes nothing more.
      this.failure.set(error)
      throw error
    }
  }

  /** The road has taken every picture that was drawn. */
  async flush(): Promise<void> {}

  destroy(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    // Releases `make` and `handOn`, whose segments are not finished once the workers are
    // terminated.
    this.failure.set(new Error('The film is no longer drawn'))
    for (const worker of this.workers) worker.destroy()
    this.letGoOfFilms()
    this.library?.destroy()
  }

  private letGoOfFilms(): void {
    for (const { frames } of this.scene?.films ?? []) void frames.destroy()
  }
}

async function openFilm(name: FilmName, path: string): Promise<OpenedFilm> {
  const frames = new ForwardFrameSource()
  try {
    const metadata = await frames.initialize(path)
    const { width, height } = metadata
    return { name, frames, address: await resolveLocalMediaUrl(path), size: { width, height, durationSec: resolveEffectiveDurationSec(metadata) } }
  } catch (error) {
    // The source has not reached `films` yet, so nobody else could let go of it.
    void frames.destroy()
    throw error
  }
}
