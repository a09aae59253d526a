/*
 * A frame is copied into a spare picture by the way that suits its format, brought into the
 * painter's colours, and compared with the picture kept from before. Only a picture that differs
 * takes the kept one's place, and the old one becomes the spare. Reads must follow one another,
 * because two at once would write into the same spare. What a read returns stays the reader's own,
 * and later reads overwrite or destroy it.
 */
import type { ColorMatrix } from '../scene/color-matrix'
import type { Size } from '../scene/layout'
import { completeColorSpace, hasVideoColors, type PlaneColors } from './colors'
import type { PictureKernels } from './kernels'
import { PlanePicture } from './plane-picture'

/**
 * Formats whose planes can be copied as they are; other frames are read as RGBA.
 */
const planar = new Set<VideoPixelFormat | null>(['I420', 'I420A', 'NV12'])
const withAlpha = new Set<VideoPixelFormat | null>(['I420A', 'RGBA', 'BGRA'])

/** Takes the pictures of one film over into planes, one after the other into the same memory. */
export class FilmReader {
  /** Whether the picture that was read last equals the one before it. */
  isRepeated = false
  private readonly kernels: PictureKernels
  private readonly colors: PlaneColors
  /**
   * The newest picture that differed from its predecessor. It is replaced only after a frame has
   * been read completely, so a copy that fails leaves it as it was.
   */
  private stored: PlanePicture | null = null
  /** Room for the next picture beside the one that it is compared with. */
  private spare: PlanePicture | null = null
  private turned: PlanePicture | null = null

  constructor(kernels: PictureKernels, colors: PlaneColors) {
    this.kernels = kernels
    this.colors = colors
  }

  /** @param mayShowThrough whether what the frame says of its alpha is meant */
  async read(frame: VideoFrame, grading: ColorMatrix | null = null, mayShowThrough = false): Promise<PlanePicture> {
    const hasAlpha = mayShowThrough && withAlpha.has(frame.format)
    // Without a rectangle of its own, copyTo takes the visible one, so the picture has to have
    // that size.
    const picture = this.sized(this.spare, frame.visibleRect ?? { width: frame.codedWidth, height: frame.codedHeight }, hasAlpha)
    this.spare = picture
    // Pixels are given the painter's own colours at once.
    const hasPlanes = planar.has(frame.format) && hasVideoColors(frame.colorSpace)
    if (!hasPlanes) await this.readPixels(frame, picture)
    else if (frame.format === 'NV12') await this.readPairs(frame, picture)
    else await this.readPlanes(frame, picture)
    // Pixels are in the painter's colours by now, so for them this does nothing unless there is a
    // grading.
    this.colors.adopt(picture, hasPlanes ? completeColorSpace(frame) : this.colors.space, grading)
    // Grading comes first, since it has to work on colours that their alpha has not yet darkened.
    // Pixels are left out because convert was already given the alpha planes.
    if (hasPlanes) this.premultiply(picture)
    picture.touch()
    this.isRepeated = this.stored?.equals(picture) ?? false
    // A repeated picture stays in the spare and is overwritten by the next read.
    if (!this.isRepeated) [this.stored, this.spare] = [picture, this.stored]
    return frame.rotation ? this.turn(this.stored!, frame.rotation / 90) : this.stored!
  }

  private async readPlanes(frame: VideoFrame, picture: PlanePicture): Promise<void> {
    if (frame.format === 'I420' || picture.alpha) return void (await frame.copyTo(picture.view, { layout: picture.layout }))
    // The alpha of a recording says nothing, but it wants a place.
    const { width, height, bytes } = picture
    // copyTo wants a layout for each of the four planes, so the alpha goes behind the other three
    // in borrowed memory and only the first bytes are taken over.
    await this.through(bytes + width * height, async (view, place) => {
      await frame.copyTo(view, { layout: [...picture.layout, { offset: bytes, stride: width }] })
      picture.view.set(new Uint8Array(this.kernels.memory.buffer, place, bytes))
    })
  }

  private premultiply({ luma, u, v, alpha, halfAlpha }: PlanePicture): void {
    if (!alpha || !halfAlpha) return
    // The halved alpha must be ready before the two colour planes, which are covered with it.
    this.kernels.halve(alpha.place, alpha.stride, alpha.width, alpha.height, halfAlpha.place, halfAlpha.stride)
    this.kernels.cover(luma.place, alpha.place, luma.stride * luma.height)
    for (const plane of [u, v]) this.kernels.cover(plane.place, halfAlpha.place, plane.stride * plane.height)
  }

  private async readPairs(frame: VideoFrame, picture: PlanePicture): Promise<void> {
    const { luma, u, v } = picture
    const stride = luma.stride
    // Brightness comes first, then the rows of colour pairs at the same stride. With a stride of
    // 640, 360 rows of luma and 180 of colour, the pairs start at 230400 and the whole takes
    // 345600 bytes.
    await this.through(stride * (luma.height + u.height), async (view, place) => {
      await frame.copyTo(view, { layout: [{ offset: 0, stride }, { offset: stride * luma.height, stride }] })
      picture.view.set(new Uint8Array(this.kernels.memory.buffer, place, stride * luma.height))
      this.kernels.splitColors(place + stride * luma.height, stride, u.place, v.place, u.stride, u.width, u.height)
    })
  }

  /** Whatever else decoders hand out, the engine turns into pixels. */
  private async readPixels(frame: VideoFrame, picture: PlanePicture): Promise<void> {
    await this.through(picture.width * picture.height * 4, async (view, place) => {
      await frame.copyTo(view, { format: 'RGBA' })
      this.colors.convert(place, picture)
    })
  }

  /**
   * Lends memory for the length of the work and takes it back even if the copy fails. Neither the
   * view nor the place may be used afterwards.
   */
  private async through(bytes: number, work: (view: Uint8Array<ArrayBuffer>, place: number) => Promise<void>): Promise<void> {
    const place = this.kernels.allocate(bytes)
    try {
      await work(new Uint8Array(this.kernels.memory.buffer as ArrayBuffer, place, bytes), place)
    } finally {
      this.kernels.release(place)
    }
  }

  private turn(picture: PlanePicture, quarters: number): PlanePicture {
    const { width, height } = picture
    // One or three quarters swap the sides, so 1920 by 1080 becomes 1080 by 1920; two keep them.
    // The same choice of alpha makes the planes of both pictures match by index.
    this.turned = this.sized(this.turned, quarters === 2 ? picture : { width: height, height: width }, picture.alpha !== null)
    picture.planes.forEach((from, index) => {
      const to = this.turned!.planes[index]!
      this.kernels.turn(from.place, from.stride, to.place, to.stride, from.width, from.height, quarters)
    })
    this.turned.touch()
    return this.turned
  }

  /**
   * Destroys a picture that doesn't fit, so the caller must put the result in its place.
   */
  private sized(picture: PlanePicture | null, { width, height }: Size, hasAlpha: boolean): PlanePicture {
    if (picture?.width === width && picture.height === height && (picture.alpha !== null) === hasAlpha) return picture
    picture?.destroy()
    return new PlanePicture(this.kernels, { width, height }, { hasAlpha })
  }
}
