import type { CursorTelemetrySample } from '../../model/cursor'
import { normalizeCursorTelemetry } from '../../model/cursor-interactions'
import type { Span, TrimRegion } from '../../model/region'
import { buildLoopedCursorTelemetry } from '../../render/scene/cursor-loop'

/** From the first to the last moment of the recording that no trim removes. */
export function keptWindow(trims: readonly TrimRegion[], durationMs: number): Span<number> {
  const whole = { startMs: 0, endMs: durationMs }
  const cuts = trims
    .map(({ startMs, endMs }) => ({ startMs: Math.max(0, startMs), endMs: Math.min(durationMs, endMs) }))
    .filter(({ startMs, endMs }) => endMs > startMs)
    .sort((a, b) => a.startMs - b.startMs)
  const kept: Span<number>[] = []
  let coveredMs = 0
  for (const { startMs, endMs } of [...cuts, { startMs: durationMs, endMs: durationMs }]) {
    if (startMs > coveredMs) kept.push({ startMs: coveredMs, endMs: startMs })
    coveredMs = Math.max(coveredMs, endMs)
  }
  return kept.length > 0 ? { startMs: kept[0]!.startMs, endMs: kept.at(-1)!.endMs } : whole
}

/** The pointer's path as preview and exports draw it: cleaned, and closed to a loop where the project asks for that. */
export function prepareTelemetry(
  samples: readonly CursorTelemetrySample[],
  durationMs: number,
  loopCursor: boolean,
  trimRegions: readonly TrimRegion[],
): readonly CursorTelemetrySample[] {
  const clean = normalizeCursorTelemetry(samples, durationMs > 0 ? Math.round(durationMs) : Number.MAX_SAFE_INTEGER)
  if (!loopCursor || clean.length < 2) return clean
  const { startMs, endMs } = keptWindow(trimRegions, Math.round(durationMs))
  return endMs > startMs ? buildLoopedCursorTelemetry(clean, endMs, startMs) : clean
}
