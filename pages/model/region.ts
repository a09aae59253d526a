import type { SourceMs, TimelineMs } from './time'

/** A stretch of time, its end not included. Stored spans are whole milliseconds and at least one long. */
export interface Span<Time extends number = TimelineMs> {
  readonly startMs: Time
  readonly endMs: Time
}

export interface Region<Time extends number = TimelineMs> extends Span<Time> {
  readonly id: string
}

/** A stretch of the recording that is left out. Once there are clips, the trims are the gaps between them. */
export type TrimRegion = Region<SourceMs>

/** A stretch of the recording with its own speed. Only projects older than clips store these. */
export interface SpeedRegion extends Region<SourceMs> {
  readonly speed: number
  /** The length of recording that the span keeps while it is dragged. Never survives a reload. */
  readonly sourceMs?: number
}

export type RegionKind = 'zoom' | 'clip' | 'annotation' | 'audio'
