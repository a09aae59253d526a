import type { Rect, Size } from '../../render/scene/layout'
import { evenFloorSize } from '../encoder-path'

const evenNear = (value: number, most: number) => Math.min(evenFloorSize(most), Math.max(2, 2 * Math.round(value / 2)))

/** The largest even size within the given one that keeps its shape best: a compositor scales to even sizes only. */
export function fitEvenContentSize({ width, height }: Size): Size {
  const ratio = width / height
  const [evenWidth, evenHeight] = [evenFloorSize(width), evenFloorSize(height)]
  const byWidth = { width: evenWidth, height: evenNear(evenWidth / ratio, height) }
  const byHeight = { width: evenNear(evenHeight * ratio, width), height: evenHeight }
  const missesBy = (size: Size) => Math.abs(size.width / size.height - ratio)
  const difference = missesBy(byWidth) - missesBy(byHeight)
  const isByHeight = difference === 0 ? byHeight.width * byHeight.height >= byWidth.width * byWidth.height : difference > 0
  return isByHeight ? byHeight : byWidth
}

/** Where the video lies, on whole pixels; what the even size leaves over is shared by both sides. */
export function evenContentBox(mask: Rect, canvas: Size): Rect {
  // Or a line of the background would show beside a video that has no border.
  if (mask.x <= 0 && mask.y <= 0 && mask.width >= canvas.width && mask.height >= canvas.height) return { x: 0, y: 0, ...canvas }
  const size = fitEvenContentSize(mask)
  return { ...size, x: Math.round(mask.x + (mask.width - size.width) / 2), y: Math.round(mask.y + (mask.height - size.height) / 2) }
}
