// What the mouse does on the whole desktop while a recording runs.

import type { Point, Rectangle } from '../../desktop/desktop'
import type { CursorShape } from '../../pages/model/cursor'

export type MouseButton = 'left' | 'middle' | 'right'

export interface PointerPlace extends Point {
  /** Where the watched window was at that very moment, when the system can tell. */
  window?: Rectangle
  /** What the pointer looks like, where nobody but the desktop's stream can tell. */
  shape?: CursorShape
}

export interface PointerListeners {
  onPress(button: MouseButton, place: Promise<PointerPlace | null>): void
  onRelease(place: Promise<PointerPlace | null>): void
  /** Not every system tells. */
  onShape?(shape: CursorShape): void
}

/** Places are in physical pixels on Windows and Linux, in points on macOS. */
export interface PointerWatch {
  locate(): Promise<PointerPlace | null>
  stop(): void
}
