import type { CropRegion } from '../../model/framing'
import { defaultCropRegion } from '../../model/framing'
import { clampRange, finiteOr } from '../../model/values'

export const cropOrWhole = (crop?: CropRegion | null): CropRegion => crop ?? defaultCropRegion

/** A crop that lies within the picture and leaves something of it. */
export function normalizeCropRegion(crop?: Partial<CropRegion> | null): CropRegion {
  const x = clampRange(finiteOr(crop?.x, 0), 0, 0.99)
  const y = clampRange(finiteOr(crop?.y, 0), 0, 0.99)
  return {
    x,
    y,
    width: clampRange(finiteOr(crop?.width, 1), 0.01, 1 - x),
    height: clampRange(finiteOr(crop?.height, 1), 0.01, 1 - y),
  }
}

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
  const sx = clampRange(x * fullWidth, 0, fullWidth - 1)
  const sy = clampRange(y * fullHeight, 0, fullHeight - 1)
  return {
    sx,
    sy,
    sw: clampRange(width * fullWidth, 1, fullWidth - sx),
    sh: clampRange(height * fullHeight, 1, fullHeight - sy),
  }
}
