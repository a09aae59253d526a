// Pictures travel inside a report as data URLs, so the length of their text is what counts.

import { readAsDataUrl } from '../shell/read-as-data-url'

const MOST_CHARACTERS = 1_800_000
const JPEG_QUALITIES = [0.92, 0.85, 0.75]
const SMALLER = 0.7
const SIZES = 4

const isJpeg = (dataUrl: string) => dataUrl.startsWith('data:image/jpeg')

/** The canvas as a JPEG data URL, made smaller until its text fits, as far as that goes. Empty when it has nothing to encode. */
export function compressScreenshot(canvas: HTMLCanvasElement, mostCharacters = MOST_CHARACTERS): string {
  let last = ''
  let current: HTMLCanvasElement | null = canvas
  for (let size = 1; current; current = size++ < SIZES ? downscaleCanvas(current, SMALLER) : null) {
    for (const quality of JPEG_QUALITIES) {
      const dataUrl = current.toDataURL('image/jpeg', quality)
      // It is too large for a JPEG.
      if (!isJpeg(dataUrl)) break
      last = dataUrl
      if (dataUrl.length <= mostCharacters) return dataUrl
    }
  }
  return last
}

export const downscaleCanvas = (canvas: HTMLCanvasElement, factor: number) => paint(canvas, canvas.width * factor, canvas.height * factor)

/** A canvas with the picture on white, of its size or, where no canvas is that large, of the next that there is. */
export function canvasOf(picture: CanvasImageSource, width: number, height: number): HTMLCanvasElement | null {
  for (let size = 0; size < SIZES; size++) {
    const canvas = paint(picture, width * SMALLER ** size, height * SMALLER ** size)
    // One that is too large takes every stroke and holds none.
    if (canvas?.getContext('2d')!.getImageData(0, 0, 1, 1).data[3]) return canvas
  }
  return null
}

function paint(picture: CanvasImageSource, width: number, height: number): HTMLCanvasElement | null {
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  const context = canvas.getContext('2d')
  if (!context) return null
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  return canvas
}

/** A picture's file as a data URL, a smaller JPEG where it is too long. Rejects when the file cannot be read. */
export async function compressImageFile(file: Blob, mostCharacters = MOST_CHARACTERS): Promise<string> {
  const length = 4 * Math.ceil(file.size / 3) + 64
  if (length > mostCharacters) {
    const smaller = await recompress(file, mostCharacters).catch(() => '')
    if (smaller && smaller.length < length) return smaller
  }
  return readAsDataUrl(file)
}

async function recompress(file: Blob, mostCharacters: number): Promise<string> {
  const bitmap = await createImageBitmap(file)
  try {
    const canvas = canvasOf(bitmap, bitmap.width, bitmap.height)
    return canvas ? compressScreenshot(canvas, mostCharacters) : ''
  } finally {
    bitmap.close()
  }
}

/** The text in a data URL; null when there is none. */
export function decodeDataUrlText(dataUrl: string): string | null {
  const comma = dataUrl.indexOf(',')
  if (!dataUrl.startsWith('data:') || comma < 0) return null
  const payload = dataUrl.slice(comma + 1)
  try {
    if (!dataUrl.slice(0, comma).endsWith(';base64')) return decodeURIComponent(payload)
    return new TextDecoder().decode(Uint8Array.from(atob(payload), (byte) => byte.charCodeAt(0)))
  } catch {
    return null
  }
}
