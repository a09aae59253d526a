import type { SourceMs, TimelineMs } from './time'
import type { UnknownRecord } from './values'
import { clampRange, isFiniteNumber, isRecord, oneOfOrDefault, patched, present, roundedOr } from './values'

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

/** The number of the next id of a kind: one more than the largest among the ids "kind-number". */
export function nextRegionIdNumber(kind: string, ids: Iterable<string>): number {
  const prefix = `${kind}-`
  let largest = 0
  for (const id of ids) {
    if (id.startsWith(prefix) && /^\d+$/.test(id.slice(prefix.length))) largest = Math.max(largest, Number(id.slice(prefix.length)))
  }
  return largest + 1
}

/** A copy in order of start; regions that start together keep their order. */
export const sortByStart = <R extends { readonly startMs: number }>(regions: readonly R[]): R[] =>
  regions.toSorted((a, b) => a.startMs - b.startMs)

/** Spans that only touch do not overlap. */
export const spansOverlap = (a: Span<number>, b: Span<number>) => a.endMs > b.startMs && a.startMs < b.endMs

type Round = (ms: number) => number

/** How the edges of a span come to lie on whole milliseconds. */
export type EdgeRounding = readonly [start: Round, end: Round]

export const toNearest: EdgeRounding = [Math.round, Math.round]

/** Multiplied times may miss a whole millisecond by this much. */
export const hairMs = 1e-6

/** For what hides something: in a fast clip a millisecond of the timeline holds whole pictures, and none may come to lie outside. */
export const outwards: EdgeRounding = [(ms) => Math.floor(ms + hairMs), (ms) => Math.ceil(ms - hairMs)]

export const moveRegion = <R extends Span<number>>(region: R, byMs: number): R =>
  patched<Span<number>>(region, { startMs: region.startMs + byMs, endMs: region.endMs + byMs }) as R

/** Room for any recording, and small enough that whole milliseconds stay exact. */
const latestMs = 2 ** 52

/** The whole, forward span nearest to what is stored. */
function normalizeSpan(stored: UnknownRecord): Span<number> {
  const start = roundedOr(stored.startMs, 0)
  const end = roundedOr(stored.endMs, start + 1000)
  const startMs = clampRange(Math.min(start, end), 0, latestMs)
  return { startMs, endMs: clampRange(end, startMs + 1, latestMs + 1) }
}

/** Where a region lands that is put at a span: on whole milliseconds, not before the start, at least one long. */
export const placedSpan = (span: Span): Span => normalizeSpan({ ...span }) as Span

/**
 * Reads a stored list. Entries without an id are dropped, the others keep their order. `readFields` gives what its kind
 * holds besides id and span, undefined for an absent value, or null to drop the entry; `position` counts the kept
 * entries from 1.
 */
export function normalizeRegions<R extends Region<number>>(
  stored: unknown,
  readFields: (entry: UnknownRecord, span: Span<number>, position: number) => FieldsOf<R> | null,
): R[] {
  if (!Array.isArray(stored)) return []
  const regions: R[] = []
  let position = 0
  for (const entry of stored) {
    if (!isRecord(entry) || typeof entry.id !== 'string') continue
    const span = normalizeSpan(entry)
    const fields = readFields(entry, span, ++position)
    if (fields) regions.push({ id: entry.id, startMs: span.startMs, endMs: span.endMs, ...present(fields) } as unknown as R)
  }
  return regions
}

type FieldsOf<R> = { [Key in keyof Omit<R, keyof Region>]: R[Key] | undefined }

export const normalizeTrimRegions = (stored: unknown) => normalizeRegions<TrimRegion>(stored, () => ({}))

const storedSpeeds = [0.25, 0.5, 0.75, 1.25, 1.5, 1.75, 2] as const

export const normalizeSpeedRegions = (stored: unknown) =>
  normalizeRegions<SpeedRegion>(stored, ({ speed }) => ({ speed: oneOfOrDefault(speed, storedSpeeds, 1.5), sourceMs: undefined }))

/** A track above all that are in use. */
export const newTrackIndex = (regions: readonly { readonly trackIndex: number }[]) =>
  regions.reduce((next, { trackIndex }) => Math.max(next, trackIndex + 1), 0)

/** The row of a region that lies on one of several tracks. */
export const normalizeTrackIndex = (value: unknown) => (isFiniteNumber(value) ? Math.max(0, Math.floor(value)) : 0)
