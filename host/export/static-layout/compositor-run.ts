// Runs the programs that compose a whole film on a graphics card: the Windows GPU exporter and the NVIDIA CUDA compositor.

import { constants, setPriority } from 'node:os'
import { delimiter, dirname } from 'node:path'
import type {
  CompositorProgress, GpuCompositorBackend, StaticLayoutExportProgress, StaticLayoutExportRequest,
} from '../../../bridge/static-layout-records'
import { createLineReader } from '../../line-reader'
import { plainFailure } from '../../storage/plain-failure'
import { getDesktop } from '../../running-desktop'
import { getFfprobePath } from '../../media/ffmpeg'
import { runTrackedProcess, type TrackedProcessResult } from '../tracked-process'
import { buildCudaCompositorArgs, buildWindowsGpuCompositorArgs } from './compositor-args'
import { keepDiagnostics } from './compositor-diagnostics'
import { createAdvanceWatch, parseCompositorProgressLine, parseRecord } from './compositor-progress'
import { cudaStallLimitMs, findCudaCompositorScript, findWindowsGpuExporter, windowsStallLimitMs } from './gpu-compositors'

export interface ExportOwner {
  sessionId: string
  /** Its reason is what a cancelled export answers. */
  signal: AbortSignal
  /**
   * Called for each whole report, also for those that show no advance.
   */
  onProgress: (progress: StaticLayoutExportProgress) => void
}

export interface CompositorRun {
  elapsedMs: number
  summary: Record<string, unknown>
}

interface Compositor {
  backend: GpuCompositorBackend
  /** As failures name it. */
  name: string
  program: string
  args: string[]
  /**
   * The limit for the whole run, however well it advances; `stallLimitMs` limits the time between
   * two advances, and null switches that watch off.
   */
  limitMs: number
  stallLimitMs: number | null
  env?: NodeJS.ProcessEnv
  onStart?: (processId: number) => void
  /** What the page is told of a report; the program's own words without it. */
  shownPercentage?: (progress: CompositorProgress) => number
  /**
   * Null counts as a failed run, even if the program exits well.
   */
  readSummary: (output: string) => Record<string, unknown> | null
}

const MINUTE_MS = 60_000

/**
 * Starts the program, passes its reports on, keeps a diagnostic record and then answers or throws.
 * Progress is read from the error output, while the standard output is collected whole for the
 * summary at the end.
 */
async function runCompositor(compositor: Compositor, outputPath: string, { sessionId, signal, onProgress }: ExportOwner): Promise<CompositorRun> {
  const { backend, name, program, args, limitMs, stallLimitMs, env, onStart, shownPercentage, readSummary } = compositor
  const startedAt = new Date()
  const startMs = performance.now()
  // A controller apart from the owner's signal, so that afterwards a stall can be told from a
  // cancelled export.
  const stalled = new AbortController()
  let watch: NodeJS.Timeout | undefined
  // Each advance starts the wait anew. The first wait begins before the program does, so one that
  // never reports is stopped too.
  const watchForStall = () => {
    clearTimeout(watch)
    if (stallLimitMs !== null) watch = setTimeout(() => stalled.abort(), stallLimitMs)
  }

  let percentage = 0
  const hasAdvanced = createAdvanceWatch()
  const readLine = createLineReader((line) => {
    const report = parseCompositorProgressLine(line)
    if (!report) return
    const shown = { ...report, percentage: shownPercentage?.(report) ?? report.percentage }
    // Headway is judged on the percentage as shown. Reports that repeat the same state do not put
    // off the stall limit.
    if (hasAdvanced(shown)) watchForStall()
    // A mapped percentage can fall when the program passes from one stage to the next, so the
    // highest so far is kept. Without a mapping the program's own figure is shown as it comes.
    percentage = shownPercentage ? Math.max(percentage, shown.percentage) : shown.percentage
    const elapsedMs = performance.now() - startMs
    const { averageFps: ownFps, ...figures } = shown
    // The program's own rate is used only along with a mapped percentage. Otherwise it is worked
    // out: 300 frames after 10,000 ms give 30. At frame 0 there is no rate yet and the field is
    // left out.
    const averageFps = (shownPercentage && ownFps) || (report.currentFrame * 1000) / elapsedMs
    onProgress({ ...figures, percentage, sessionId, backend, elapsedMs, ...(averageFps > 0 && { averageFps }) })
  })

  let stdout = ''
  watchForStall()
  const run = await runTrackedProcess(program, args, limitMs, {
    signal: AbortSignal.any([signal, stalled.signal]), env, onStart, onErrorOutput: readLine, onOutput: (text) => (stdout += text),
  })
  // The timer must go first, or it would still fire after the run. A cancelled export throws its
  // reason on the next line, before any diagnostics are written.
  clearTimeout(watch)
  signal.throwIfAborted()
  const summary = readSummary(stdout.trim())
  const hasStalled = stalled.signal.aborted
  await keepDiagnostics({ backend, sessionId, outputPath, startedAt, args, run, stdout, summary, hasStalled })
  // A good exit is not enough: the summary must also say `success: true`.
  if (run.success && summary?.success === true) return { elapsedMs: run.elapsedMs, summary }
  throw new Error(hasStalled ? `${name} stalled for ${stallLimitMs}ms without progress` : describeFailure(name, run, stdout))
}

/**
 * Progress shares the error output with real complaints, so its lines are removed first. What is
 * left is used, then the standard output, and the exit code only if neither gives a message.
 */
function describeFailure(name: string, { stderr, code, signal }: TrackedProcessResult, stdout: string): string {
  const complaint = stderr.replace(/^\s*PROGRESS .*$/gm, '').trim()
  return plainFailure(complaint || stdout.trim()) || `${name} exited with code ${code ?? 'unknown'}${signal ? ` (signal ${signal})` : ''}`
}

export async function runWindowsGpuCompositor(request: StaticLayoutExportRequest, outputPath: string, owner: ExportOwner): Promise<CompositorRun> {
  const program = findWindowsGpuExporter()
  if (!program) throw new Error('Experimental Windows GPU exporter is not built')
  // The limit is the length of the film but at least 15 minutes: a film of 10 minutes gets 15, one
  // of an hour gets 60.
  return runCompositor({
    backend: 'windows-d3d11-compositor',
    name: 'Experimental Windows GPU exporter',
    program,
    args: buildWindowsGpuCompositorArgs(request, outputPath),
    limitMs: Math.max(15 * MINUTE_MS, request.durationSec * 1000),
    stallLimitMs: windowsStallLimitMs(),
    // The summary is the last line that begins with a brace, so log lines around it do no harm. If
    // there is none, `parseRecord` gets undefined and answers null.
    readSummary: (output) => parseRecord(output.split(/\r?\n/).findLast((line) => line.trim().startsWith('{'))),
  }, outputPath, owner)
}

/** Preparing and finishing have their own shares of the whole. */
function cudaPercentage({ stage, currentFrame, percentage }: CompositorProgress): number {
  // Composing is squeezed into the range from 3 to 98: 50 becomes 50.5 and 100 becomes 98. Reports
  // from the finalizing stage, and those above 0 percent while still at frame 0, already carry a
  // share of the whole and pass unchanged.
  return stage !== 'finalizing' && (currentFrame > 0 || percentage === 0) ? Math.min(98, 3 + 0.95 * percentage) : percentage
}

function cudaEnvironment(ffmpegPath: string): NodeJS.ProcessEnv {
  const { env } = process
  // `process.env` ignores case on Windows, but the copy made below does not. The key has the usual
  // Windows spelling so that it replaces the entry and does not stand beside it. FFmpeg's folder
  // goes in front, so its programs are found before others.
  const path = process.platform === 'win32' ? 'Path' : 'PATH'
  return {
    ...env,
    TAVRIX_NVIDIA_CUDA_EXPORT_HIGH_PRIORITY: env.TAVRIX_NVIDIA_CUDA_EXPORT_HIGH_PRIORITY || '1',
    TAVRIX_FFMPEG_EXE: ffmpegPath,
    TAVRIX_FFPROBE_EXE: env.TAVRIX_FFPROBE_EXE || getFfprobePath(),
    [path]: `${dirname(ffmpegPath)}${delimiter}${env[path] ?? ''}`,
  }
}

/** The machine stays awake and the program goes before others; without either the film is only slower. */
function attempt(what: string, start: () => unknown): boolean {
  // Only what `start` throws at once is caught, since its result is not awaited.
  try {
    start()
    return true
  } catch (error) {
    console.warn(`[native-static-layout-export] Failed to ${what}`, error)
    return false
  }
}

export async function runCudaCompositor(
  ffmpegPath: string, request: StaticLayoutExportRequest, outputPath: string, folder: string, isVideoOnly: boolean, owner: ExportOwner,
): Promise<CompositorRun> {
  const script = findCudaCompositorScript()
  if (!script) throw new Error('Experimental NVIDIA CUDA export script is not available')
  // Does nothing until the power guard has started, so the `finally` below can call it in either
  // case.
  let letSleep = () => {}
  let wrapperProcessPriorityBoosted = false
  const powerGuardStarted = attempt('start power guard', () => (letSleep = getDesktop().system.keepAwake('Exporting a video')))
  try {
    // The limit is twice the length of the film but at least 20 minutes: a film of 5 minutes gets
    // 20, one of 30 gets 60.
    return await runCompositor({
      backend: 'nvidia-cuda-compositor',
      name: 'Experimental NVIDIA CUDA exporter',
      program: process.env.TAVRIX_NVIDIA_CUDA_EXPORT_RUNNER || process.execPath,
      args: [script, ...buildCudaCompositorArgs(request, outputPath, folder, isVideoOnly)],
      limitMs: Math.max(20 * MINUTE_MS, request.durationSec * 2000),
      stallLimitMs: cudaStallLimitMs(),
      env: cudaEnvironment(ffmpegPath),
      onStart: (processId) => {
        // The priority can be raised only once the process exists, so the result is kept outside
        // for the summary, which is read after the run.
        wrapperProcessPriorityBoosted = attempt('raise NVIDIA CUDA export wrapper priority', () => setPriority(processId, constants.priority.PRIORITY_HIGH))
        console.log('[native-static-layout-export] NVIDIA CUDA runtime guard started', { childPriorityApplied: wrapperProcessPriorityBoosted, powerGuardStarted })
      },
      shownPercentage: cudaPercentage,
      readSummary: (output) => {
        // Takes everything from the first brace to the last, so the summary may span several
        // lines. Without braces the slice is empty and the result null.
        const summary = parseRecord(output.slice(output.indexOf('{'), output.lastIndexOf('}') + 1))
        const { nativeProcessPriorityBoosted } = summary ?? {}
        return summary && { ...summary, appRuntimeGuard: { powerGuardStarted, wrapperProcessPriorityBoosted, nativeProcessPriorityBoosted } }
      },
    }, outputPath, owner)
  } finally {
    // Runs after failure and cancelling too; otherwise the machine would be kept awake after the
    // export.
    letSleep()
  }
}
