import { rgbToYuvMatrix } from '../paint/video-color'
import type { FilmId } from '../scene/layers'
import { layerOf } from '../scene/layers'
import type { RenderLayout, Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import { type PictureKernels, startKernels } from './kernels'
import { layFilm } from './laying'
import { PlanePicture } from './plane-picture'
import { backgroundKey, type PreparedFrame, type ScenePicture } from './scene-picture'

/*
 * Paints the scene on the processor, in the planes of the video itself. Needs no page: it runs in a worker, too.
 *
 * On the page, one ScenePictures for each painter:
 *   const prepared = await pictures.prepare(composeScene(...))
 *   worker.postMessage({ prepared, ... }, transferOf(prepared))
 *
 * Where the painter is:
 *   const painter = await PlanesPainter.create(size, completeColorSpace(recording))
 *   painter.take(prepared)                          // in the order of prepare(), also for frames that are then skipped
 *   const missing = await painter.paint(prepared.frame, { recording, films })   // one at a time
 *   const picture = painter.capture(timestampUs, durationUs)
 *
 * `paint` answers what it could not draw. A frame for which that is anything is left to the scene library.
 */

/** The films' pictures at the frame's moment. They stay the caller's. */
export interface FilmPictures {
  recording: VideoFrame
  /** A film without a picture is left out. */
  films?: { readonly [id in FilmId | 'wallpaper']?: VideoFrame | null }
}

/** A recording may leave open how its colours are meant; players then go by its height. */
export function completeColorSpace({ colorSpace, displayHeight }: Pick<VideoFrame, 'colorSpace' | 'displayHeight'>): VideoColorSpaceInit {
  const isLarge = displayHeight >= 720
  return {
    primaries: colorSpace.primaries ?? (isLarge ? 'bt709' : 'smpte170m'),
    transfer: colorSpace.transfer ?? (isLarge ? 'bt709' : 'smpte170m'),
    matrix: colorSpace.matrix ?? (isLarge ? 'bt709' : 'smpte170m'),
    fullRange: colorSpace.fullRange ?? false,
  }
}

export class PlanesPainter {
  private readonly kernels: PictureKernels
  private readonly colorSpace: VideoColorSpaceInit
  private readonly canvas: PlanePicture
  private readonly toPlanes: number
  private readonly pictures = new Map<string, PlanePicture>()
  private film: PlanePicture | null = null

  /** @param colorSpace that of the finished pictures: best the recording's own, which then needs no conversion */
  static async create(size: Size, colorSpace: VideoColorSpaceInit): Promise<PlanesPainter> {
    return new PlanesPainter(await startKernels(), size, colorSpace)
  }

  private constructor(kernels: PictureKernels, size: Size, colorSpace: VideoColorSpaceInit) {
    this.kernels = kernels
    this.colorSpace = colorSpace
    this.canvas = new PlanePicture(kernels, size)
    this.toPlanes = kernels.allocate(48)
    const matrix = rgbToYuvMatrix(colorSpace, size.height)
    new Float32Array(kernels.memory.buffer, this.toPlanes, 12).set([0, 1, 2].flatMap((row) => [0, 1, 2, 4].map((column) => matrix[row * 5 + column]! * (column === 4 ? 255 : 1))))
  }

  /** Takes over what has been prepared for a frame. */
  take({ fresh, gone }: PreparedFrame): void {
    for (const key of gone) this.forget(key)
    for (const picture of fresh) {
      this.forget(picture.key)
      this.pictures.set(picture.key, this.converted(picture))
    }
  }

  async paint(frame: SceneFrame, { recording }: FilmPictures): Promise<string[]> {
    const missing: string[] = []
    const film = await this.read(recording)
    const background = layerOf(frame, 'background')!
    const still = this.pictures.get(backgroundKey(background))
    if (still) this.canvas.view.set(still.view.subarray(0, this.canvas.bytes))
    else missing.push('background')
    const on = { picture: this.canvas, room: 0 }
    const video = layerOf(frame, 'video')!
    const { camera } = frame
    const seen = <Box extends RenderLayout['outline'] | RenderLayout['maskRect'] | { x: number; y: number; width: number; height: number }>(box: Box): Box => ({
      ...box, x: box.x * camera.scale + camera.x, y: box.y * camera.scale + camera.y, width: box.width * camera.scale, height: box.height * camera.scale,
    })
    layFilm(this.kernels, on, film, { outline: { ...seen(video.outline), radius: video.outline.radius * camera.scale }, picture: seen(video.picture), shown: video.shown })
    return missing
  }

  /** The painted picture, copied: the next frame can be painted at once. */
  capture(timestamp: number, duration: number): VideoFrame {
    const { view, layout, width: codedWidth, height: codedHeight } = this.canvas
    return new VideoFrame(view, { format: 'I420', codedWidth, codedHeight, timestamp, duration, layout, colorSpace: this.colorSpace })
  }

  /** Its memory goes with it. */
  destroy(): void {
    this.pictures.clear()
  }

  private forget(key: string): void {
    this.pictures.get(key)?.destroy()
    this.pictures.delete(key)
  }

  private converted({ width, height, pixels, key }: ScenePicture): PlanePicture {
    const { kernels } = this
    const picture = new PlanePicture(kernels, { width, height }, { hasAlpha: !key.startsWith('background') })
    const place = kernels.allocate(pixels.length)
    new Uint8Array(kernels.memory.buffer).set(pixels, place)
    const { luma, u, v, alpha, halfAlpha } = picture
    kernels.convertPixels(place, width, height, luma.stride, luma.place, u.place, v.place, alpha?.place ?? 0, halfAlpha?.place ?? 0, this.toPlanes)
    kernels.release(place)
    return picture
  }

  private async read(frame: VideoFrame): Promise<PlanePicture> {
    const { width, height } = frame.visibleRect!
    if (this.film?.width !== width || this.film.height !== height) {
      this.film?.destroy()
      this.film = new PlanePicture(this.kernels, { width, height })
    }
    await frame.copyTo(this.film.view, { layout: this.film.layout })
    this.film.touch()
    return this.film
  }
}
