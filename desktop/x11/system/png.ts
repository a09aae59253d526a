import { readFileSync } from 'node:fs'
import { PNG } from 'pngjs'
import type { Size } from '../../desktop'

export interface Picture extends Size {
  /** Four bytes a pixel: red, green, blue, alpha. */
  pixels: Uint8Array
}

export function readPng(path: string): Picture {
  const { width, height, data } = PNG.sync.read(readFileSync(path))
  return { width, height, pixels: data }
}

const [rgb, rgba] = [2, 6] as const

/** From the X server's pixels, which are stored blue, green, red, alpha. Without alpha the picture is opaque. */
export function pngDataUrl(pixels: Buffer, width: number, height: number, hasAlpha: boolean): string {
  const picture = new PNG({ width, height })
  for (let at = 0; at < width * height * 4; at += 4) {
    picture.data[at] = pixels[at + 2]
    picture.data[at + 1] = pixels[at + 1]
    picture.data[at + 2] = pixels[at]
    picture.data[at + 3] = hasAlpha ? pixels[at + 3] : 255
  }
  // Quick rather than small: these pictures go to a page and are forgotten.
  const png = PNG.sync.write(picture, { colorType: hasAlpha ? rgba : rgb, filterType: 0, deflateLevel: 3 })
  return `data:image/png;base64,${png.toString('base64')}`
}

/** Fits the picture into a square; each new pixel is the mean of all that it covers, weighted by their alpha. */
export function scalePicture(picture: Picture, edge: number): Picture {
  const scale = Math.max(picture.width, picture.height) / edge
  const left = (edge - picture.width / scale) / 2
  const top = (edge - picture.height / scale) / 2
  const pixels = new Uint8Array(edge * edge * 4)
  for (let y = 0; y < edge; y++) {
    const rows = coverage((y - top) * scale, (y - top + 1) * scale, picture.height)
    for (let x = 0; x < edge; x++) {
      const columns = coverage((x - left) * scale, (x - left + 1) * scale, picture.width)
      let red = 0, green = 0, blue = 0, alpha = 0
      for (const [row, heightShare] of rows) {
        for (const [column, widthShare] of columns) {
          const from = (row * picture.width + column) * 4
          const weight = heightShare * widthShare * picture.pixels[from + 3]
          red += picture.pixels[from] * weight
          green += picture.pixels[from + 1] * weight
          blue += picture.pixels[from + 2] * weight
          alpha += weight
        }
      }
      if (alpha === 0) continue
      pixels.set([red / alpha, green / alpha, blue / alpha, alpha / (scale * scale)].map(Math.round), (y * edge + x) * 4)
    }
  }
  return { width: edge, height: edge, pixels }
}

/** The source lines between two places, each with its covered share. */
function coverage(from: number, to: number, limit: number): [line: number, share: number][] {
  const lines: [number, number][] = []
  for (let line = Math.max(0, Math.floor(from)); line < Math.min(limit, to); line++) {
    const share = Math.min(to, line + 1) - Math.max(from, line)
    if (share > 0) lines.push([line, share])
  }
  return lines
}
