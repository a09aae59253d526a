import { BYTES_PER_PIXEL } from './opaque-part'
import type { PictureSize } from './window-fit'

/** GNOME rounds its windows by up to 15 points, which are three times as many pixels on the largest scale. */
export const LARGEST_CORNER = 48

/**
 * Gives what a window's round corners leave free the colour of the window beside it: a film would show black there, also
 * beyond the corners that the editor rounds itself. `opacity` is the least that belongs to the window.
 */
export function fillRoundCorners(picture: Buffer, { width, height }: PictureSize, opacity: number): void {
  const opacityAt = (pixel: number) => picture[pixel * BYTES_PER_PIXEL + 3]
  const reach = Math.min(LARGEST_CORNER, width >> 1, height >> 1)
  const fill = (outermost: number, inwards: 1 | -1) => {
    let steps = 0
    while (steps < reach && opacityAt(outermost + steps * inwards) < opacity) steps++
    // The window's edge is softened.
    while (steps < reach && opacityAt(outermost + (steps + 1) * inwards) > opacityAt(outermost + steps * inwards)) steps++
    if (steps === reach) return
    const colour = picture.readUInt32LE((outermost + steps * inwards) * BYTES_PER_PIXEL)
    for (let step = 0; step < steps; step++) picture.writeUInt32LE(colour, (outermost + step * inwards) * BYTES_PER_PIXEL)
  }
  for (let row = 0; row < reach; row++) {
    for (const y of [row, height - 1 - row]) {
      fill(y * width, 1)
      fill(y * width + width - 1, -1)
    }
  }
}
