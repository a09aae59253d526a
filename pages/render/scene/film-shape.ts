import type { AspectRatio, CropRegion } from '../../model/framing'
import { aspectRatioToNumber } from '../../model/framing'
import type { Size } from './layout'

/** The recording's width by its height, as far as it is shown. */
export const croppedRatio = ({ width, height }: Size, { cropRegion }: { cropRegion: CropRegion }): number | undefined =>
  height > 0 ? (width * cropRegion.width) / (height * cropRegion.height) : undefined

/** The finished picture's width by its height, to which its canvases are rounded. */
export const filmShape = (video: Size, project: { aspectRatio: AspectRatio; cropRegion: CropRegion }): number =>
  aspectRatioToNumber(project.aspectRatio, croppedRatio(video, project))
