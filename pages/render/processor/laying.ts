import type { PlacedPicture } from '../scene/layers'
import type { Rect } from '../scene/layout'
import { LARGEST_STEP, type PictureKernels } from './kernels'
import type { Plane, PlanePicture } from './plane-picture'

/** What is drawn on: a picture, and how far the canvas's corner lies inside it, in whole pairs of pixels. */
export interface Target {
  picture: PlanePicture
  x: number
  y: number
}

/** Turned pictures take one sample for each pixel. */
const LARGEST_TURNED_STEP = 1.5

const whole = { x: 0, y: 0, width: 1, height: 1 }
const moved = <Box extends Rect>(box: Box, { x, y }: Target): Box => ({ ...box, x: box.x + x, y: box.y + y })

/** The samples of a plane whose middle lies in a box, or also those that it touches. */
function samplesIn({ unit, width, height }: Plane, box: Rect, margin = 0) {
  const side = (at: number, limit: number) => Math.min(limit, Math.max(0, Math.ceil(at / unit - 0.5)))
  return {
    x: side(box.x - margin, width),
    y: side(box.y - margin, height),
    endX: side(box.x + box.width + margin, width),
    endY: side(box.y + box.height + margin, height),
  }
}

interface Placing {
  /** Where the whole source lies on the plane's picture. */
  picture: Rect
  /** The part of it that may show, as fractions. */
  shown?: Rect
  /** The upright line about which it is turned left to right. */
  mirrorX?: number | null
  /** What is drawn of it, and how far beyond that. */
  within: Rect
  margin?: number
}

/** Tells the kernels where a source lies on a plane; null when none of it does. */
function place(kernels: PictureKernels, target: Plane, source: Plane, { picture, shown = whole, mirrorX = null, within, margin }: Placing) {
  const on = samplesIn(target, within, margin)
  if (on.endX <= on.x || on.endY <= on.y) return null
  const axis = (start: number, length: number, samples: number, last: number, from: number, share: number, mirror: number | null) => {
    const step = (samples * target.unit) / length
    // From the middle of the plane's first sample to the middle of one in the source.
    const first = mirror === null ? target.unit / 2 - start : 2 * mirror - target.unit / 2 - start
    // Half a source pixel inside the crop, or its neighbours would shine in at the rim.
    const inset = 0.5 / source.unit
    const low = Math.max(0, from * samples + inset - 0.5)
    return {
      start: (first / length) * samples - 0.5,
      step: mirror === null ? step : -step,
      low,
      high: Math.max(low, Math.min(last, (from + share) * samples - inset - 0.5)),
    }
  }
  const across = axis(picture.x, picture.width, source.span.width, source.width - 1, shown.x, shown.width, mirrorX)
  const down = axis(picture.y, picture.height, source.span.height, source.height - 1, shown.y, shown.height, null)
  kernels.place(on.x, on.endX, across.start, across.step, across.low, across.high, down.start, down.step, down.low, down.high)
  return on
}

/** Draws a film's picture within its outline. One that can be seen through goes on an empty picture first. */
export function layFilm(kernels: PictureKernels, on: Target, film: PlanePicture, placed: PlacedPicture, { isMirrored = false } = {}): void {
  const outline = moved(placed.outline, on)
  const picture = moved(placed.picture, on)
  const radius = Math.min(outline.radius, outline.width / 2, outline.height / 2)
  const mirrorX = isMirrored ? outline.x + outline.width / 2 : null
  const source = film.reduced(picture.width, LARGEST_STEP)
  const lay = (target: Plane | null, from: Plane, isSolid = false) => {
    const rows = target && place(kernels, target, from, { picture, shown: placed.shown, mirrorX, within: outline, margin: target.unit })
    if (!rows) return
    const { unit } = target
    const layRows = (y: number, endY: number, radius: number) => kernels.layPicture(
      isSolid ? 0 : from.place, from.stride, target.place, target.stride, y, endY,
      outline.x / unit, outline.y / unit, outline.width / unit, outline.height / unit, radius / unit,
    )
    const middle = placed.isSquareAbove ? Math.min(rows.endY, Math.max(rows.y, Math.round((outline.y + outline.height / 2) / unit))) : rows.y
    layRows(rows.y, middle, 0)
    layRows(middle, rows.endY, radius)
  }
  lay(on.picture.luma, source.luma)
  lay(on.picture.u, source.u)
  lay(on.picture.v, source.v)
  lay(on.picture.alpha, source.alpha ?? source.luma, !source.alpha)
  lay(on.picture.halfAlpha, source.halfAlpha ?? source.u, !source.halfAlpha)
}

/** Each plane that is drawn on, with what is drawn there and the alpha for it. */
const overlaid = (on: PlanePicture, { luma, u, v, alpha, halfAlpha }: PlanePicture) =>
  ([[on.luma, luma, alpha], [on.u, u, halfAlpha], [on.v, v, halfAlpha], [on.alpha, alpha, alpha], [on.halfAlpha, halfAlpha, halfAlpha]] as const).filter(
    (entry): entry is [Plane, Plane, Plane] => entry[0] !== null,
  )

/** Draws a part of a picture that nothing shines through, stretched to its box. */
export function layWhole(kernels: PictureKernels, on: Target, source: PlanePicture, box: Rect, part: Rect): void {
  layFilm(kernels, on, source, { outline: { ...part, radius: 0 }, picture: box, shown: whole })
}

/** Lays a picture that can be seen through over others, stretched to its box; all of it, or a part. */
export function layOver(kernels: PictureKernels, on: Target, original: PlanePicture, box: Rect, opacity = 1, part = box): void {
  const picture = moved(box, on)
  const within = moved(part, on)
  const source = original.reduced(picture.width, LARGEST_STEP)
  for (const [target, from, alpha] of overlaid(on.picture, source)) {
    const rows = place(kernels, target, from, { picture, within })
    if (rows) kernels.layOver(from.place, alpha.place, from.stride, target.place, target.stride, rows.y, rows.endY, Math.round(opacity * 255))
  }
}

/** What a box takes up once it is turned about a point. */
export function turnedBox(box: Rect, about: { x: number; y: number }, angle: number): Rect {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const sides = (along: number, across: number) => {
    const ends = [box.x, box.x + box.width].flatMap((x) => [box.y, box.y + box.height].map((y) => (x - about.x) * along + (y - about.y) * across))
    return { start: Math.min(...ends), length: Math.max(...ends) - Math.min(...ends) }
  }
  const [x, y] = [sides(cos, -sin), sides(sin, cos)]
  return { x: about.x + x.start, y: about.y + y.start, width: x.length, height: y.length }
}

/** As `layOver`, turned about a point of the box. */
export function layTurned(kernels: PictureKernels, on: Target, original: PlanePicture, box: Rect, about: { x: number; y: number }, angle: number, opacity: number): void {
  if (angle === 0) return layOver(kernels, on, original, box, opacity)
  const source = original.reduced(box.width, LARGEST_TURNED_STEP)
  const centre = { x: about.x + on.x, y: about.y + on.y }
  const within = moved(turnedBox(box, about, angle), on)
  for (const [target, from, alpha] of overlaid(on.picture, source)) {
    const rows = samplesIn(target, within)
    const scale = from.span.width / box.width
    const [stepX, stepY] = [Math.cos(angle) * scale * target.unit, -Math.sin(angle) * scale * target.unit]
    // The place in the source of the plane's first sample.
    const [dx, dy] = [0.5 - centre.x / target.unit, 0.5 - centre.y / target.unit]
    const startX = (about.x - box.x) * scale - 0.5 + dx * stepX - dy * stepY
    const startY = (about.y - box.y) * scale - 0.5 + dx * stepY + dy * stepX
    kernels.layTurned(
      from.place, alpha.place, from.stride, from.width, from.height, target.place, target.stride,
      rows.x, rows.endX, rows.y, rows.endY, startX, startY, stepX, stepY, opacity,
    )
  }
}

/** The values of one colour in the planes of a picture; where it can be seen through, alpha counts as a plane. */
const coloured = (on: PlanePicture, [luma, u, v]: readonly number[]) =>
  ([[on.luma, luma], [on.u, u], [on.v, v], [on.alpha, 255], [on.halfAlpha, 255]] as const).filter((entry): entry is [Plane, number] => entry[0] !== null)

/** Darkens what a shadow falls on, except where something covers it anyway. */
export function layShadow(kernels: PictureKernels, on: Target, original: PlanePicture, box: Rect, black: readonly number[], covered: Rect | null): void {
  const picture = moved(box, on)
  const source = original.reduced(picture.width, LARGEST_STEP)
  const parts = around(picture, covered && onPairs(moved(covered, on)))
  for (const [target, value] of coloured(on.picture, black)) {
    const alpha = (target.unit === 1 ? source.alpha : source.halfAlpha)!
    for (const within of parts) {
      const rows = place(kernels, target, alpha, { picture, within })
      if (rows) kernels.layColor(Math.round(value), alpha.place, alpha.stride, target.place, target.stride, rows.y, rows.endY, 255)
    }
  }
}

/** The largest box within another that begins and ends between pairs of pixels. */
export function onPairs({ x, y, width, height }: Rect): Rect | null {
  const left = Math.ceil(x / 2) * 2
  const top = Math.ceil(y / 2) * 2
  const across = Math.floor((x + width) / 2) * 2 - left
  const down = Math.floor((y + height) / 2) * 2 - top
  return across > 0 && down > 0 ? { x: left, y: top, width: across, height: down } : null
}

/** A box without its middle, which lies between pairs of pixels: up to four parts. */
export function around(box: Rect, middle: Rect | null): Rect[] {
  const left = Math.max(box.x, middle?.x ?? 0)
  const top = Math.max(box.y, middle?.y ?? 0)
  const [right, bottom] = [box.x + box.width, box.y + box.height]
  const endX = middle ? Math.min(right, middle.x + middle.width) : 0
  const endY = middle ? Math.min(bottom, middle.y + middle.height) : 0
  if (!middle || endX <= left || endY <= top) return [box]
  const parts = [
    { ...box, height: top - box.y },
    { ...box, y: endY, height: bottom - endY },
    { x: box.x, y: top, width: left - box.x, height: endY - top },
    { x: endX, y: top, width: right - endX, height: endY - top },
  ]
  return parts.filter(({ width, height }) => width > 0 && height > 0)
}

export interface Ring {
  x: number
  y: number
  radius: number
  /** Null for a disc. */
  strokeWidth: number | null
}

export function ringBox({ x, y, radius, strokeWidth }: Ring): Rect {
  const outer = radius + (strokeWidth ?? 0) / 2
  return { x: x - outer, y: y - outer, width: 2 * outer, height: 2 * outer }
}

export function layRing(kernels: PictureKernels, on: Target, ring: Ring, color: readonly number[], alpha: number): void {
  const { x, y, radius, strokeWidth } = ring
  const inner = strokeWidth === null ? -1 : Math.max(0, radius - strokeWidth / 2)
  const box = moved(ringBox(ring), on)
  for (const [target, value] of coloured(on.picture, color)) {
    const { unit } = target
    const rows = samplesIn(target, box, unit)
    kernels.layRing(
      target.place, target.stride, rows.x, rows.endX, rows.y, rows.endY,
      (x + on.x) / unit, (y + on.y) / unit, inner < 0 ? inner : inner / unit, (radius + (strokeWidth ?? 0) / 2) / unit, value, alpha,
    )
  }
}
