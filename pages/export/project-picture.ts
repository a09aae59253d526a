import { sourceToPlayedMs } from '../model/played-timeline'
import type { SourceMs } from '../model/time'
import { letsThrough } from '../render/preview/film-bubble'
import type { VideoPlaybackHandle } from '../render/preview/video-playback'
import type { Size } from '../render/scene/layout'
import type { SceneProject } from '../render/scene/scene'
import { filmOnPage } from './film'
import { ModernFrameRenderer } from './modern-frame-renderer'

/** The size of the picture that is kept beside a project file. */
export const projectPictureSize: Readonly<Size> = Object.freeze({ width: 320, height: 180 })

/**
 * One frame of the finished video: that at which the preview stands, its films' pictures taken from the preview's own
 * elements. Nothing without a picture or a renderer: then a project is stored without one.
 */
export async function paintProjectPicture(
  project: SceneProject,
  { video, film }: Pick<VideoPlaybackHandle, 'video' | 'film'>,
  size: Size = projectPictureSize,
): Promise<HTMLCanvasElement | null> {
  if (!video) return null
  const sourceMs = Math.max(0, video.currentTime * 1000)
  const renderer = new ModernFrameRenderer({
    ...size,
    project,
    isPicture: true,
    async openFilm(id) {
      const element = film(id)
      if (!element?.videoWidth) throw new Error('The preview shows no picture of it')
      return { ...filmOnPage(element), isSeeThrough: letsThrough(element) }
    },
  })
  let recorded: VideoFrame | null = null
  let drawn: VideoFrame | null = null
  try {
    recorded = new VideoFrame(video, { timestamp: Math.round(sourceMs * 1000) })
    await renderer.initialize({ width: recorded.displayWidth, height: recorded.displayHeight })
    const outputMs = sourceToPlayedMs(sourceMs as SourceMs, project.played)
    await renderer.renderFrame(recorded, { sourceMs, outputMs }, true)
    drawn = renderer.capture(0, 0)
    const canvas = Object.assign(document.createElement('canvas'), size)
    canvas.getContext('2d')!.drawImage(drawn, 0, 0)
    return canvas
  } catch {
    return null
  } finally {
    recorded?.close()
    drawn?.close()
    renderer.destroy()
  }
}
