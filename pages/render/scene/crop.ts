import type { AspectRatio, CropRegion } from '../../model/framing'
import { aspectRatioToNumber, defaultCropRegion, normalizeCropRegion } from '../../model/framing'
import { clampRange } from '../../model/values'
import type { Size } from './layout'

export const cropOrWhole = (crop?: CropRegion | null): CropRegion => crop ?? defaultCropRegion

/** Nothing of the picture is cut away, however its fractions were rounded. */
export const isWholeCrop = ({ x, y, width, height }: CropRegion): boolean => [x, y, 1 - width, 1 - height].every((cut) => Math.abs(cut) <= 1e-4)

/** The recording's width by its height, as far as it is shown. */
export const croppedRatio = ({ width, height }: Size, { cropRegion }: { cropRegion: CropRegion }): number | undefined =>
  height > 0 ? (width * cropRegion.width) / (height * cropRegion.height) : undefined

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

/** The finished picture's width by its height, to which its canvases are rounded. */
export const filmShape = (video: Size, project: { aspectRatio: AspectRatio; cropRegion: CropRegion }): number =>
  aspectRatioToNumber(project.aspectRatio, croppedRatio(video, project))
