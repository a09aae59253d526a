/*
 * Turns a crop given in fractions of the picture into a rectangle of source pixels, and tells
 * whether a crop leaves the picture whole. The fractions are normalized first and then limited
 * again in pixels, against the real size.
 */
import type { CropRegion } from '../../model/framing'
import { defaultCropRegion, normalizeCropRegion } from '../../model/framing'
import { clampRange } from '../../model/values'

export const cropOrWhole = (crop?: CropRegion | null): CropRegion => crop ?? defaultCropRegion

/** Nothing of the picture is cut away, however its fractions were rounded. */
export const isWholeCrop = ({ x, y, width, height }: CropRegion): boolean => [x, y, 1 - width, 1 - height].every((cut) => Math.abs(cut) <= 1e-4)

export interface SourceRect {
  sx: number
  sy: number
  sw: number
  sh: number
}

/** The crop in source pixels, not rounded. */
export function cropRegionToSourceRect(
  crop: Partial<CropRegion> | null | undefined,
  sourceWidth: number,
  sourceHeight: number,
): SourceRect {
  const { x, y, width, height } = normalizeCropRegion(crop)
  const fullWidth = Math.max(1, sourceWidth)
  const fullHeight = Math.max(1, sourceHeight)
  // Stopping one pixel before the edge leaves room for the smallest size: at a width of 100, sx is
  // at most 99 and sw then 1.
  const sx = clampRange(x * fullWidth, 0, fullWidth - 1)
  const sy = clampRange(y * fullHeight, 0, fullHeight - 1)
  return {
    sx,
    sy,
    sw: clampRange(width * fullWidth, 1, fullWidth - sx),
    sh: clampRange(height * fullHeight, 1, fullHeight - sy),
  }
}
