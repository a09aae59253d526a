/*
 * Turns a recording into encoded pictures: decoded frames are rendered, captured and passed to an
 * encoder that feeds the road. The film must be prepared before it is drawn, and flushing comes
 * last, since drawing can end while chunks are still under way. One running count gives each
 * picture its index and its time, and also tells how many still pictures the end needs.
 */
import type { ExportRenderer } from './export-renderer'
import type { ExportRoad } from './export-road'
import type { FilmPictures, FilmToDraw, PictureFigures } from './film-pictures'
import { PictureEncoder } from './picture-encoder'

/** Draws a film on the page, one frame after the other. */
export class PagePictures implements FilmPictures {
  private readonly renderer: ExportRenderer
  private film: FilmToDraw | null = null
  private encoder: PictureEncoder | null = null
  private frameCount = 0
  /**
   * Spans the whole callback, so it includes the rendering time below as well as capture and
   * waiting for the encoder.
   */
  private frameCallbackMs = 0
  private renderFrameMs = 0
  private isDestroyed = false

  constructor(renderer: ExportRenderer) {
    this.renderer = renderer
  }

  get backend(): string {
    return this.renderer.backend
  }

  get missingMedia(): readonly string[] {
    return this.renderer.missingMedia
  }

  get figures(): PictureFigures {
    return {
      frameCount: this.frameCount,
      frameCallbackMs: this.frameCallbackMs,
      renderFrameMs: this.renderFrameMs,
      encodeWaitMs: this.encoder?.waitMs ?? 0,
      encodeWaitEvents: this.encoder?.waitEvents ?? 0,
      peakEncodeQueueSize: this.encoder?.peakInside ?? 0,
      sceneLibraryFrames: 0,
    }
  }

  async prepare(film: FilmToDraw): Promise<void> {
    this.film = film
    await this.renderer.initialize(film.source)
  }

  async draw(road: ExportRoad, onProgress: (frames: number) => void): Promise<void> {
    const encoder = new PictureEncoder(road)
    this.encoder = encoder
    await this.drawInOrder((...picture) => encoder.encode(...picture), onProgress)
  }

  /** `take` owns each picture, and settles when the next one may be drawn. */
  private async drawInOrder(take: (picture: VideoFrame, index: number, isKey?: boolean) => Promise<void>, onProgress: (frames: number) => void): Promise<void> {
    const { recording, frameRate, trimRegions, speedRegions, totalFrames } = this.film!
    const frameUs = 1e6 / frameRate
    const handOn = async (isKey?: boolean) => {
      const timestampUs = Math.round(this.frameCount * frameUs)
      // The duration is the gap between two rounded times, so pictures meet exactly: at 30 frames
      // a second, picture 1 runs from 33333 to 66667 and lasts 33334.
      const picture = await this.renderer.capture(timestampUs, Math.round((this.frameCount + 1) * frameUs) - timestampUs)
      await take(picture, this.frameCount, isKey)
      this.frameCount += 1
      onProgress(this.frameCount)
    }
    await recording.decodeAll(frameRate, trimRegions, speedRegions, async (frame, outputTimestampUs, sourceMs) => {
      const startedMs = performance.now()
      await this.renderer.renderFrame(frame, { sourceMs, outputMs: outputTimestampUs / 1000 })
      this.renderFrameMs += performance.now() - startedMs
      // Destruction may have come while the frame was rendering, and the renderer must not be
      // captured after that.
      if (this.isDestroyed) return
      await handOn(this.renderer.isAtRest)
      this.frameCallbackMs += performance.now() - startedMs
    })
    // The picture holds still while the sound ends.
    while (this.frameCount < totalFrames && !this.isDestroyed) await handOn()
  }

  async flush(): Promise<void> {
    await this.encoder?.flush()
  }

  destroy(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    // Closing the encoder also wakes a draw that is waiting for room, which then rejects.
    this.encoder?.close()
    this.renderer.destroy()
  }
}
