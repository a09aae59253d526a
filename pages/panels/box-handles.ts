import type { Box, BoxHandle } from '../model/dragged-box'

/** The corners by which a box over a picture is resized, each with its place on the box and the pointer's shape there. */
export const cornerHandles: readonly (readonly [BoxHandle, look: string])[] = [
  [['top', 'left'], '-top-1.5 -left-1.5 cursor-nwse-resize'],
  [['top', 'right'], '-top-1.5 -right-1.5 cursor-nesw-resize'],
  [['bottom', 'right'], '-right-1.5 -bottom-1.5 cursor-nwse-resize'],
  [['bottom', 'left'], '-bottom-1.5 -left-1.5 cursor-nesw-resize'],
]

/** Lays an element over a part of a picture. */
export const placeOf = ({ x, y, width, height }: Box) => ({ left: `${x * 100}%`, top: `${y * 100}%`, width: `${width * 100}%`, height: `${height * 100}%` })
