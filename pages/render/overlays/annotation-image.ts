import { withHighQualitySmoothing } from '../paint/smoothing'
import type { ImageContent } from '../scene/layers'
import type { StillPainter } from './still-content-painter'

/** Nothing when it can't be decoded. */
export async function loadAnnotationImage(source: string): Promise<HTMLImageElement | null> {
  const image = new Image()
  image.src = source
  try {
    await image.decode()
    return image.naturalWidth > 0 && image.naturalHeight > 0 ? image : null
  } catch {
    return null
  }
}

/** Pictures decoded last: one that is resized is painted anew at every step, in the preview and again in the film. */
const decoded = new Map<string, Promise<HTMLImageElement | null>>()
const keptPictures = 8

function prepare({ source }: ImageContent): Promise<HTMLImageElement | null> {
  const image = decoded.get(source) ?? loadAnnotationImage(source)
  decoded.delete(source)
  decoded.set(source, image)
  if (decoded.size > keptPictures) decoded.delete(decoded.keys().next().value!)
  return image
}

/** The whole picture, as large as fits into the box, in its middle. */
export const imagePainter: StillPainter<ImageContent, HTMLImageElement | null> = {
  prepare,
  paint(context, { size }, image) {
    if (!image) return
    const { naturalWidth, naturalHeight } = image
    const scale = Math.min(size.width / naturalWidth, size.height / naturalHeight)
    const [width, height] = [naturalWidth * scale, naturalHeight * scale]
    withHighQualitySmoothing(context)
    context.drawImage(image, (size.width - width) / 2, (size.height - height) / 2, width, height)
  },
}
