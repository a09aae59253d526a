/*
 * Adds, changes and removes zooms by building a new document through `edit`, leaving the given one
 * as it is. Changes of span, focus, depth and mode run through `changeZooms`, which keeps the very
 * same zoom object where nothing differs. `keepZoomPlaces` stands apart: it recalculates places
 * when the crop changes and returns a plain document instead of an edit.
 */
import type { CursorTelemetrySample } from './cursor'
import { timelineEndMs } from './clip-map'
import type { Edit, EditorDocument } from './editor-document'
import { edit } from './editor-document'
import type { CropRegion } from './framing'
import type { Span } from './region'
import { nextRegionIdNumber, placedSpan } from './region'
import { selectedIds, selectionOf } from './selection'
import { patched } from './values'
import type { ZoomDepth, ZoomFocus, ZoomRegion } from './zoom'
import { clampZoomFocus } from './zoom'
import type { ZoomSuggestions } from './zoom-suggestions'
import { suggestZoomsFromTelemetry } from './zoom-suggestions'

/**
 * The id number is worked out from the zooms passed in, so the list must already hold any zoom
 * added just before.
 */
const newZoom = (zooms: readonly ZoomRegion[], span: Span, depth: ZoomDepth, focus: ZoomFocus): ZoomRegion => ({
  id: `zoom-${nextRegionIdNumber('zoom', zooms.map(({ id }) => id))}`,
  ...placedSpan(span),
  depth,
  focus: clampZoomFocus(focus),
  mode: 'auto',
})

export function addZoom(document: EditorDocument, span: Span): Edit {
  // A zoom added by hand starts at the centre in mode `auto`, which is what `isPlaceless` looks
  // for; `setZoomMode` can then give it a place later.
  const zoom = newZoom(document.zoomRegions, span, 2, { cx: 0.5, cy: 0.5 })
  return {
    document: edit(document, { zoomRegions: [...document.zoomRegions, zoom], selection: selectionOf('zoom', zoom.id) }),
    logged: { action: 'zoom-add', details: { startMs: zoom.startMs, endMs: zoom.endMs } },
  }
}

/** Adds the zooms that the clicks of the recording suggest, beside those that are there. */
export function addSuggestedZooms(
  document: EditorDocument,
  cursorTelemetry: readonly CursorTelemetrySample[],
  durationMs: number,
): Edit & ZoomSuggestions {
  // Existing zooms are passed as reserved spans, so a suggestion that overlaps one is dropped. The
  // end of the timeline comes from the clips and the duration, as the suggestions are in timeline
  // time.
  const result = suggestZoomsFromTelemetry({
    cursorTelemetry,
    clips: document.clipRegions,
    crop: document.cropRegion,
    totalMs: timelineEndMs(document.clipRegions, durationMs),
    reservedSpans: document.zoomRegions,
  })
  // Each step hands the grown list to `newZoom`, so that the next id takes the zooms just added
  // into account. Without suggestions the old list comes back.
  const zoomRegions = result.suggestions.reduce<readonly ZoomRegion[]>(
    (zooms, { focus, ...span }) => [...zooms, newZoom(zooms, span, 1, focus)],
    document.zoomRegions,
  )
  return { ...result, document: edit(document, { zoomRegions }) }
}

/**
 * Ids that match no zoom have no effect. `patched` compares fields by identity, so a change that
 * holds a new object counts as a change even when its numbers are the same.
 */
const changeZooms = (document: EditorDocument, ids: readonly string[], change: (zoom: ZoomRegion) => Partial<ZoomRegion>): Edit => ({
  document: edit(document, { zoomRegions: document.zoomRegions.map((zoom) => (ids.includes(zoom.id) ? patched(zoom, change(zoom)) : zoom)) }),
})

export const setZoomSpan = (document: EditorDocument, id: string, span: Span) => changeZooms(document, [id], () => placedSpan(span))

/**
 * The focus is patched on its own first: equal coordinates give back the old focus object, and so
 * the outer `patched` keeps the old zoom too.
 */
export const setZoomFocus = (document: EditorDocument, id: string, focus: ZoomFocus) =>
  changeZooms(document, [id], (zoom) => ({ focus: patched(zoom.focus, clampZoomFocus(focus)) }))

/**
 * The focus is clamped only when the depth really changes. A zoom that already has this depth
 * stays untouched, even if `keepZoomPlaces` left its focus outside the picture.
 */
const applyZoomDepth = (document: EditorDocument, ids: readonly string[], depth: ZoomDepth) =>
  changeZooms(document, ids, (zoom) => (zoom.depth === depth ? {} : { depth, focus: clampZoomFocus(zoom.focus) }))

export const setZoomDepth = (document: EditorDocument, depth: ZoomDepth) => applyZoomDepth(document, selectedIds(document, 'zoom'), depth)

/**
 * Takes in all zooms whatever the selection is, and is logged even when they had this depth
 * already.
 */
export const setDepthOfAllZooms = (document: EditorDocument, depth: ZoomDepth): Edit => ({
  ...applyZoomDepth(document, document.zoomRegions.map(({ id }) => id), depth),
  logged: { action: 'zoom-depth-all', details: { depth } },
})

/** One that only follows the cursor never had a place of its own. */
const isPlaceless = ({ mode, focus }: ZoomRegion) => mode !== 'manual' && focus.cx === 0.5 && focus.cy === 0.5

/**
 * Another part of the recording is shown: the zooms look where they did. What they look at may be cut off now, and is found
 * again once it is back.
 */
export function keepZoomPlaces(document: EditorDocument, before: CropRegion, after: CropRegion): EditorDocument {
  const zoomRegions = document.zoomRegions.map((zoom) => {
    // A zoom without a place stays at exactly 0.5, since `setZoomMode` recognises it by that
    // number. A manual zoom at the centre does have a place and is moved.
    if (isPlaceless(zoom)) return zoom
    const { cx, cy } = zoom.focus
    // Goes from the old crop to the whole picture and on to the new crop. From the whole picture
    // to its right half, 0.75 becomes (0.75 - 0.5) / 0.5 = 0.5, and 0.25 becomes -0.5. That is not
    // clamped, because the way back needs it: 0.5 - 0.5 * 0.5 = 0.25. The new crop needs a width
    // and height above zero.
    return { ...zoom, focus: { cx: (before.x + cx * before.width - after.x) / after.width, cy: (before.y + cy * before.height - after.y) / after.height } }
  })
  return edit(document, { zoomRegions })
}

/**
 * Whether the selected zooms follow the cursor or keep a place of their own. One that never had a place begins with what it
 * has shown so far.
 */
export const setZoomMode = (document: EditorDocument, mode: NonNullable<ZoomRegion['mode']>, shownBy: (zoom: ZoomRegion) => ZoomFocus) =>
  changeZooms(document, selectedIds(document, 'zoom'), (zoom) => ({ mode, ...(mode === 'manual' && isPlaceless(zoom) && { focus: clampZoomFocus(shownBy(zoom)) }) }))

export function deleteZooms(document: EditorDocument, ids: readonly string[]): Edit {
  const zoomRegions = document.zoomRegions.filter(({ id }) => !ids.includes(id))
  // When no id matches, the same document goes back with nothing logged.
  if (zoomRegions.length === document.zoomRegions.length) return { document }
  return {
    document: edit(document, { zoomRegions }),
    logged: { action: 'zoom-delete', details: ids.length === 1 ? { id: ids[0] } : { ids } },
  }
}
