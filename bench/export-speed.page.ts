// The page's side of export-speed.ts.

import type { TimeRange } from '../pages/export/output-grid'
import { extensionHost } from '../pages/extensions/extension-host'
import type { RenderHook } from '../pages/extensions/render-hook'
import { SegmentedPictures } from '../pages/export/segments/segmented-pictures'
import { VideoExporter } from '../pages/export/video-exporter'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { sceneProjectOf } from '../pages/render/scene/project'
import { silentFilm } from '../pages/export/silent-film'

const size = { width: 1920, height: 1080 }
const frameRate = 30
const bitrate = 16_000_000

/** From start to finished film, in seconds. */
export async function nothingDrawn(videoUrl: string): Promise<number> {
  // The worker is made before the clock starts, but it loads on its own, so what remains of its
  // loading counts as part of the film.
  const worker = new Worker(new URL('./nothing-drawn.worker.ts', import.meta.url), { type: 'module' })
  const config: VideoEncoderConfig = { ...size, codec: 'avc1.640033', bitrate, framerate: frameRate, bitrateMode: 'variable', latencyMode: 'realtime' }
  const startedMs = performance.now()
  // The first message of the worker, whatever it holds, ends the wait.
  await new Promise((resolve, reject) => {
    worker.onmessage = resolve
    worker.onerror = reject
    worker.postMessage({ videoUrl, config, keyFrameInterval: 90 })
  })
  worker.terminate()
  return (performance.now() - startedMs) / 1000
}

export interface DrawnFilm {
  /**
   * Wall time from creating the exporter to its result, without the preparation of the project.
   */
  seconds: number
  /** Milliseconds of a worker for each frame. */
  renderMs: number
  /**
   * Average milliseconds of waiting for the encoder, or 0 if the exporter gives no figure.
   */
  waitMs: number
  sceneLibraryFrames: number
}

/** Takes finished films piece by piece, as the application's host does, and lets go of them. */
export function takeFilms(): void {
  // Every call gets the same answer and no piece is kept, so the finished film does not add to the
  // memory that `export-speed.ts memory` watches. It has to be in place before `drawn` is called
  // there.
  const done = async () => ({ success: true, streamId: 'film', tempPath: '/film.mp4' })
  Object.assign(window, { appApi: { openExportStream: done, writeExportStreamChunk: done, closeExportStream: done, getLocalMediaUrl: async () => ({ success: false }) } })
}

/** @param trimRegions what is cut away */
export async function drawn(videoUrl: string, state: object, cursorTelemetry: object[], workers: number, trimRegions?: TimeRange[]): Promise<DrawnFilm> {
  // Normalising and building the project come before the clock, so a long cursor track does not
  // count towards the export.
  const project = sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: cursorTelemetry as never })
  const startedMs = performance.now()
  const { success, error, metrics } = await new VideoExporter({
    videoUrl, ...size, frameRate, bitrate, trimRegions, backendPreference: 'webcodecs',
    // The pictures are created by the exporter, after the clock has started, so setting up the
    // workers is part of the time.
    createPictures: () => new SegmentedPictures({ ...size, project, workers }),
    createAudio: () => silentFilm,
  }).export()
  // A failed export comes back as a result. Throwing makes the benchmark stop instead of noting
  // the time of a film that was never finished.
  if (!success) throw new Error(error)
  const { averageRenderFrameMs: renderMs = 0, averageEncodeWaitMs: waitMs = 0, sceneLibraryFrames } = metrics
  return { seconds: (performance.now() - startedMs) / 1000, renderMs, waitMs, sceneLibraryFrames }
}

/**
 * Three kinds of cost: `label` only draws, `colours` also asks for the average colour of the
 * scene, and `nothing` leaves just the price of having a hook at all.
 */
const hooks: Record<'label' | 'colours' | 'nothing', RenderHook> = {
  label: ({ ctx, width, height, timeMs }) => {
    ctx.font = `${height / 20}px sans-serif`
    ctx.fillText(`At ${Math.round(timeMs)} ms`, width / 20, height / 10)
  },
  colours: ({ ctx, getAverageSceneColor }) => {
    const { r, g, b } = getAverageSceneColor()
    ctx.fillStyle = `rgb(${r} ${g} ${b})`
    ctx.fillRect(100, 100, 200, 100)
  },
  nothing: () => {},
}

/** As `drawn`, with an extension that draws over every frame. */
export async function drawnOver(hook: keyof typeof hooks, ...film: Parameters<typeof drawn>): Promise<DrawnFilm> {
  // The list of hooks belongs to the whole page, so a hook left in it would also run in later
  // calls of `drawn`, which the benchmark uses as its measure without extensions.
  extensionHost.renderHooks.push({ extensionId: 'bench', phase: 'final', hook: hooks[hook] })
  try {
    // The `await` matters: with a bare `return`, `finally` would take the hook away while the film
    // is still being made.
    return await drawn(...film)
  } finally {
    // Empties the list in place, including hooks that others may have added.
    extensionHost.renderHooks.splice(0)
  }
}
