import { loadBackground, paintBackground } from '../../render/paint/background'
import { lengthFactor, type Size } from '../../render/scene/layout'
import { backgroundBlurPx, type SceneProject } from '../../render/scene/scene'
import { HostFile } from '../host-file'

/** The picture behind the video, for a painter outside the page: one colour, or all of it in a file. */
export interface StaticLayoutBackground {
  /** Six hexadecimal digits. */
  backgroundColor: string
  backgroundImagePath: string | null
}

const colorUnderImages = '#101010'

/** Painted here with its blur, a picture looks as it does in the page's own films, whatever it was made of. */
export async function resolveNativeStaticLayoutBackground({ wallpaper, backgroundBlur }: SceneProject, size: Size): Promise<StaticLayoutBackground> {
  const picture = await loadBackground(wallpaper)
  if (picture.kind === 'video') throw new Error('A compositor plays no wallpapers')
  if (picture.kind === 'style' && /^#[0-9a-f]{6}$/i.test(picture.value)) return { backgroundColor: picture.value, backgroundImagePath: null }
  const canvas = new OffscreenCanvas(size.width, size.height)
  paintBackground(canvas.getContext('2d')!, size, picture, backgroundBlurPx(backgroundBlur, lengthFactor(size)))
  const png = await canvas.convertToBlob({ type: 'image/png' })
  return { backgroundColor: colorUnderImages, backgroundImagePath: await writeNativeStaticLayoutTempAsset(png, 'png') }
}

async function writeNativeStaticLayoutTempAsset(picture: Blob, extension: string): Promise<string> {
  const file = await HostFile.open(extension)
  try {
    await file.write(0, new Uint8Array(await picture.arrayBuffer()))
    return (await file.close()).tempFilePath
  } catch (error) {
    await file.abort()
    throw error
  }
}
