import { BYTES_PER_PIXEL } from './opaque-part'
import type { PictureSize } from './window-fit'

/** The commonest colour along a picture's edge, as FFmpeg writes colours. `pixels` is FFmpeg's name for their order. */
export function edgeColour({ data, width, height, pixels }: PictureSize & { data: Buffer; pixels: string }): string {
  const counts = new Map<string, number>()
  const count = (x: number, y: number) => {
    const start = (y * width + x) * BYTES_PER_PIXEL
    const colour = data.toString('hex', start, start + 3)
    counts.set(colour, (counts.get(colour) ?? 0) + 1)
  }
  for (let x = 0; x < width; x++) for (const y of [0, height - 1]) count(x, y)
  for (let y = 1; y < height - 1; y++) for (const x of [0, width - 1]) count(x, y)
  const [[colour]] = [...counts].sort(([, one], [, other]) => other - one)
  return `0x${pixels.startsWith('b') ? colour.match(/../g)!.reverse().join('') : colour}`
}
