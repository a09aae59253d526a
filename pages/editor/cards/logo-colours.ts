// What the studio says of a logo, from its pixels.

import { loadCardLogo } from '../../cards/card-logo'

/** The logo's pixels at a small size, red, green, blue and alpha of each; null when it cannot be read. */
async function logoPixels(logoDataUrl: string, size: number): Promise<Uint8ClampedArray | null> {
  const logo = await loadCardLogo(logoDataUrl)
  if (!logo) return null
  const context = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true })!
  context.drawImage(logo, 0, 0, size, size)
  logo.close()
  return context.getImageData(0, 0, size, size).data
}

/** Whether the logo brings a box of its own: nothing shows through at its corners, or anywhere. */
export async function detectSolidLogoBackground(logoDataUrl: string): Promise<boolean> {
  const size = 64
  const pixels = await logoPixels(logoDataUrl, size)
  if (!pixels) return false
  const alphaAt = (x: number, y: number) => pixels[(y * size + x) * 4 + 3]!
  const [near, far] = [1, size - 2]
  const hasSolidCorners = [[near, near], [far, near], [near, far], [far, far]].every(([x, y]) => alphaAt(x!, y!) >= 250)
  return hasSolidCorners || !pixels.some((value, index) => index % 4 === 3 && value < 10)
}

/** The mean of what is neither clear nor nearly white, as #rrggbb; null when nothing else is there. */
export async function sampleLogoDominantColor(logoDataUrl: string): Promise<string | null> {
  const pixels = await logoPixels(logoDataUrl, 32)
  if (!pixels) return null
  const sum = [0, 0, 0]
  let count = 0
  for (let at = 0; at < pixels.length; at += 4) {
    const color = [...pixels.subarray(at, at + 3)]
    if (pixels[at + 3]! < 20 || color.every((channel) => channel > 235)) continue
    color.forEach((channel, index) => (sum[index]! += channel))
    count += 1
  }
  return count === 0 ? null : `#${sum.map((channel) => Math.round(channel / count).toString(16).padStart(2, '0')).join('')}`
}
