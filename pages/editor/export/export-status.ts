import type { ExportProgress } from '../../export/export-progress'

export interface ExportStatus {
  /** 0 to 100, or null while nothing can be counted. */
  percent: number | null
  /** Key of the text in the "editor" strings, with its English default. */
  text: { key: string; fallback: string }
  /** Seconds, while frames are drawn. */
  remainingSec: number | null
  renderFps: string | null
  /** What draws and encodes, such as "WebGL + WebCodecs". */
  runtimeLabel: string | null
}

const rendererNames: Record<string, string> = { webgpu: 'WebGPU', webgl: 'WebGL' }
const encoderNames = { ffmpeg: 'Devido', webcodecs: 'WebCodecs' }

const text = (key: string, fallback: string) => ({ key: `export.status.${key}`, fallback })

/** What the popover says about a running export. */
export function deriveExportStatus(progress: ExportProgress | null): ExportStatus {
  if (!progress || progress.phase === 'preparing') {
    return { percent: null, text: text('preparing', 'Preparing export...'), remainingSec: null, renderFps: null, runtimeLabel: null }
  }
  const { phase, renderProgress, percentage, audioProgress, renderFps, estimatedTimeRemaining } = progress
  const runtimeLabel =
    [rendererNames[progress.renderBackend ?? ''], progress.encodeBackend && encoderNames[progress.encodeBackend]].filter(Boolean).join(' + ') || null
  const base = { remainingSec: null, renderFps: null, runtimeLabel }
  if (phase === 'saving') return { ...base, percent: null, text: text('saving', 'Saving file...') }
  if (phase === 'finalizing') {
    const percent = Math.round(Math.min(100, Math.max(0, renderProgress ?? percentage ?? 100)))
    if (audioProgress !== undefined) return { ...base, percent: Math.round(audioProgress * 100), text: text('audio', 'Mixing audio...') }
    return { ...base, percent: percent >= 98 ? null : percent, text: text('muxing', 'Muxing audio and saving file...') }
  }
  return {
    percent: Math.round(percentage),
    text: text('rendering', 'Rendering frames...'),
    remainingSec: estimatedTimeRemaining > 0 ? estimatedTimeRemaining : null,
    renderFps: Number.isFinite(renderFps) && renderFps > 0 ? renderFps.toFixed(1) : null,
    runtimeLabel,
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
