// Where windows stand and how large they are: plain rules over the displays' work areas.

import type { HudShape } from '../../bridge/records'
import type { Point, Rectangle, Size } from '../../desktop/desktop'

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high))

export function homeSize(workArea: Size): Size {
  return {
    width: Math.max(720, Math.min(1040, Math.round(workArea.width * 0.7))),
    height: Math.max(480, Math.min(720, Math.round(workArea.height * 0.78))),
  }
}

/** In the middle of the work area. */
export function centred(size: Size, workArea: Rectangle): Rectangle {
  return {
    x: workArea.x + Math.floor((workArea.width - size.width) / 2),
    y: workArea.y + Math.floor((workArea.height - size.height) / 2),
    ...size,
  }
}

/** Keeps the whole rectangle inside the area; one that is larger keeps its top left inside. */
function moveInside(place: Rectangle, area: Rectangle): Rectangle {
  return {
    ...place,
    x: clamp(place.x, area.x, Math.max(area.x, area.x + area.width - place.width)),
    y: clamp(place.y, area.y, Math.max(area.y, area.y + area.height - place.height)),
  }
}

export function contains(area: Rectangle, point: Point): boolean {
  return point.x >= area.x && point.x < area.x + area.width && point.y >= area.y && point.y < area.y + area.height
}

const BAR_ABOVE_BOTTOM = 20

/** Where the recording bar's anchor stands until the user moves the bar: bottom centre. */
export function firstBarAnchor(workArea: Rectangle): Point {
  return { x: workArea.x + Math.round(workArea.width / 2), y: workArea.y + workArea.height - BAR_ABOVE_BOTTOM }
}

/**
 * The recording bar's window for what its page shows, with the page's anchor at a point of the screen. What is seen of
 * it stays inside the work area; the rest, which is cut away, may lie outside.
 */
export function barPlace(shape: HudShape, anchorOnScreen: Point, workArea: Rectangle): Rectangle {
  const place = {
    x: Math.round(anchorOnScreen.x - shape.anchor.x),
    y: Math.round(anchorOnScreen.y - shape.anchor.y),
    width: Math.ceil(shape.width),
    height: Math.ceil(shape.height),
  }
  const seen = seenOf(shape)
  const inside = moveInside({ ...seen, x: place.x + seen.x, y: place.y + seen.y }, workArea)
  return { ...place, x: inside.x - seen.x, y: inside.y - seen.y }
}

/** The part of the bar's window that is not cut away. */
export function seenOf({ width, height, outline: pieces }: HudShape): Rectangle {
  if (pieces.length === 0) return { x: 0, y: 0, width: Math.ceil(width), height: Math.ceil(height) }
  const x = Math.min(...pieces.map((piece) => piece.x))
  const y = Math.min(...pieces.map((piece) => piece.y))
  const right = Math.max(...pieces.map((piece) => piece.x + piece.width))
  const bottom = Math.max(...pieces.map((piece) => piece.y + piece.height))
  return { x, y, width: right - x, height: bottom - y }
}

const TOAST_SIZE = { width: 456, height: 252 }
const TOAST_ABOVE_BAR = 18
const TOAST_BELOW_TOP = 16

/** Above the recording bar, else at the top of the primary display; never above the work area. */
export function toastPlace(bar: Rectangle | null, workArea: Rectangle): Rectangle {
  const top = workArea.y + TOAST_BELOW_TOP
  const { x, width } = bar ?? workArea
  return {
    x: Math.round(x + (width - TOAST_SIZE.width) / 2),
    y: bar ? Math.max(top, bar.y - TOAST_SIZE.height - TOAST_ABOVE_BAR) : top,
    ...TOAST_SIZE,
  }
}
