import { VideoSample, VideoSampleSink, type Input, type InputVideoTrack } from 'mediabunny'
import { ForwardFrameSource, standardColors } from '../media/forward-frame-source'
import { openMediaInput } from '../media/media-input'
import { resolveEffectiveDurationSec } from '../media/media-time'
import type { FilmSize } from '../render/scene/bubbles'
import type { FilmId } from '../render/scene/layers'

/** A film that is shown along with the recording: webcam, avatar or a moving wallpaper. */
export interface Film {
  readonly size: FilmSize
  /** What lies below the film may show through it. */
  readonly isSeeThrough?: boolean
  /** The picture of a moment, owned by the caller; null when there is none. Moments only move on. */
  pictureAt(timeSec: number): Promise<VideoFrame | null>
  destroy(): void
}

/** Gives a renderer its films; rejects for one that cannot be opened. */
export type OpenFilm = (id: FilmId | 'wallpaper', path: string) => Promise<Film>

export const openFilmFile: OpenFilm = async (id, path) => {
  if (id === 'wallpaper') return LoopingFilm.open(path)
  return (await CutOutFilm.open(path)) ?? openOnce(path)
}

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

/** A person with nothing behind them. Such files keep the alpha in a second stream, which the platform's decoder knows nothing of. */
class CutOutFilm implements Film {
  readonly isSeeThrough = true
  private samples: AsyncGenerator<VideoSample, void, unknown> | null = null
  private shown: VideoSample | null = null
  private next: VideoSample | null = null

  /** Null for a film that hides what is behind it. */
  static async open(path: string): Promise<CutOutFilm | null> {
    const { input, video } = await openMediaInput(path)
    try {
      if (video && await video.canBeTransparent()) {
        const [width, height, duration] = await Promise.all([video.getDisplayWidth(), video.getDisplayHeight(), input.computeDuration()])
        return new CutOutFilm(input, video, { width, height, durationSec: resolveEffectiveDurationSec({ duration }) })
      }
    } catch (error) {
      input.dispose()
      throw error
    }
    input.dispose()
    return null
  }

  private constructor(private readonly input: Input, private readonly video: InputVideoTrack, readonly size: FilmSize) {}

  async pictureAt(timeSec: number): Promise<VideoFrame | null> {
    this.samples ??= new VideoSampleSink(this.video).samples(timeSec)
    this.shown ??= await this.take()
    while ((this.next ??= await this.take()) && this.next.timestamp <= timeSec) {
      this.shown?.close()
      this.shown = this.next
      this.next = null
    }
    return this.shown?.toVideoFrame() ?? null
  }

  private async take(): Promise<VideoSample | null> {
    const sample = (await this.samples!.next()).value ?? null
    return sample && !(await this.video.getColorSpace()).matrix ? inPlayersColors(sample) : sample
  }

  destroy(): void {
    this.shown?.close()
    this.next?.close()
    void this.samples?.return()
    this.input.dispose()
  }
}

/** Where a see-through film doesn't say how its colours are meant, players take BT.601 for them, and the decoder BT.709. */
async function inPlayersColors(sample: VideoSample): Promise<VideoSample> {
  const { format, visibleRect: { width: codedWidth, height: codedHeight }, timestamp, duration } = sample
  const data = new Uint8Array(sample.allocationSize())
  await sample.copyTo(data)
  sample.close()
  return new VideoSample(data, { format: format!, codedWidth, codedHeight, timestamp, duration, colorSpace: standardColors })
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
