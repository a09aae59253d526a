import type { ExportProgress } from '../../export/export-progress'
import { isEarlierExport, type ExportChoice } from './export-job'

export interface ExportStatus {
  /** 0 to 100, or null while nothing can be counted. */
  percent: number | null
  /** What is being done: the name of its text. */
  activity: 'preparing' | 'saving' | 'renderingAudio' | 'muxingAndSaving' | 'muxingAndSavingPercent' | 'finalizingPercent' | 'completePercent'
  /** Seconds until the file is finished. */
  remainingSec: number | null
  renderFps: string | null
  /** The soundtrack is being mixed. */
  isMixing: boolean
  /** What draws and encodes, such as "WebGL + WebCodecs". */
  runtimeLabel: string | null
  /** Why the host does not make the film alone, where it was to. */
  nativeSkipLabel: string | null
}

const rendererNames: Record<string, string> = { webgpu: 'WebGPU', webgl: 'WebGL', cpu: 'CPU' }
const encoderNames = { ffmpeg: 'Devido', webcodecs: 'WebCodecs' }

function runtimeLabelOf({ renderBackend, encodeBackend, encoderName }: ExportProgress): string | null {
  const road = [rendererNames[renderBackend ?? ''], encodeBackend && encoderNames[encodeBackend]].filter(Boolean).join(' + ')
  return road && encoderName ? `${road} (${encoderName})` : road || encoderName || null
}

function nativeSkipLabelOf({ nativeStaticLayoutSkipReasons: [first, ...others] = [] }: ExportProgress): string | null {
  return first ? `Native skipped: ${first}${others.length > 0 ? ` (+${others.length} more)` : ''}` : null
}

/** What the popover says about a running export. An earlier one, or a GIF, tells less about its end. */
export function deriveExportStatus(progress: ExportProgress | null, choice: ExportChoice | null): ExportStatus {
  const labels = { runtimeLabel: progress && runtimeLabelOf(progress), nativeSkipLabel: progress && nativeSkipLabelOf(progress) }
  const quiet = { percent: null, remainingSec: null, renderFps: null, isMixing: false, ...labels }
  if (!progress || progress.phase === 'preparing') return { ...quiet, activity: 'preparing' }
  const { phase, renderProgress, percentage, audioProgress, renderFps, estimatedTimeRemaining } = progress
  const remainingSec = estimatedTimeRemaining > 0 ? estimatedTimeRemaining : null
  if (phase === 'saving') return { ...quiet, activity: 'saving' }
  if (phase === 'finalizing' && audioProgress !== undefined && audioProgress < 1) {
    return { ...quiet, remainingSec, isMixing: true, percent: Math.round(audioProgress * 100), activity: 'renderingAudio' }
  }
  if (phase === 'finalizing') {
    const percent = Math.round(Math.min(100, Math.max(0, renderProgress ?? percentage)))
    if (choice && isEarlierExport(choice)) return { ...quiet, remainingSec, percent, activity: 'finalizingPercent' }
    if (percent >= 98) return { ...quiet, remainingSec, activity: 'muxingAndSaving' }
    return { ...quiet, remainingSec, percent, activity: 'muxingAndSavingPercent' }
  }
  return {
    ...quiet,
    percent: Math.round(percentage),
    activity: 'completePercent',
    remainingSec,
    renderFps: Number.isFinite(renderFps) && renderFps > 0 ? renderFps.toFixed(1) : null,
  }
}

export interface ProgressSample {
  elapsedMs: number
  phase: string
  currentFrame: number
  totalFrames: number
  percentage: number
  estimatedTimeRemaining: number
  renderFps: number
  renderBackend?: string
  encodeBackend?: string
  encoderName?: string
}

/** A compact history of an export: the first report, each new phase, one a second, and the last frame. */
export function createExportProgressSampler(now: () => number = () => performance.now(), sampleIntervalMs = 1000) {
  const startedAtMs = now()
  const samples: ProgressSample[] = []
  return {
    samples,
    record({ phase, currentFrame, totalFrames, percentage, estimatedTimeRemaining, renderFps, renderBackend, encodeBackend, encoderName }: ExportProgress) {
      const elapsedMs = Math.round(now() - startedAtMs)
      const last = samples.at(-1)
      if (last && last.phase === phase && elapsedMs - last.elapsedMs < sampleIntervalMs && currentFrame !== totalFrames) return
      samples.push({ elapsedMs, phase, currentFrame, totalFrames, percentage, estimatedTimeRemaining, renderFps, renderBackend, encodeBackend, encoderName })
    },
  }
}
