// How a window that was resized during its take lies in the picture, whose size was fixed at the start. Whoever places
// the cursor in the picture must reckon the same way as whoever draws the window into it.

export interface PictureSize { width: number; height: number }
export interface PlacedWindow extends PictureSize { x: number; y: number }

/** Video needs even sides. */
export const evenSize = ({ width, height }: PictureSize): PictureSize => ({
  width: Math.max(2, Math.floor(width / 2) * 2),
  height: Math.max(2, Math.floor(height / 2) * 2),
})

/** Whole and in the middle: a larger window is made smaller, a smaller one keeps its sharp pixels. */
export function placeWindow(window: PictureSize, picture: PictureSize): PlacedWindow {
  // The pixel row or column that the even size cut off stays cut off.
  const even = evenSize(window)
  if (even.width === picture.width && even.height === picture.height) return { x: 0, y: 0, width: window.width, height: window.height }
  const scale = Math.min(1, picture.width / window.width, picture.height / window.height)
  const width = Math.max(1, Math.round(window.width * scale))
  const height = Math.max(1, Math.round(window.height * scale))
  return { x: Math.floor((picture.width - width) / 2), y: Math.floor((picture.height - height) / 2), width, height }
}
