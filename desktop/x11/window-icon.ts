import { readPng, scalePicture } from './system/png'

export interface IconPicture { width: number; height: number; argb: number[] }

const edges = [16, 32, 48, 128]
const largest = 128
const known = new Map<string, IconPicture[]>()

/** The sizes that title bars, switchers and taskbars ask for. */
export function windowIcon(path: string): IconPicture[] {
  const ready = known.get(path)
  if (ready) return ready
  // The smaller sizes come from the largest: going through the whole picture for each takes a third of a second.
  const picture = scalePicture(readPng(path), largest)
  const icons = edges.map((edge) => {
    const { pixels } = scalePicture(picture, edge)
    const argb = Array.from({ length: edge * edge }, (_, index) => {
      const at = index * 4
      return (pixels[at + 3] << 24 | pixels[at] << 16 | pixels[at + 1] << 8 | pixels[at + 2]) >>> 0
    })
    return { width: edge, height: edge, argb }
  })
  known.set(path, icons)
  return icons
}
