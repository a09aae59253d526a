// Makes a film whose whole look is described at once, without the page: by a compositor program on the graphics card, or
// with FFmpeg on an NVIDIA card. What none of them can draw is declined, and the page makes the film.

import { mkdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { StaticLayoutExportMetrics, StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { clampRange } from '../../../pages/model/values'
import { getFfmpegPath } from '../../media/ffmpeg'
import { muxExportAudio } from '../audio-mux'
import { createExportFolder } from '../export-temps'
import { carriesSound } from './compositor-args'
import { cursorAtlas, cursorSamples, writeCudaCursorInputs, writeWindowsGpuInputs } from './compositor-inputs'
import { runCudaCompositor, runWindowsGpuCompositor, type ExportOwner } from './compositor-run'
import { hasCudaDevice, makeFilmWithFfmpeg, noteWholeFilm, planStaticLayoutChunks, whatFfmpegCannotDraw, type FilmJob } from './ffmpeg-layout'
import {
  findCudaCompositorScript, findWindowsGpuExporter, getCudaCandidateSkipReason, isCudaAskedFor, isCudaVideoOnly, isGpuCompositorEnabled,
} from './gpu-compositors'
import { prepareSourceProxy, prepareWebcamProxy } from './source-proxies'
import { validateCudaCompositorSummary, validateNativeVideoOutput, validateWindowsGpuSummary, type ExpectedVideo } from './video-checks'

export interface StaticLayoutResult {
  outputPath: string
  metrics: StaticLayoutExportMetrics
}

/**
 * One mutable record is shared by all the steps: prepareInputs supplies a new request for it, and
 * the ways add their times to the same metrics object that is returned at the end.
 */
interface Job extends FilmJob {
  owner: ExportOwner
  expected: ExpectedVideo
}

/** One way to make the film; it says whether the sound is in it already. */
interface Way {
  /**
   * A rejection is what hands the job to the next way in makeFilm, so a film that fails its checks
   * has to throw here and not resolve.
   */
  make: (job: Job) => Promise<{ hasSound: boolean }>
  /** What the log says when the way before has failed. */
  takesOver: string
}

/** Files that a killed program still holds are free a moment later. */
const removal = { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }

const withCuda: Way = {
  takesOver: '',
  async make(job) {
    const { request, folder, outputPath, owner, expected } = job
    // The negation of this value is returned as hasSound: a film made without sound goes on to
    // addSound, and one made with sound skips it.
    const isVideoOnly = isCudaVideoOnly(request) || !carriesSound(request)
    // Spread last, the CUDA forms of the cursor files replace the paths that prepareInputs set for
    // the Windows program. The result is a new object, so job.request still holds the Windows
    // paths if this way fails.
    const ownRequest = { ...request, ...await writeCudaCursorInputs(request, folder) }
    const run = await runCudaCompositor(job.ffmpegPath, ownRequest, outputPath, folder, isVideoOnly, owner)
    // The program's own account is checked before the file itself. Time and backend are noted only
    // after every check has passed, so a failed try adds nothing to chunkExecMs.
    const issues = validateCudaCompositorSummary(run.summary, expected, !isVideoOnly)
    if (issues.length > 0) throw new Error(`Experimental NVIDIA CUDA compositor produced an invalid output: ${issues.join('; ')}`)
    if ((await stat(outputPath)).size === 0) throw new Error('Experimental NVIDIA CUDA compositor produced an empty output file')
    await validateNativeVideoOutput(outputPath, expected, owner.signal)
    console.log('[native-static-layout-export] NVIDIA CUDA compositor completed', run)
    job.metrics.chunkExecMs += run.elapsedMs
    await noteWholeFilm(job, { backend: 'nvidia-cuda-compositor', elapsedMs: run.elapsedMs, nvidiaCudaSummary: run.summary })
    return { hasSound: !isVideoOnly }
  },
}

const withWindowsGpu: Way = {
  takesOver: 'Experimental NVIDIA CUDA compositor failed or produced invalid output; falling back to Windows GPU compositor:',
  async make(job) {
    const { request, outputPath, owner, expected } = job
    // The tables this program reads are already named in job.request, so none are written here.
    // Its film counts as silent, and addSound runs afterwards.
    const run = await runWindowsGpuCompositor(request, outputPath, owner)
    const issues = validateWindowsGpuSummary(run.summary, expected)
    if (issues.length > 0) throw new Error(`Experimental Windows GPU compositor produced an invalid output: ${issues.join('; ')}`)
    await validateNativeVideoOutput(outputPath, expected, owner.signal)
    console.log('[native-static-layout-export] Windows GPU compositor completed', run)
    job.metrics.chunkExecMs += run.elapsedMs
    await noteWholeFilm(job, { backend: 'windows-d3d11-compositor', elapsedMs: run.elapsedMs, windowsGpuSummary: run.summary })
    return { hasSound: false }
  },
}

const withFfmpeg: Way = {
  takesOver: 'Experimental Windows GPU compositor unavailable; falling back to FFmpeg static layout:',
  async make(job) {
    await makeFilmWithFfmpeg(job)
    await validateNativeVideoOutput(job.outputPath, job.expected, job.signal)
    return { hasSound: false }
  },
}

/** The CUDA compositor has no cursor pictures of its own. */
const lacksCursorAtlas = (request: StaticLayoutExportRequest) => cursorSamples(request).length > 0 && !cursorAtlas(request)

async function mayUseCuda(request: StaticLayoutExportRequest): Promise<boolean> {
  const reason = await getCudaCandidateSkipReason(request)
  // A null reason is not enough by itself: cursor samples without an atlas rule this compositor
  // out, and its script has to be found as well.
  if (reason === null) return !lacksCursorAtlas(request) && findCudaCompositorScript() !== null
  // A refusal is logged only for a request that asked for CUDA; for the others the skip is silent.
  if (isCudaAskedFor(request)) {
    const audioMode = request.audioOptions?.audioMode ?? 'none'
    console.warn('[native-static-layout-export] Skipping NVIDIA CUDA compositor; falling back to Windows GPU compositor',
      { reason, audioMode, overrideEnv: 'TAVRIX_NVIDIA_CUDA_ALLOW_AUDIO_EXPORT', userOptIn: request.experimentalNvidiaCudaExport === true })
  }
  return false
}

/** All that can make this film here, the best first. Throws why there is nothing. */
async function findWays(request: StaticLayoutExportRequest, ffmpegPath: string, signal: AbortSignal): Promise<Way[]> {
  const ways: Way[] = []
  // The order of the pushes is the order of the tries: CUDA, then Windows, then FFmpeg. Both
  // compositors depend on this switch, FFmpeg does not.
  if (isGpuCompositorEnabled(request)) {
    if (await mayUseCuda(request)) ways.push(withCuda)
    if (findWindowsGpuExporter()) ways.push(withWindowsGpu)
  }
  const leftOut = whatFfmpegCannotDraw(request)
  // The device is probed only if FFmpeg can draw the layout, because otherwise the answer would
  // change nothing.
  if (!leftOut && await hasCudaDevice(ffmpegPath, signal)) ways.push(withFfmpeg)
  // With no way left, the feature that FFmpeg cannot draw is reported in preference to the lack of
  // hardware.
  if (ways.length === 0) throw new Error(leftOut ?? 'This machine has neither a GPU compositor nor a CUDA device')
  return ways
}

/** Each way is tried until one makes the film, except after a cancel. */
async function makeFilm(job: Job, ways: Way[]): Promise<{ hasSound: boolean }> {
  for (const [index, way] of ways.entries()) {
    try {
      // The await matters: returning the bare promise would carry its rejection past this catch,
      // and no other way would be tried.
      return await way.make(job)
    } catch (error) {
      const next = ways.at(index + 1)
      // After a cancel the error is passed on, or the next way would start on a film nobody wants.
      // The last way's error is passed on too.
      if (job.signal.aborted || !next) throw error
      // This counts handovers between ways: if CUDA and Windows both fail and FFmpeg succeeds, two
      // are added here.
      job.metrics.fallbackChunkCount++
      console.warn(`[native-static-layout-export] ${next.takesOver}`, error)
      // A half-written film must not remain at the path where the next way writes and is then
      // checked.
      await rm(job.outputPath, removal)
    }
  }
  // Reached only with an empty list, which findWays refuses beforehand.
  throw new Error('There is no way to make this film')
}

/** Puts copies that the compositors can read in the place of what they cannot. */
async function prepareInputs(job: Job): Promise<StaticLayoutExportRequest> {
  const { request, ffmpegPath, folder, signal, metrics } = job
  const source = await prepareSourceProxy(ffmpegPath, request, join(folder, 'source-proxy.mp4'), signal)
  const webcam = await prepareWebcamProxy(ffmpegPath, request, join(folder, 'webcam-proxy.mp4'), signal)
  const elapsedMs = source.elapsedMs + (webcam?.elapsedMs ?? 0)
  // The metric stays unset when no time went into copies. A source copy of 1200 ms without a
  // webcam copy gives 1200.
  if (elapsedMs > 0) metrics.staticAssetExecMs = elapsedMs
  // The spread of the tables comes last, so their paths win over any already in the request.
  // Without a webcam result, webcamInputPath becomes undefined.
  return {
    ...request, inputPath: source.inputPath, webcamInputPath: webcam?.inputPath, ...await writeWindowsGpuInputs(request, folder),
  }
}

async function addSound({ request, outputPath, metrics, expected, owner }: Job): Promise<StaticLayoutResult> {
  const { sessionId, signal, onProgress } = owner
  // At least one frame is reported, so a reader that divides by totalFrames never meets zero.
  const frames = Math.max(1, expected.targetFrames)
  const muxed = await muxExportAudio(outputPath, request.audioOptions ?? { audioMode: 'none' }, {
    signal,
    // Sound fills the stretch from 97.25 to 99 percent: a ratio of 0.5 gives 98.125. The clamp
    // keeps an odd ratio from leaving that stretch.
    onProgress: ({ ratio }) => onProgress({
      sessionId, stage: 'finalizing', currentFrame: frames, totalFrames: frames,
      percentage: 97.25 + (99 - 97.25) * clampRange(ratio, 0, 1), backend: metrics.chunks.at(0)?.backend,
    }),
  })
  return { outputPath: muxed.outputPath, metrics: { ...metrics, ...muxed.metrics } }
}

/** Expects paths that the page may have. The film lies in a folder of its own; after a failure nothing is left. */
export async function exportStaticLayout(request: StaticLayoutExportRequest, owner: ExportOwner): Promise<StaticLayoutResult> {
  const { sessionId, signal } = owner
  const { width, height, durationSec, frameRate, chunkDurationSec } = request
  // 4:2:0 video keeps one colour sample for each block of two by two pixels, so odd sizes do not
  // fit. NaN is refused here too, as its remainder is not 0.
  if (width % 2 !== 0 || height % 2 !== 0) throw new Error('Native static layout export requires even output dimensions')
  // Written as a negated comparison so that NaN is refused along with zero, negative and endless
  // durations.
  if (!(durationSec > 0 && Number.isFinite(durationSec))) throw new Error('Native static layout export requires a positive duration')

  const ffmpegPath = getFfmpegPath()
  // The ways are sought before the folder is created, so a refusal leaves nothing on the disk to
  // clean up.
  const ways = await findWays(request, ffmpegPath, signal)
  const chunks = planStaticLayoutChunks(durationSec, chunkDurationSec)
  const home = await createExportFolder()
  // The film lies beside the working folder, not in it, so the folder can go while the film stays.
  // Both names come from sessionId, which must be a plain file name.
  const [folder, outputPath] = [join(home, sessionId), join(home, `${sessionId}.mp4`)]
  const metrics = { chunkCount: chunks.length, chunkDurationSec: chunks[0].durationSec, chunkExecMs: 0, fallbackChunkCount: 0, chunks: [] }
  // The frame count is rounded up: 10/3 seconds at 29.97 frames make 99.9, so 100 are expected.
  const job: Job = {
    request, ffmpegPath, folder, outputPath, signal, metrics, owner, expected: { durationSec, targetFrames: Math.ceil(durationSec * frameRate) },
  }
  try {
    await mkdir(folder)
    // This has to come before makeFilm, because every way reads its input paths from job.request.
    job.request = await prepareInputs(job)
    const { hasSound } = await makeFilm(job, ways)
    // Measured before addSound, which may return another path.
    job.metrics.videoOnlyBytes = (await stat(outputPath)).size
    const film = hasSound ? { outputPath, metrics: job.metrics } : await addSound(job)
    // A working folder that cannot be removed does not spoil a finished film, so the failure is
    // swallowed.
    await rm(folder, removal).catch(() => {})
    // Catches a cancel that came during the last steps; the throw leads to the catch below, which
    // deletes the finished film as well.
    signal.throwIfAborted()
    return film
  } catch (error) {
    // Takes the film and the working folder together. A failed removal is swallowed so that the
    // caller gets the first error.
    await rm(home, removal).catch(() => {})
    throw error
  }
}
