/*
 * Finds the export size that this machine can encode. The wanted size is made even and probed as
 * it is; if no encoder takes it, a binary search goes through scales of a thousandth each. Answers
 * are kept per size and frame rate for as long as the module lives.
 */
import type { Size } from '../render/scene/layout'
import { defaultH264Codec, evenFloorSize, probeEncoderPath, type EncoderPath } from './encoder-path'
import { scaledEvenSize, sourceBitrateTier } from './output-size'

export interface SupportedExportSize extends Size {
  /** Smaller than wanted, because no encoder takes more. */
  capped: boolean
  encoderPath: EncoderPath
}

/**
 * Holds promises, not results, so that calls made at the same time share one search. A null is
 * kept too, and later calls then throw without probing again.
 */
const known = new Map<string, Promise<SupportedExportSize | null>>()

/** The largest size up to the wanted one that this machine's H.264 encoders take. */
export async function findSupportedExportSize(wanted: Size, frameRate: number): Promise<SupportedExportSize> {
  const full = { width: evenFloorSize(wanted.width), height: evenFloorSize(wanted.height) }
  const key = [full.width, full.height, frameRate].join(':')
  const search = known.get(key) ?? largestSupported(full, frameRate)
  known.set(key, search)
  const found = await search
  if (found) return found
  throw new Error(
    `Video encoding not supported on this system. Tried codec ${defaultH264Codec} at ${frameRate} FPS up to ${full.width}x${full.height}.`,
  )
}

async function largestSupported(full: Size, frameRate: number): Promise<SupportedExportSize | null> {
  const probe = async (size: Size): Promise<SupportedExportSize | null> => {
    // The bitrate belongs to the size being tried, not to the wanted one.
    const encoderPath = await probeEncoderPath({ ...size, frameRate, bitrate: sourceBitrateTier(size.width * size.height) })
    return encoderPath && { ...size, capped: size.width !== full.width || size.height !== full.height, encoderPath }
  }
  let best = await probe(full)
  // If the full size works, low starts above high and the loop is skipped.
  let [low, high] = best ? [1, 0] : [1, 1000]
  // Takes about ten probes, and relies on smaller sizes working wherever a larger one does.
  while (low <= high) {
    // The first try is 500, half the width and half the height. A hit raises the lower end to 501,
    // a miss lowers the upper end to 499.
    const middle = Math.floor((low + high) / 2)
    const found = await probe(scaledEvenSize(full, middle / 1000))
    if (found) {
      best = found
      low = middle + 1
    } else {
      high = middle - 1
    }
  }
  return best
}
