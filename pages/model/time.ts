/**
 * The three clocks of a project. A time of one cannot be passed where another is asked for, and a plain number is
 * none of them: state the clock with `sourceMs`, `timelineMs` or `combinedMs`, or convert with the maps of clip-map.
 */
declare const clock: unique symbol

/** Milliseconds from the first frame of the recording's file. */
export type SourceMs = number & { readonly [clock]: 'source' }
/** Milliseconds from the start of the edited video, intro and outro cards left out. */
export type TimelineMs = number & { readonly [clock]: 'timeline' }
/** Milliseconds from the start of the finished video, intro card included. */
export type CombinedMs = number & { readonly [clock]: 'combined' }

export const sourceMs = (ms: number) => ms as SourceMs
export const timelineMs = (ms: number) => ms as TimelineMs
export const combinedMs = (ms: number) => ms as CombinedMs
