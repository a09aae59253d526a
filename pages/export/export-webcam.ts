/*
 * Shows the webcam's recording as a square bubble with rounded corners and a shadow, for one frame
 * of a film at a time. Each call of show fetches the video frame for the layer's source time,
 * hands it to the picture and then places shadow and picture as the layer says. The frames come
 * from a source that only moves forward, so calls have to come in order of time.
 */
import { Container } from 'pixi.js'
import { ForwardFrameSource } from '../media/forward-frame-source'
import { resolveEffectiveDurationSec } from '../media/media-time'
import type { StartedRenderer } from '../render/paint/renderer-start'
import { ShadowPainter } from '../render/paint/shadow-painter'
import { VideoPicture } from '../render/paint/video-picture'
import { cropRegionToSourceRect } from '../render/scene/crop'
import type { Size } from '../render/scene/layout'
import type { WebcamLayer } from '../render/scene/scene'

/** While the bubble only follows the zoom, its shadow is stretched along instead of drawn anew. */
const STRETCHED_SHADOW = 1.25

/** The webcam's bubble over the picture, in step with the recording. */
export class ExportWebcam {
  readonly view = new Container({ label: 'webcam' })
  readonly durationSec: number
  readonly #frames: ForwardFrameSource
  readonly #video: Size
  readonly #picture: VideoPicture
  readonly #shadow = new ShadowPainter()
  readonly #shadowBox = new Container()
  /**
   * Zero makes the first ratio infinite, so the first bubble gets its shadow drawn.
   */
  #shadowSize = 0

  static async load(path: string, started: StartedRenderer): Promise<ExportWebcam> {
    const frames = new ForwardFrameSource()
    try {
      const metadata = await frames.initialize(path)
      return new ExportWebcam(frames, metadata, resolveEffectiveDurationSec(metadata), started)
    } catch (error) {
      // Nobody else holds the source yet when opening fails, so it is ended here.
      void frames.destroy()
      throw error
    }
  }

  private constructor(frames: ForwardFrameSource, video: Size, durationSec: number, started: StartedRenderer) {
    this.#frames = frames
    this.#video = video
    this.durationSec = durationSec
    this.#picture = new VideoPicture(started)
    this.#shadowBox.addChild(this.#shadow.view)
    this.view.addChild(this.#shadowBox, this.#picture.view)
  }

  async show(layer: WebcamLayer | null): Promise<void> {
    const frame = layer && (await this.#frames.getFrameAtTime(layer.sourceTimeSec))
    this.view.visible = frame !== null
    if (!frame) return
    try {
      await this.#picture.show(frame)
    } finally {
      frame.close()
    }
    this.#paint(layer!)
  }

  #paint({ outline, shadow, mirror, cropRegion }: WebcamLayer): void {
    const { x, y, width: size, radius } = outline
    const ratio = size / this.#shadowSize
    // A shadow drawn for 200 pixels is stretched for sizes between 160 and 250, and drawn anew
    // from either of these on.
    if (!(ratio < STRETCHED_SHADOW && ratio > 1 / STRETCHED_SHADOW)) {
      this.#shadowSize = size
      this.#shadow.paint(shadow.alpha > 0 ? { outline: { x: 0, y: 0, width: size, height: size, radius }, shadows: [shadow] } : null)
    }
    this.#shadowBox.position.set(x, y)
    this.#shadowBox.scale.set(size / this.#shadowSize)

    // The shown part covers the bubble and lies in its middle.
    const { width, height } = this.#video
    const { sx, sy, sw, sh } = cropRegionToSourceRect(cropRegion, width, height)
    // The crop's shorter side decides: 640 by 480 in a bubble of 240 gives 0.5, so the part is 320
    // wide and 40 stick out on either side.
    const scale = size / Math.min(sw, sh)
    const picture = {
      x: x + (size - sw * scale) / 2 - sx * scale,
      y: y + (size - sh * scale) / 2 - sy * scale,
      width: width * scale,
      height: height * scale,
    }
    const shown = { x: sx / width, y: sy / height, width: sw / width, height: sh / height }
    this.#picture.paint({ outline, picture, colorMatrix: null, blurPx: 0 }, shown, 1)
    this.#picture.view.scale.x = mirror ? -1 : 1
    // Flipping turns a bubble from 100 to 340 into -340 to -100; adding 2 * 100 + 240 puts it back
    // in its place.
    this.#picture.view.position.x = mirror ? 2 * x + size : 0
  }

  destroy(): void {
    void this.#frames.destroy()
    this.#picture.destroy()
    this.#shadow.destroy()
    this.view.destroy()
  }
}
