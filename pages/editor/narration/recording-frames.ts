/*
 * Takes still pictures with a video element of its own, which is kept between calls so that
 * further pictures of the same recording need no new load. A call waits for the first data, seeks,
 * waits for the seek to end and draws the picture on a canvas. Calls share the element and its
 * position, so each must finish before the next starts. The owner calls end when no more pictures
 * are wanted.
 */
import { clampRange } from '../../model/values'

const WIDEST_PX = 1280
const JPEG_QUALITY = 0.6
/** At a film's very end some have no picture left. */
const BEFORE_END_SEC = 0.05

/** Takes pictures of the recording as it is, without any editing, beside the preview. */
export class RecordingFrames {
  /**
   * Null before the first picture and after end.
   */
  private video: HTMLVideoElement | null = null

  /** At a moment of the recording, as a JPEG data URL; null when there is none. One at a time. */
  async captureFrameAt(videoUrl: string | null, sourceMs: number): Promise<string | null> {
    if (!videoUrl) return null
    try {
      const video = this.load(videoUrl)
      // A kept element that has its data does not fire loadeddata again, so waiting for it then
      // would never end.
      if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) await heard(video, 'loadeddata')
      // Where the length is not finite, the margin added here cancels the one taken off below, and
      // the wanted moment stays as it is.
      const lengthSec = Number.isFinite(video.duration) ? video.duration : sourceMs / 1000 + BEFORE_END_SEC
      // In a recording of 10 s, a wish for 10000 ms lands on 9.95 s. One shorter than the margin
      // gives 0.
      video.currentTime = clampRange(sourceMs / 1000, 0, Math.max(0, lengthSec - BEFORE_END_SEC))
      await heard(video, 'seeked')
      return jpegOf(video)
    } catch {
      return null
    }
  }

  private load(url: string): HTMLVideoElement {
    // Compares the address as it was given, since the element's own src reads back in resolved
    // form.
    if (this.video?.dataset.url === url) return this.video
    this.end()
    const video = document.createElement('video')
    // crossOrigin comes before src so that it holds for the load that src starts. Otherwise a
    // recording from another origin would taint the canvas and toDataURL would throw.
    Object.assign(video, { muted: true, preload: 'auto', crossOrigin: 'anonymous', src: url })
    video.dataset.url = url
    this.video = video
    return video
  }

  /**
   * Also run by load before it turns to another recording. Taking src away and loading again makes
   * the element let go of its media.
   */
  end(): void {
    this.video?.removeAttribute('src')
    this.video?.load()
    this.video = null
  }
}

function heard(video: HTMLVideoElement, event: 'loadeddata' | 'seeked'): Promise<void> {
  return new Promise((resolve, reject) => {
    // One signal serves both listeners, so whichever event comes first removes the other as well.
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
  // Only ever shrinks: 2560 by 1440 is halved to 1280 by 720, while a width of 640 stays.
  const scale = Math.min(1, WIDEST_PX / videoWidth)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(videoWidth * scale)
  canvas.height = Math.round(videoHeight * scale)
  const context = canvas.getContext('2d')
  if (!context) return null
  context.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', JPEG_QUALITY)
}
