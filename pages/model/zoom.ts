import { frozen } from './frozen'
import type { Region } from './region'
import type { TimelineMs } from './time'

export type ZoomDepth = 1 | 2 | 3 | 4 | 5 | 6

export const zoomDepthScales: Readonly<Record<ZoomDepth, number>> = frozen({ 1: 1.25, 2: 1.5, 3: 1.8, 4: 2.2, 5: 3.5, 6: 5 })

/** The point to zoom into, as fractions of the shown part of the video. */
export interface ZoomFocus {
  readonly cx: number
  readonly cy: number
}

/** A camera move into part of the picture. Stored in timeline time; painters are handed zooms in source time. */
export interface ZoomRegion<Time extends number = TimelineMs> extends Region<Time> {
  readonly depth: ZoomDepth
  readonly focus: ZoomFocus
  /** "manual" keeps the focus; "auto", or none, lets the camera follow the cursor. */
  readonly mode?: 'auto' | 'manual'
}
