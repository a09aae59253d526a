import type { CursorTelemetrySample } from '../../model/cursor'
import { normalizeCursorTelemetry } from '../../model/cursor-interactions'
import type { PlayedTimeline } from '../../model/played-timeline'
import { buildLoopedCursorTelemetry } from '../../render/scene/cursor-loop'

/** The pointer's path as preview and exports draw it: cleaned, and closed to a loop over what plays where the project asks for that. */
export function prepareTelemetry(samples: readonly CursorTelemetrySample[], durationMs: number, loop: PlayedTimeline | null): readonly CursorTelemetrySample[] {
  const clean = normalizeCursorTelemetry(samples, durationMs > 0 ? Math.round(durationMs) : Number.MAX_SAFE_INTEGER)
  if (!loop || clean.length < 2) return clean
  const startMs = loop.clips[0]?.sourceStartMs ?? 0
  return loop.sourceEndMs > startMs ? buildLoopedCursorTelemetry(clean, loop.sourceEndMs, startMs) : clean
}
