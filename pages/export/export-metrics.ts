/*
 * Describes the figures of one export and derives the averages per frame from their sums. The
 * caller hands over sums only; the type of completeMetrics leaves the averages out of its input.
 */
import type { RoadTaken } from './export-progress'
import type { PictureFigures } from './film-pictures'
import type { StepTimes } from './run-steps'

/** What an export took: for reports and comparisons. Times in milliseconds. */
export interface ExportMetrics extends RoadTaken, StepTimes, PictureFigures {
  totalElapsedMs: number
  peakNativeWriteInFlight: number
  /** Of pipelines that send raw frames to the host. */
  nativeCaptureMs: number
  nativeWriteMs: number
  backpressureProfile?: string
  effectiveDurationSec?: number
  finalizationStageMs?: Record<string, unknown>
  averageFrameCallbackMs?: number
  averageRenderFrameMs?: number
  averageEncodeWaitMs?: number
  averageNativeCaptureMs?: number
  averageNativeWriteMs?: number
}

type Averages = Pick<
  ExportMetrics, 'averageFrameCallbackMs' | 'averageRenderFrameMs' | 'averageEncodeWaitMs' | 'averageNativeCaptureMs' | 'averageNativeWriteMs'
>

/** Adds what follows from the sums. */
export function completeMetrics(sums: Omit<ExportMetrics, keyof Averages>): ExportMetrics {
  const { frameCount } = sums
  // Without frames the averages would be 0 / 0, so they stay absent, which is why their fields are
  // optional.
  if (frameCount === 0) return sums
  // Each sum is spread over the same count: 1500 ms of rendering in 300 frames gives 5 ms.
  return {
    ...sums,
    averageFrameCallbackMs: sums.frameCallbackMs / frameCount,
    averageRenderFrameMs: sums.renderFrameMs / frameCount,
    averageEncodeWaitMs: sums.encodeWaitMs / frameCount,
    averageNativeCaptureMs: sums.nativeCaptureMs / frameCount,
    averageNativeWriteMs: sums.nativeWriteMs / frameCount,
  }
}
