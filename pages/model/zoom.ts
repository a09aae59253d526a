import { frozen } from './frozen'
import type { Region } from './region'
import { normalizeRegions } from './region'
import type { TimelineMs } from './time'
import { clampRange, finiteOr, oneOfOrDefault, recordOrEmpty } from './values'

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

const clampCoordinate = (value: number) => (Number.isNaN(value) ? 0.5 : clampRange(value, 0, 1) + 0)

export const clampZoomFocus = ({ cx, cy }: ZoomFocus): ZoomFocus => ({ cx: clampCoordinate(cx), cy: clampCoordinate(cy) })

export const normalizeZoomRegions = (stored: unknown) =>
  normalizeRegions<ZoomRegion>(stored, (zoom) => {
    const { cx, cy } = recordOrEmpty(zoom.focus)
    return {
      depth: oneOfOrDefault(zoom.depth, [1, 2, 3, 4, 5, 6] as const, 3),
      focus: clampZoomFocus({ cx: finiteOr(cx, 0.5), cy: finiteOr(cy, 0.5) }),
      mode: oneOfOrDefault(zoom.mode, ['auto', 'manual'] as const, undefined),
    }
  })
