import { clampRange } from './values'

export const boxSides = ['top', 'bottom', 'left', 'right'] as const
export type BoxSide = (typeof boxSides)[number]

/** What a handle moves. Without any side it is the whole box. */
export type BoxHandle = readonly BoxSide[]

/** In fractions of what it lies in. */
export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

function drag(start: number, length: number, by: number, least: number, movesStart: boolean, movesEnd: boolean): [start: number, length: number] {
  if (movesStart && movesEnd) return [clampRange(start + by, 0, Math.max(0, 1 - length)), length]
  const end = start + length
  if (movesEnd) return [start, clampRange(end + by, Math.min(1, start + least), 1) - start]
  if (!movesStart) return [start, length]
  const moved = clampRange(start + by, 0, Math.max(0, end - least))
  return [moved, end - moved]
}

/** The box after a handle has been dragged. It stays inside, and what the handle doesn't hold stays where it is. */
export function dragBox(box: Box, handle: BoxHandle, by: { x: number; y: number }, least: number): Box {
  const holds = (side: BoxSide) => handle.length === 0 || handle.includes(side)
  const [x, width] = drag(box.x, box.width, by.x, least, holds('left'), holds('right'))
  const [y, height] = drag(box.y, box.height, by.y, least, holds('top'), holds('bottom'))
  return { x, y, width, height }
}
