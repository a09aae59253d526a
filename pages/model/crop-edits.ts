// Cutting a picture: side by side from the settings, or with the pointer on the picture itself.
import type { CropRegion } from './framing'
import { clampRange } from './values'

export const cropSides = ['top', 'bottom', 'left', 'right'] as const
export type CropSide = (typeof cropSides)[number]

const LEAST_CROP = 0.05

/** What a crop cuts off each side, in whole percent. */
export const cropInsets = ({ x, y, width, height }: CropRegion): Record<CropSide, number> => ({
  top: Math.round(100 * y),
  bottom: Math.round(100 * (1 - y - height)),
  left: Math.round(100 * x),
  right: Math.round(100 * (1 - x - width)),
})

export function isCropped(crop: CropRegion): boolean {
  const insets = cropInsets(crop)
  return cropSides.some((side) => insets[side] > 0)
}

/** Moves one edge. The opposite one stays until too little would be left between them. */
function insetEdge(start: number, length: number, inset: number, isStart: boolean): [start: number, length: number] {
  if (!isStart) return [start, Math.max(LEAST_CROP, 1 - start - inset)]
  return [inset, Math.max(LEAST_CROP, length - (inset - start))]
}

export function cropSide(crop: CropRegion, side: CropSide, insetPercent: number): CropRegion {
  const inset = insetPercent / 100
  if (side === 'top' || side === 'bottom') {
    const [y, height] = insetEdge(crop.y, crop.height, inset, side === 'top')
    return { ...crop, y, height }
  }
  const [x, width] = insetEdge(crop.x, crop.width, inset, side === 'left')
  return { ...crop, x, width }
}

/** What a handle moves. Without any side it is the whole area. */
export type CropHandle = readonly CropSide[]

function drag(start: number, length: number, by: number, movesStart: boolean, movesEnd: boolean): [start: number, length: number] {
  if (movesStart && movesEnd) return [clampRange(start + by, 0, 1 - length), length]
  const end = start + length
  if (movesEnd) return [start, clampRange(end + by, Math.min(1, start + LEAST_CROP), 1) - start]
  if (!movesStart) return [start, length]
  const moved = clampRange(start + by, 0, Math.max(0, end - LEAST_CROP))
  return [moved, end - moved]
}

/** The crop after a handle has been dragged by fractions of the picture. What it doesn't hold stays where it is. */
export function dragCrop(crop: CropRegion, handle: CropHandle, by: { x: number; y: number }): CropRegion {
  const holds = (side: CropSide) => handle.length === 0 || handle.includes(side)
  const [x, width] = drag(crop.x, crop.width, by.x, holds('left'), holds('right'))
  const [y, height] = drag(crop.y, crop.height, by.y, holds('top'), holds('bottom'))
  return { x, y, width, height }
}
