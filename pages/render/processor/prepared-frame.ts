import type { CursorLayer } from '../scene/cursor-motion'
import type { BackgroundLayer, StillLayer } from '../scene/layers'
import type { Rect, Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'

/** Something of a scene that only a page can paint: it is painted there once and handed over. */
export interface ScenePicture extends Size {
  key: string
  /** Whether anything shines through. */
  isOpaque?: boolean
  /** The point by which a cursor is placed, as fractions. */
  anchor?: { x: number; y: number }
  /** RGBA as `getImageData` has it. */
  pixels: Uint8ClampedArray<ArrayBuffer>
}

/** Something that is drawn anew for each frame, where it lies on the canvas. */
export interface DrawnOver extends Rect {
  /** RGBA as `getImageData` has it. */
  pixels: Uint8ClampedArray<ArrayBuffer>
}

/** A frame on its way to a painter, with the pictures that the painter does not have yet. Can be posted to a worker. */
export interface PreparedFrame {
  frame: SceneFrame
  fresh: ScenePicture[]
  /** Keys of pictures that are no longer needed. */
  gone: string[]
}

/** What can be moved to a worker in place of being copied. */
export const transferOf = ({ fresh }: PreparedFrame): Transferable[] => fresh.map(({ pixels }) => pixels.buffer)

export const backgroundKey = ({ wallpaper }: BackgroundLayer) => `background ${wallpaper}`
export const stillKey = ({ key }: StillLayer, lengthFactor: number) => `still ${lengthFactor} ${key}`
/** A cursor's picture, and its soft shadow by itself. */
export const cursorKey = ({ style, shape }: Pick<CursorLayer, 'style' | 'shape'>) => `cursor ${style} ${shape}`
export const cursorShadowKey = (cursor: Pick<CursorLayer, 'style' | 'shape'>) => `shadow of ${cursorKey(cursor)}`
export const deviceFrameKey = 'device-frame'
