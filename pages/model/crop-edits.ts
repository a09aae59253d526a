// Cutting a picture: side by side from the settings, or with the pointer on the picture itself.
import { boxSides, type BoxSide } from './dragged-box'
import type { CropRegion } from './framing'

export const LEAST_CROP = 0.05

/** What a crop cuts off each side, in whole percent. */
export const cropInsets = ({ x, y, width, height }: CropRegion): Record<BoxSide, number> => ({
  top: Math.round(100 * y),
  bottom: Math.round(100 * (1 - y - height)),
  left: Math.round(100 * x),
  right: Math.round(100 * (1 - x - width)),
})

export function isCropped(crop: CropRegion): boolean {
  const insets = cropInsets(crop)
  return boxSides.some((side) => insets[side] > 0)
}

/** Moves one edge. The opposite one stays until too little would be left between them. */
function insetEdge(start: number, length: number, inset: number, isStart: boolean): [start: number, length: number] {
  if (!isStart) return [start, Math.max(LEAST_CROP, 1 - start - inset)]
  return [inset, Math.max(LEAST_CROP, length - (inset - start))]
}

export function cropSide(crop: CropRegion, side: BoxSide, insetPercent: number): CropRegion {
  const inset = insetPercent / 100
  if (side === 'top' || side === 'bottom') {
    const [y, height] = insetEdge(crop.y, crop.height, inset, side === 'top')
    return { ...crop, y, height }
  }
  const [x, width] = insetEdge(crop.x, crop.width, inset, side === 'left')
  return { ...crop, x, width }
}
