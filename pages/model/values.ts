/** Reading values of unknown origin: what does not fit is replaced, never rejected. */

export interface Range {
  readonly min: number
  readonly max: number
}

export interface RangeWithFallback extends Range {
  readonly fallback: number
}

/** What a slider offers. */
export interface SteppedRange extends Range {
  readonly step: number
}

export type UnknownRecord = Readonly<Record<string, unknown>>

export const isFiniteNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

export const clampRange = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

/** Clamps a finite value; anything else becomes the lower end. */
export const clampFinite = (value: number, low: number, high: number) =>
  Number.isFinite(value) ? clampRange(value, low, high) : low

export const clampUnit = (value: number) => clampFinite(value, 0, 1)

/** The value when it is a finite number. JSON knows no negative zero once written, so it becomes 0 here. */
export const finiteOr = <Fallback>(value: unknown, fallback: Fallback): number | Fallback =>
  isFiniteNumber(value) ? value + 0 : fallback

export const roundedOr = <Fallback>(value: unknown, fallback: Fallback): number | Fallback =>
  isFiniteNumber(value) ? Math.round(value) + 0 : fallback

export const clampOrDefault = (value: unknown, { min, max }: Range, fallback: number) =>
  isFiniteNumber(value) ? clampRange(value, min, max) + 0 : fallback

export const numberIn = (value: unknown, range: RangeWithFallback) => clampOrDefault(value, range, range.fallback)

export const oneOfOrDefault = <Allowed, Fallback>(value: unknown, allowed: readonly Allowed[], fallback: Fallback): Allowed | Fallback =>
  allowed.includes(value as Allowed) ? (value as Allowed) : fallback

export const booleanOr = <Fallback>(value: unknown, fallback: Fallback): boolean | Fallback =>
  typeof value === 'boolean' ? value : fallback

export const textOr = <Fallback>(value: unknown, fallback: Fallback): string | Fallback =>
  typeof value === 'string' ? value : fallback

export const isNonBlankText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

export const isRecord = (value: unknown): value is UnknownRecord => typeof value === 'object' && value !== null

export const recordOrEmpty = (value: unknown): UnknownRecord => (isRecord(value) ? value : {})

/** A number, or a text that reads as one. */
export const toNumber = (value: unknown) =>
  typeof value === 'number' || typeof value === 'string' || typeof value === 'boolean' ? Number(value) : NaN

/** Leaves out what is undefined: an absent value has no key, so that a record equals itself read from JSON. */
export function present<T extends object>(fields: T): { [Key in keyof T]: Exclude<T[Key], undefined> } {
  const kept: Partial<T> = {}
  for (const key in fields) if (fields[key] !== undefined) kept[key] = fields[key]
  return kept as never
}

/** The record with the change made; the very same one when it changes nothing. */
export function patched<T extends object>(record: T, change: Partial<T>): T {
  for (const key in change) if (!Object.is(record[key], change[key])) return { ...record, ...change }
  return record
}

/** The new list, or the old one when both hold the very same entries. */
export const sameOrNew = <List extends readonly unknown[]>(old: List, next: List): List =>
  old.length === next.length && next.every((entry, index) => entry === old[index]) ? old : next
