import { clampRange } from '../../model/values'

const WIDEST_PX = 1280
const JPEG_QUALITY = 0.6
/** At a film's very end some have no picture left. */
const BEFORE_END_SEC = 0.05

/** A picture of the recording as it is, without any editing, as a JPEG data URL; null when there is none. The preview stays where it is. */
export async function captureFrame(videoUrl: string | null, sourceMs: number): Promise<string | null> {
  if (!videoUrl) return null
  const video = document.createElement('video')
  try {
    Object.assign(video, { muted: true, preload: 'auto', crossOrigin: 'anonymous', src: videoUrl })
    await heard(video, 'loadeddata')
    const lengthSec = Number.isFinite(video.duration) ? video.duration : sourceMs / 1000 + BEFORE_END_SEC
    video.currentTime = clampRange(sourceMs / 1000, 0, Math.max(0, lengthSec - BEFORE_END_SEC))
    await heard(video, 'seeked')
    return jpegOf(video)
  } catch {
    return null
  } finally {
    video.removeAttribute('src')
    video.load()
  }
}

function heard(video: HTMLVideoElement, event: 'loadeddata' | 'seeked'): Promise<void> {
  return new Promise((resolve, reject) => {
    const ended = new AbortController()
    const settle = (end: () => void) => () => {
      ended.abort()
      end()
    }
    video.addEventListener(event, settle(resolve), { signal: ended.signal })
    video.addEventListener('error', settle(() => reject(new Error('The recording could not be read'))), { signal: ended.signal })
  })
}

function jpegOf(video: HTMLVideoElement): string | null {
  const { videoWidth, videoHeight } = video
  if (videoWidth === 0 || videoHeight === 0) return null
  const scale = Math.min(1, WIDEST_PX / videoWidth)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(videoWidth * scale)
  canvas.height = Math.round(videoHeight * scale)
  const context = canvas.getContext('2d')
  if (!context) return null
  context.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', JPEG_QUALITY)
}
