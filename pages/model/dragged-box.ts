import { frozen } from './frozen'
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

export const wholeBox: Box = frozen({ x: 0, y: 0, width: 1, height: 1 })

/** What two boxes have in common; null when they lie apart. */
export function commonBox(one: Box, other: Box): Box | null {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)]
  const width = Math.min(one.x + one.width, other.x + other.width) - x
  const height = Math.min(one.y + one.height, other.y + other.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

/** The smallest box that holds both. */
export function boxAround(one: Box, other: Box): Box {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)]
  return { x, y, width: Math.max(one.x + one.width, other.x + other.width) - x, height: Math.max(one.y + one.height, other.y + other.height) - y }
}

/** A box whose held sides lie where those of another one do. */
export function withSidesOf(box: Box, handle: BoxHandle, other: Box): Box {
  const side = (name: BoxSide, at: (box: Box) => number) => at(handle.includes(name) ? other : box)
  const [x, y] = [side('left', (each) => each.x), side('top', (each) => each.y)]
  return { x, y, width: side('right', (each) => each.x + each.width) - x, height: side('bottom', (each) => each.y + each.height) - y }
}

function drag([start, length]: Side, by: number, least: number, movesStart: boolean, movesEnd: boolean, [from, room]: Side): Side {
  const [end, to] = [start + length, from + room]
  if (movesStart && movesEnd) return [clampRange(start + by, from, Math.max(from, to - length)), length]
  if (movesEnd) return [start, clampRange(end + by, Math.min(to, start + least), to) - start]
  if (!movesStart) return [start, length]
  const moved = clampRange(start + by, from, Math.max(from, end - least))
  return [moved, end - moved]
}

type Side = readonly [start: number, length: number]

/** The box after a handle has been dragged. It stays within its room, and what the handle doesn't hold stays where it is. */
export function dragBox(box: Box, handle: BoxHandle, by: { x: number; y: number }, least: number, room = wholeBox): Box {
  const holds = (side: BoxSide) => handle.length === 0 || handle.includes(side)
  const [x, width] = drag([box.x, box.width], by.x, least, holds('left'), holds('right'), [room.x, room.width])
  const [y, height] = drag([box.y, box.height], by.y, least, holds('top'), holds('bottom'), [room.y, room.height])
  return { x, y, width, height }
}
