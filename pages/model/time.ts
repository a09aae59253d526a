/**
 * The four clocks of a project. A time of one cannot be passed where another is asked for, and a plain number is
 * none of them: state the clock with `sourceMs`, `timelineMs`, `playedMs` or `combinedMs`, or convert with the
 * maps of clip-map.
 */
declare const clock: unique symbol

/** Milliseconds from the first frame of the recording's file. */
export type SourceMs = number & { readonly [clock]: 'source' }
/** Milliseconds from the start of the timeline, intro and outro cards left out. Between clips there may be gaps. */
export type TimelineMs = number & { readonly [clock]: 'timeline' }
/** Milliseconds of the edited video as it plays: the timeline without its gaps. */
export type PlayedMs = number & { readonly [clock]: 'played' }
/** Milliseconds from the start of the timeline with its intro card. */
export type CombinedMs = number & { readonly [clock]: 'combined' }

export const sourceMs = (ms: number) => ms as SourceMs
export const timelineMs = (ms: number) => ms as TimelineMs
export const playedMs = (ms: number) => ms as PlayedMs
export const combinedMs = (ms: number) => ms as CombinedMs
