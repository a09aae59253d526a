import type { PlacedPicture } from '../scene/layers'
import type { Rect } from '../scene/layout'
import type { RoundedRect } from '../scene/rounded-rect'
import { LARGEST_STEP, type PictureKernels } from './kernels'
import type { Plane, PlanePicture } from './plane-picture'

/** What is drawn on. A picture with room around the canvas counts its pixels from the room's corner. */
export interface Target {
  picture: PlanePicture
  room: number
}

const whole = { x: 0, y: 0, width: 1, height: 1 }

/** The samples of a plane that a box touches. */
function touched({ unit, width, height }: Plane, { x, y, width: across, height: down }: Rect) {
  const from = (start: number) => Math.max(0, Math.floor(start / unit - 0.5))
  const to = (end: number, limit: number) => Math.min(limit, Math.ceil(end / unit + 0.5))
  return { x: from(x), y: from(y), endX: to(x + across, width), endY: to(y + down, height) }
}

/** Tells the kernels where a source lies on a plane. False where nothing of it does. */
function place(kernels: PictureKernels, target: Plane, box: Rect, source: Plane, picture: Rect, shown: Rect, mirroredAbout: number | null) {
  const on = touched(target, box)
  if (on.endX <= on.x || on.endY <= on.y) return null
  const { unit } = target
  // From the middle of a pixel on the plane to the middle of one in the source.
  const axis = (start: number, length: number, samples: number, from: number, share: number, mirror: number | null) => {
    const step = (samples * unit) / length
    const at = mirror === null ? unit / 2 - start : 2 * mirror - unit / 2 - start
    // Half a source pixel inside the crop, or its neighbours would shine in at the rim.
    const inset = 0.5 / source.unit
    const low = Math.max(0, from * samples + inset - 0.5)
    return {
      start: (at / length) * samples - 0.5,
      step: mirror === null ? step : -step,
      low,
      high: Math.max(low, Math.min(Math.floor(samples) - 1, (from + share) * samples - inset - 0.5)),
    }
  }
  const across = axis(picture.x, picture.width, source.span.width, shown.x, shown.width, mirroredAbout)
  const down = axis(picture.y, picture.height, source.span.height, shown.y, shown.height, null)
  kernels.place(on.x, on.endX, across.start, across.step, across.low, across.high, down.start, down.step, down.low, down.high)
  return on
}

const moved = <Box extends Rect>(box: Box, { room }: Target): Box => ({ ...box, x: box.x + room, y: box.y + room })

/** Draws a picture that covers what it is laid on, within its outline. */
export function layFilm(kernels: PictureKernels, on: Target, original: PlanePicture, placed: PlacedPicture, { isMirrored = false } = {}): void {
  const outline = moved(placed.outline, on)
  const picture = moved(placed.picture, on)
  const film = original.reduced(picture.width, LARGEST_STEP)
  const radius = Math.min(outline.radius, outline.width / 2, outline.height / 2)
  const mirror = isMirrored ? outline.x + outline.width / 2 : null
  const lay = (target: Plane | null, source: Plane, isAlpha: boolean) => {
    if (!target) return
    const { unit } = target
    const rows = place(kernels, target, outline, source, picture, placed.shown, mirror)
    if (!rows) return
    kernels.layPicture(
      isAlpha ? 0 : source.place, source.stride, target.place, target.stride, rows.y, rows.endY,
      outline.x / unit, outline.y / unit, outline.width / unit, outline.height / unit, radius / unit,
    )
  }
  const { luma, u, v, alpha, halfAlpha } = on.picture
  lay(luma, film.luma, false)
  lay(u, film.u, false)
  lay(v, film.v, false)
  lay(alpha, film.luma, true)
  lay(halfAlpha, film.u, true)
}

/** Stretches a whole picture over a box, without soft edges. */
export const layWhole = (kernels: PictureKernels, on: Target, picture: PlanePicture, box: Rect) =>
  layFilm(kernels, on, picture, { outline: { ...grown(box), radius: 0 }, picture: box, shown: whole })

const grown = ({ x, y, width, height }: Rect): Omit<RoundedRect, 'radius'> => ({ x: x - 1, y: y - 1, width: width + 2, height: height + 2 })
