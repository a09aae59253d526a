// Makes a plain layout with FFmpeg on an NVIDIA card. It draws no cursor, webcam, camera move, crop or cut.

import { stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { StaticLayoutChunkRecord, StaticLayoutExportMetrics, StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { runProgram } from '../../../desktop/run-program'
import { clampRange, finiteOr } from '../../../pages/model/values'
import { completeColors } from '../clip-colors'
import { probeClipParams } from '../clip-params'
import { describeProcessFailure, runTrackedProcess, type TrackedProcessResult } from '../tracked-process'
import { hasCrop } from './compositor-args'
import { cursorSamples } from './compositor-inputs'
import {
  buildConcatArgs, buildCudaOverlayArgs, buildCudaScaleCpuPadArgs, buildPrecompositedLayoutArgs, buildStaticBackgroundArgs, concatListLine,
  isCudaOutOfMemory, isRounded, quietly, type LayoutJob, type Stretch,
} from './ffmpeg-layout-args'
import { drawLayoutMask } from './layout-mask'

/**
 * One job is passed through all the steps below. They write into the same `metrics` object, so
 * figures recorded before a failure stay with the caller.
 */
export interface FilmJob {
  request: StaticLayoutExportRequest
  ffmpegPath: string
  /** For files on the way. */
  folder: string
  outputPath: string
  signal: AbortSignal
  metrics: StaticLayoutExportMetrics
}

const SHORTEST_LIMIT_MS = 15 * 60 * 1000
/** How much longer than it plays a film may take to make. */
const SLOWEST_PACE = 2
/**
 * Fixed, since the background is one picture however long the film is.
 */
const BACKGROUND_LIMIT_MS = 2 * 60 * 1000
const DEVICE_LIMIT_MS = 10_000
const DEFAULT_CHUNK_SEC = 120

/** Why FFmpeg would leave something out of the film; null when it draws all of it. */
export function whatFfmpegCannotDraw(request: StaticLayoutExportRequest): string | null {
  const { webcamInputPath, zoomTelemetry, zoomTelemetryPath, timelineSegments, timelineMapPath, cursorTelemetryPath } = request
  if (webcamInputPath) return 'Native webcam overlay requires the Windows GPU compositor'
  if (zoomTelemetry?.length || zoomTelemetryPath) return 'Native zoom telemetry requires the Windows GPU compositor'
  if (timelineSegments?.length || timelineMapPath) return 'Native timeline-map export requires the Windows GPU compositor'
  if (hasCrop(request)) return 'Native crop export requires a GPU compositor backend'
  // Samples in which the cursor is hidden throughout leave nothing to draw and are no obstacle. A
  // telemetry file counts as a visible cursor, because its content is not read here.
  const isCursorSeen = cursorTelemetryPath || cursorSamples(request).some(({ visible }) => visible)
  return isCursorSeen ? 'Native cursor overlay requires a GPU compositor backend' : null
}

/** Whether this FFmpeg finds a card to work on. */
export async function hasCudaDevice(ffmpegPath: string, signal: AbortSignal): Promise<boolean> {
  // Makes one small picture and throws it away. Opening the CUDA device is what can fail, and then
  // the exit code is not 0.
  const args = [...quietly, '-init_hw_device', 'cuda', '-f', 'lavfi', '-i', 'color=s=64x64', '-frames:v', '1', '-f', 'null', '-']
  return (await runProgram(ffmpegPath, args, { timeLimitMs: DEVICE_LIMIT_MS, signal })).code === 0
}

/**
 * Cuts the film into equal stretches with a shorter last one: 250 seconds at the default length
 * give 120, 120 and 10. The length is a whole number from 1 to 300, and a film of no length gives
 * no stretches.
 */
export function planStaticLayoutChunks(durationSec: number, chunkSec?: number): Stretch[] {
  const length = Math.floor(clampRange(finiteOr(chunkSec, DEFAULT_CHUNK_SEC), 1, 300))
  return Array.from({ length: Math.ceil(durationSec / length) }, (_, index) => {
    const startSec = index * length
    return { startSec, durationSec: Math.min(length, durationSec - startSec) }
  })
}

export async function makeFilmWithFfmpeg(job: FilmJob): Promise<void> {
  const { inputPath, backgroundImagePath, shadowIntensity = 0 } = job.request
  const { colors, height } = await probeClipParams(inputPath)
  // The colours come from the recording, with gaps filled in by its height, so that both the
  // background and the encoded film can be marked the same way.
  const layout = { ...job.request, colors: completeColors(colors, height) }
  // An image, rounded corners or a shadow need the prepared background picture; a plain colour can
  // be laid under the recording directly.
  if (backgroundImagePath || isRounded(layout) || shadowIntensity > 0) await makeOverBackground(job, layout)
  else await makeOverColor(job, layout)
}

/**
 * A failed command is returned and not thrown, so that callers can try another way; a cancelled
 * export does throw, so no fallback starts after it. `runWell` is for steps that have no other
 * way.
 */
async function run({ ffmpegPath, signal, request }: FilmJob, args: string[], limitMs?: number): Promise<TrackedProcessResult> {
  // A film of 5 minutes gets the least limit of 15 minutes, one of 10 minutes gets 20.
  const filmLimitMs = Math.max(SHORTEST_LIMIT_MS, request.durationSec * 1000 * SLOWEST_PACE)
  const result = await runTrackedProcess(ffmpegPath, args, limitMs ?? filmLimitMs, { signal })
  signal.throwIfAborted()
  return result
}

async function runWell(job: FilmJob, args: string[], limitMs?: number): Promise<number> {
  const result = await run(job, args, limitMs)
  if (!result.success) throw new Error(describeProcessFailure(result))
  return result.elapsedMs
}

type HowMade = Omit<StaticLayoutChunkRecord, 'index' | 'startSec' | 'durationSec' | 'outputBytes'>

/**
 * Reads the size from the finished file, so it must be called after the run that wrote it.
 */
async function describePiece(path: string, index: number, stretch: Stretch, how: HowMade): Promise<StaticLayoutChunkRecord> {
  return { index, ...stretch, ...how, outputBytes: (await stat(path)).size }
}

const whole = ({ request: { durationSec } }: FilmJob): Stretch => ({ startSec: 0, durationSec })

/** One run has made the film in one piece. */
export async function noteWholeFilm(job: FilmJob, how: HowMade): Promise<void> {
  // Replaces the list of chunks with a single entry, while the times of the runs have been added
  // by the caller.
  const { metrics, outputPath } = job
  metrics.chunkCount = 1
  metrics.chunkDurationSec = job.request.durationSec
  metrics.chunks = [await describePiece(outputPath, 0, whole(job), how)]
}

async function makeOverBackground(job: FilmJob, layout: LayoutJob): Promise<void> {
  const { folder, outputPath, metrics } = job
  const [maskPath, backgroundPath] = [join(folder, 'layout-mask.pgm'), join(folder, 'layout-background.png')]
  // The mask must be on disk before either command runs: the shadow is made from it first, and the
  // rounded corners in the second command.
  await writeFile(maskPath, drawLayoutMask(layout.contentWidth, layout.contentHeight, layout.borderRadius ?? 0))
  const backgroundMs = await runWell(job, buildStaticBackgroundArgs(layout, maskPath, backgroundPath), BACKGROUND_LIMIT_MS)
  // Counted apart from `chunkExecMs`, which covers the making of the film itself.
  metrics.staticAssetExecMs = (metrics.staticAssetExecMs ?? 0) + backgroundMs
  const elapsedMs = await runWell(job, buildPrecompositedLayoutArgs(layout, maskPath, backgroundPath, outputPath))
  metrics.chunkExecMs += elapsedMs
  await noteWholeFilm(job, { backend: 'cuda-static-composite', elapsedMs })
}

async function makeOverColor(job: FilmJob, layout: LayoutJob): Promise<void> {
  const { outputPath, metrics } = job
  // The quickest way comes first, with everything on the card. Its time is added even if it fails,
  // so the figure covers all attempts at the whole film.
  const overlay = await run(job, buildCudaOverlayArgs(layout, whole(job), outputPath))
  metrics.chunkExecMs += overlay.elapsedMs
  if (overlay.success) return noteWholeFilm(job, { backend: 'cuda-overlay', elapsedMs: overlay.elapsedMs })

  metrics.fallbackChunkCount++
  const padded = await run(job, buildCudaScaleCpuPadArgs(layout, whole(job), outputPath))
  metrics.chunkExecMs += padded.elapsedMs
  if (padded.success) {
    // The reason is that of the first attempt, read from its own error output; the second one
    // succeeded.
    const fallbackReason = isCudaOutOfMemory(overlay.stderr) ? 'cuda-oom' : 'cuda-overlay-failed'
    return noteWholeFilm(job, { backend: 'cuda-scale-cpu-pad', elapsedMs: padded.elapsedMs, fallbackReason })
  }
  // Shorter pieces help only against a lack of memory. After any other failure the error of the
  // second attempt is thrown.
  if (!isCudaOutOfMemory(padded.stderr)) throw new Error(describeProcessFailure(padded))
  await makeInChunks(job, layout)
}

/** A card with too little memory for the whole film may have enough for a part of it. */
async function makeInChunks(job: FilmJob, layout: LayoutJob): Promise<void> {
  const { request, folder, outputPath, metrics } = job
  const paths: string[] = []
  const chunks = planStaticLayoutChunks(request.durationSec, request.chunkDurationSec)
  // Pieces are made one after another, so the card holds only one at a time and `paths` keeps the
  // order of the film.
  for (const [index, stretch] of chunks.entries()) {
    const path = join(folder, `chunk-${String(index).padStart(4, '0')}.mp4`)
    const overlay = await run(job, buildCudaOverlayArgs(layout, stretch, path))
    // Only a lack of memory leads to the second way here; any other failure of a piece ends the
    // export.
    const isTooLarge = !overlay.success && isCudaOutOfMemory(overlay.stderr)
    if (isTooLarge) metrics.fallbackChunkCount++
    const last = isTooLarge ? await run(job, buildCudaScaleCpuPadArgs(layout, stretch, path)) : overlay
    if (!last.success) throw new Error(describeProcessFailure(last))
    metrics.chunkExecMs += last.elapsedMs
    metrics.chunks.push(await describePiece(path, index, stretch, {
      elapsedMs: last.elapsedMs, ...(isTooLarge ? { backend: 'cuda-scale-cpu-pad', fallbackReason: 'cuda-oom' } : { backend: 'cuda-overlay' }),
    }))
    paths.push(path)
  }
  metrics.chunkCount = paths.length
  const listPath = join(folder, 'chunks.txt')
  // The order of the lines is the order in the film. The list has to be written before the pieces
  // are joined.
  await writeFile(listPath, `${paths.map(concatListLine).join('\n')}\n`)
  metrics.concatExecMs = await runWell(job, buildConcatArgs(listPath, outputPath))
}
