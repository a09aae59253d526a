import type { Size } from '../scene/layout'
import type { SceneProject } from '../scene/scene'
import { FrameCompositor } from './frame-compositor'

/** The size of the picture that is kept beside a project file. */
export const projectPictureSize: Readonly<Size> = Object.freeze({ width: 320, height: 180 })

/**
 * The frame at which the recording's element stands, with the project's whole look, as a PNG data URL. Nothing without a
 * picture or a renderer: then a project is stored without one.
 */
export async function paintProjectPicture(
  project: SceneProject,
  video: HTMLVideoElement,
  size: Size = projectPictureSize,
): Promise<string | null> {
  const timeMs = Math.max(0, video.currentTime * 1000)
  let picture: VideoFrame | null = null
  let compositor: FrameCompositor | null = null
  try {
    picture = new VideoFrame(video, { timestamp: Math.round(timeMs * 1000) })
    compositor = await FrameCompositor.create({
      project,
      canvas: size,
      video: { width: picture.displayWidth, height: picture.displayHeight },
    })
    await compositor.render(picture, { timeMs, snap: true })
    return compositor.canvas.toDataURL('image/png')
  } catch {
    return null
  } finally {
    picture?.close()
    compositor?.destroy()
  }
}
