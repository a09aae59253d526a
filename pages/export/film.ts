import { ForwardFrameSource } from '../media/forward-frame-source'
import { resolveEffectiveDurationSec } from '../media/media-time'
import type { FilmSize } from '../render/scene/bubbles'
import type { FilmId } from '../render/scene/layers'

/** A film that is shown along with the recording: webcam, avatar or a moving wallpaper. */
export interface Film {
  readonly size: FilmSize
  /** The picture of a moment, owned by the caller; null when there is none. Moments only move on. */
  pictureAt(timeSec: number): Promise<VideoFrame | null>
  destroy(): void
}

/** Gives a renderer its films; rejects for one that cannot be opened. */
export type OpenFilm = (id: FilmId | 'wallpaper', path: string) => Promise<Film>

export const openFilmFile: OpenFilm = (id, path) => (id === 'wallpaper' ? LoopingFilm.open(path) : openOnce(path))

async function openOnce(path: string): Promise<Film> {
  const frames = new ForwardFrameSource()
  try {
    const metadata = await frames.initialize(path)
    return {
      size: { width: metadata.width, height: metadata.height, durationSec: resolveEffectiveDurationSec(metadata) },
      pictureAt: (timeSec) => frames.getFrameAtTime(timeSec),
      destroy: () => void frames.destroy(),
    }
  } catch (error) {
    void frames.destroy()
    throw error
  }
}

/** Starts over when it has ended. */
class LoopingFilm implements Film {
  readonly size: FilmSize
  private readonly url: string
  private readonly lengthSec: number
  private frames: ForwardFrameSource
  private loop = 0
  private isDestroyed = false

  static async open(url: string): Promise<LoopingFilm> {
    const frames = new ForwardFrameSource()
    try {
      const { width, height } = await frames.initialize(url)
      return new LoopingFilm(url, frames, { width, height }, await frames.pictureLengthSec())
    } catch (error) {
      void frames.destroy()
      throw error
    }
  }

  private constructor(url: string, frames: ForwardFrameSource, size: FilmSize, lengthSec: number) {
    this.url = url
    this.frames = frames
    this.size = size
    this.lengthSec = lengthSec
  }

  async pictureAt(timeSec: number): Promise<VideoFrame | null> {
    const loop = this.lengthSec > 0 ? Math.floor(timeSec / this.lengthSec) : 0
    if (loop !== this.loop) {
      const next = new ForwardFrameSource()
      try {
        await next.initialize(this.url)
      } catch (error) {
        void next.destroy()
        throw error
      }
      if (this.isDestroyed) {
        void next.destroy()
        return null
      }
      void this.frames.destroy()
      this.frames = next
      this.loop = loop
    }
    return this.frames.getFrameAtTime(timeSec - loop * this.lengthSec)
  }

  destroy(): void {
    this.isDestroyed = true
    void this.frames.destroy()
  }
}

/** What an element on the page shows at the moment, whatever moment is asked for. */
export const filmOnPage = (video: HTMLVideoElement): Film => ({
  size: { width: video.videoWidth, height: video.videoHeight, durationSec: video.duration },
  pictureAt: async () => (video.readyState >= video.HAVE_CURRENT_DATA ? new VideoFrame(video, { timestamp: 0 }) : null),
  destroy() {},
})
