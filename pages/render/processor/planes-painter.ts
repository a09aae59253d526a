import { deepEqual } from '../../model/deep-equal'
import { hideArea } from '../paint/area-blur'
import { channelsOf } from '../paint/css-color'
import { overBorders, transitionBlurs, videoBlurs, type Blur } from '../paint/frame-blurs'
import { drawShadow, STRETCHED_SHADOW, type CastShadow } from '../paint/shadow-image'
import { covering } from '../scene/bubbles'
import { seenBy, type CameraTransform } from '../scene/camera-transform'
import { cursorBox, cursorShadowAlpha, cursorShadowBox } from '../scene/cursor-box'
import type { BackgroundLayer, BlurLayer, FilmId, FilmLayer, LayerOf, PlacedPicture, StillLayer } from '../scene/layers'
import { isOverlay, layerOf } from '../scene/layers'
import type { Rect, Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import { transitionCamera } from '../scene/seen-recording'
import { areaOfBlurs, beforeBlurs, BlurredLayer, SOFT_DEVIATION, solidAfter } from './blurring'
import { PlaneColors } from './colors'
import { FilmReader } from './film-reader'
import { startKernels, type PictureKernels } from './kernels'
import { around, layFilm, layOver, layRing, layShadow, layTurned, layWhole, onPairs, ringBox, turnedBox, type Target } from './laying'
import { PlanePicture } from './plane-picture'
import {
  backgroundKey, cursorKey, cursorShadowKey, deviceFrameKey, stillKey, type DrawnOver, type PreparedFrame, type ScenePicture,
} from './prepared-frame'

/*
 * Paints the scene on the processor, in the planes of the video itself. Needs no page: it runs in a worker, too.
 *
 * On the page, with one ScenePictures for each painter:
 *   const prepared = await pictures.prepare(composeScene(...))
 *   worker.postMessage({ prepared, ... }, transferOf(prepared))
 *
 * Where the painter is, frame by frame in the order of prepare():
 *   const painter = await PlanesPainter.create(size, completeColorSpace(recording))
 *   const missing = await painter.paint(prepared, { recording, films })     // one after the other
 *   const picture = painter.capture(timestampUs, durationUs)
 * or, for a frame that is left out:
 *   painter.skip(prepared)
 *
 * `paint` answers what it could not draw. A frame for which that is anything is left to the scene library.
 */

/** The films' pictures at the frame's moment. They stay the caller's, who may close them once the frame is painted. */
export interface FrameFilms {
  recording: VideoFrame
  /** A film without a picture is left out. */
  films?: { readonly [id in FilmId | 'wallpaper']?: VideoFrame | null }
}

interface KeptPicture {
  picture: PlanePicture
  anchor: { x: number; y: number }
}

interface KeptShadow {
  key: string
  picture: PlanePicture
  place: Rect
  width: number
}

export class PlanesPainter {
  private readonly kernels: PictureKernels
  private readonly colors: PlaneColors
  private readonly canvas: Target
  private readonly black: readonly number[]
  private readonly waiting: PreparedFrame[] = []
  private readonly pictures = new Map<string, KeptPicture>()
  private readonly shadows = new Map<string, KeptShadow>()
  private readonly films = new Map<string, FilmReader>()
  private readonly blurred = new Map<string, BlurredLayer>()
  /** Whether the last frame looked like the one before it, as most of a recorded screen do: then nothing was painted. */
  isRepeated = false
  private missing: string[] = []
  /** What the canvas shows; null when that would have to be painted again in any case. */
  private shown: unknown = null
  /** Whether a picture has come that the last frame did not have. */
  private hasNews = false
  /** A moving wallpaper's last picture stays until there is another. */
  private wallpaper: PlanePicture | null = null
  private blurredBackground: { still: PlanePicture; blurPx: number; picture: PlanePicture } | null = null

  /** @param colorSpace that of the finished pictures: best the recording's own, which then needs no conversion */
  static async create(size: Size, colorSpace: VideoColorSpaceInit): Promise<PlanesPainter> {
    return new PlanesPainter(await startKernels(), size, colorSpace)
  }

  private constructor(kernels: PictureKernels, size: Size, colorSpace: VideoColorSpaceInit) {
    this.kernels = kernels
    this.colors = new PlaneColors(kernels, colorSpace)
    this.canvas = { picture: new PlanePicture(kernels, size), x: 0, y: 0 }
    this.black = this.colors.planesOf(0, 0, 0)
  }

  /** Leaves a frame out. What came with it may be needed later. */
  skip(prepared: PreparedFrame): void {
    this.waiting.push(prepared)
  }

  /** @param drawOver gives what lies over all layers, once these are painted and can be captured */
  async paint(prepared: PreparedFrame, { recording, films = {} }: FrameFilms, drawOver?: () => Promise<DrawnOver | null>): Promise<string[]> {
    this.skip(prepared)
    this.hasNews = false
    for (const { fresh, gone } of this.waiting.splice(0)) this.takeOver(fresh, gone)
    const { frame } = prepared
    const background = layerOf(frame, 'background')!
    const video = layerOf(frame, 'video')!
    if (films.wallpaper) this.wallpaper = await this.read('wallpaper', films.wallpaper)
    const recorded = await this.read('recording', recording, video.colorMatrix)
    const bubbles: { [id in FilmId]?: PlanePicture } = {}
    for (const id of ['webcam', 'avatar'] as const) {
      const isShown = frame.layers.some((layer) => layer.kind === 'film' && layer.id === id)
      if (isShown && films[id]) bubbles[id] = await this.read(id, films[id])
    }

    const shows = drawOver ? null : whatIsSeen(frame, films)
    this.isRepeated = shows !== null && !this.hasNews && deepEqual(shows, this.shown)
    if (this.isRepeated) return this.missing
    this.shown = null
    this.missing = []

    const blurs = transitionBlurs(frame)
    const camera = beforeBlurs(cameraOf(frame), blurs)
    const hidden = hiddenBy(video, frame, camera)
    this.paintBackground(background, films.wallpaper === undefined ? null : this.wallpaper, blurs.reduce(solidAfter, hidden))
    this.through('transition', this.canvas, blurs, (on) => this.paintCamera(frame, camera, hidden, recorded, on), hidden)
    for (const layer of frame.layers.filter(isOverlay)) {
      if (layer.kind === 'still') this.paintStill(layer, frame.lengthFactor)
      else if (layer.kind === 'blur') this.hideArea(layer)
      else if (bubbles[layer.id]) this.paintBubble(layer, bubbles[layer.id]!)
    }
    const over = this.missing.length === 0 ? await drawOver?.() : null
    if (over) this.layPixels(over)
    const { dip } = frame.transition
    if (dip) this.sink(dip.color === 'white' ? this.colors.planesOf(1, 1, 1) : this.black, dip.amount)
    this.shown = shows
    return this.missing
  }

  /** The painted picture, copied: the next frame can be painted at once. */
  capture(timestamp: number, duration: number): VideoFrame {
    const { view, layout, width: codedWidth, height: codedHeight } = this.canvas.picture
    return new VideoFrame(view, { format: 'I420', codedWidth, codedHeight, timestamp, duration, layout, colorSpace: this.colors.space })
  }

  private async read(id: string, frame: VideoFrame, grading: LayerOf<'video'>['colorMatrix'] = null): Promise<PlanePicture> {
    let film = this.films.get(id)
    if (!film) this.films.set(id, (film = new FilmReader(this.kernels, this.colors)))
    const picture = await film.read(frame, grading, id === 'avatar' || id === 'webcam')
    if (!film.isRepeated) this.hasNews = true
    return picture
  }

  private takeOver(fresh: readonly ScenePicture[], gone: readonly string[]): void {
    if (fresh.length > 0) this.hasNews = true
    for (const key of [...gone, ...fresh.map((picture) => picture.key)]) {
      this.pictures.get(key)?.picture.destroy()
      this.pictures.delete(key)
    }
    for (const { key, anchor = { x: 0, y: 0 }, isOpaque, ...image } of fresh) this.pictures.set(key, { picture: this.converted(image, isOpaque), anchor })
  }

  private converted({ width, height, pixels }: Size & { pixels: Uint8ClampedArray }, isOpaque = false): PlanePicture {
    const { kernels } = this
    const picture = new PlanePicture(kernels, { width, height }, { hasAlpha: !isOpaque })
    const place = kernels.allocate(pixels.length)
    new Uint8Array(kernels.memory.buffer).set(pixels, place)
    this.colors.convert(place, picture)
    kernels.release(place)
    return picture
  }

  private layPixels(over: DrawnOver): void {
    const picture = this.converted(over)
    layOver(this.kernels, this.canvas, picture, over)
    picture.destroy()
  }

  private pictureOf(key: string, name: string): KeptPicture | null {
    const kept = this.pictures.get(key)
    if (!kept) this.missing.push(name)
    return kept ?? null
  }

  private paintBackground(layer: BackgroundLayer, film: PlanePicture | null, hidden: Rect | null): void {
    if (film) return this.layBackground(film, layer.blurPx)
    const still = this.pictureOf(backgroundKey(layer), 'background')?.picture
    if (!still) return
    const shown = layer.blurPx > 0 ? this.blurredStill(still, layer.blurPx) : still
    const whole = boxOf(this.canvas)
    for (const part of around(whole, hidden && onPairs(hidden))) layWhole(this.kernels, this.canvas, shown, whole, part)
  }

  /** Blurred once, and anew for each step of a dragged slider. */
  private blurredStill(still: PlanePicture, blurPx: number): PlanePicture {
    const { picture } = this.canvas
    if (this.blurredBackground?.still === still && this.blurredBackground.blurPx === blurPx) return this.blurredBackground.picture
    this.layBackground(still, blurPx)
    const kept = this.blurredBackground?.picture ?? new PlanePicture(this.kernels, size(picture))
    kept.view.set(picture.view)
    this.blurredBackground = { still, blurPx, picture: kept }
    return kept
  }

  private layBackground(film: PlanePicture, blurPx: number): void {
    const { picture } = this.canvas
    const whole = { x: 0, y: 0, width: picture.width, height: picture.height, radius: 0 }
    const covers = { outline: { ...whole, x: -2, y: -2, width: whole.width + 4, height: whole.height + 4 }, picture: covering(whole, { x: 0, y: 0, ...size(film) }, film, { x: 0.5, y: 0.5 }), shown: everything }
    const blurs: Blur[] = blurPx > 0 ? [{ kind: 'soft', strength: blurPx / SOFT_DEVIATION }] : []
    this.through('background', this.canvas, blurs, (on) => layFilm(this.kernels, on, film, on === this.canvas ? covers : beyondBorders(covers)), grown(whole, whole.width))
  }

  /** Paints at once, or by way of a layer that is blurred first. */
  private through(id: string, on: Target, blurs: readonly Blur[], paint: (on: Target) => void, solid: Rect | null, box = boxOf(on)): void {
    if (blurs.length === 0) return paint(on)
    // The border of a blurred picture takes in what lies outside it.
    const area = areaOfBlurs(box, blurs)
    const corner = { x: Math.floor(area.x / 2) * 2, y: Math.floor(area.y / 2) * 2 }
    const length = (pixels: number) => Math.ceil((pixels + 2) / 32) * 32
    const wanted = { width: length(area.width), height: length(area.height) }
    let layer = this.blurred.get(id)
    if (layer?.size.width !== wanted.width || layer.size.height !== wanted.height) {
      layer?.destroy()
      this.blurred.set(id, (layer = new BlurredLayer(this.kernels, wanted)))
    }
    paint(layer.begin(corner, solid))
    layer.layOver(on, blurs)
  }

  /** @param hidden where the video covers the shadow */
  private paintCamera(frame: SceneFrame, camera: CameraTransform, hidden: Rect | null, recorded: PlanePicture, on: Target): void {
    const video = layerOf(frame, 'video')!
    const blurs = blursOfVideo(frame, video)
    const videoCamera = beforeBlurs(camera, blurs)
    const shadow = layerOf(frame, 'video-shadow')
    if (shadow) {
      const { picture, place } = this.shadowFor('video', shadow)
      layShadow(this.kernels, on, picture, seenBy(camera, place), this.black, hidden)
    }
    const placed = blurs.length > 0 || on !== this.canvas ? overBorders(video, frame) : video
    this.through('video', on, blurs, (target) => layFilm(this.kernels, target, recorded, placedBy(videoCamera, placed)), solidPart(video, frame, videoCamera))

    const deviceFrame = layerOf(frame, 'device-frame')
    const framing = deviceFrame && this.pictureOf(deviceFrameKey, 'device-frame')
    if (framing) layOver(this.kernels, on, framing.picture, seenBy(camera, deviceFrame.place))
    const cursor = layerOf(frame, 'cursor')
    if (cursor) this.paintCursor(cursor, camera, on)
  }

  private paintCursor(layer: LayerOf<'cursor'>, camera: CameraTransform, on: Target): void {
    const image = this.pictureOf(cursorKey(layer), 'cursor')
    const shadow = this.pictureOf(cursorShadowKey(layer), 'cursor')
    if (!image || !shadow) return
    const { kernels } = this
    const { click, rotation, blur: { velocity, kernelSize, offset } } = layer
    const seenPoint = (x: number, y: number) => seenBy(camera, { x, y, width: 0, height: 0 })
    const asset = { aspectRatio: image.picture.width / image.picture.height, anchorX: image.anchor.x, anchorY: image.anchor.y }
    const shadowBox = cursorShadowBox(layer, asset)
    const rings = click?.circles.map(({ radius, strokeWidth, alpha }) => ({
      ...seenPoint(click.x, click.y), radius: radius * camera.scale, strokeWidth: strokeWidth && strokeWidth * camera.scale, alpha,
    })) ?? []

    const speed = Math.hypot(velocity.x, velocity.y)
    const blurs: Blur[] = speed > 0.5 ? [{ kind: 'move', velocity, kernelSize, offset }] : []
    const shadowAt = seenPoint(layer.x, layer.y + layer.shadowOffset)
    const touched = [turnedBox(seenBy(camera, shadowBox), shadowAt, rotation), ...rings.map(ringBox)]
    this.through('cursor', on, blurs, (target) => {
      const color = click && this.colors.planesOf(...rgbOf(click.color))
      for (const ring of rings) layRing(kernels, target, ring, color!, ring.alpha)
      if (layer.style !== 'figma') {
        layTurned(kernels, target, shadow.picture, seenBy(camera, shadowBox), shadowAt, rotation, cursorShadowAlpha)
      }
      layTurned(kernels, target, image.picture, seenBy(camera, cursorBox(layer, asset)), seenPoint(layer.x, layer.y), rotation, layer.alpha)
    }, null, boxAround(touched))
  }

  private paintStill(layer: StillLayer, lengthFactor: number): void {
    const still = this.pictureOf(stillKey(layer, lengthFactor), layer.id)
    if (!still) return
    const { x, y, width, height } = layer.place
    // Its pixels are whole ones, and the last of them may reach beyond the place.
    const box = { x, y, width: (still.picture.width / lengthFactor) * (width / layer.size.width), height: (still.picture.height / lengthFactor) * (height / layer.size.height) }
    layOver(this.kernels, this.canvas, still.picture, box, layer.opacity ?? 1)
  }

  private paintBubble(layer: FilmLayer, film: PlanePicture): void {
    const { outline, shadow, mirror } = layer
    // Around a person with nothing behind them there is no box to cast one.
    if (shadow.alpha > 0 && !film.alpha) {
      const kept = this.shadowFor(layer.id, { outline: { ...outline, x: 0, y: 0 }, shadows: [shadow] }, STRETCHED_SHADOW)
      const ratio = outline.width / kept.width
      const { x, y, width, height } = kept.place
      const box = { x: outline.x + x * ratio, y: outline.y + y * ratio, width: width * ratio, height: height * ratio }
      layShadow(this.kernels, this.canvas, kept.picture, box, this.black, innerBox(outline, outline.radius))
    }
    if (film.alpha) this.layCutOut(layer, film)
    else layFilm(this.kernels, this.canvas, film, layer, { isMirrored: mirror })
  }

  /** A person with nothing behind them, within the bubble's outline. */
  private layCutOut(layer: FilmLayer, film: PlanePicture): void {
    const { x, y, width, height } = layer.outline
    const [left, top] = [x, y].map((at) => Math.floor(at / 2) * 2 - 2) as [number, number]
    const size = { width: Math.ceil(width / 2) * 2 + 6, height: Math.ceil(height / 2) * 2 + 6 }
    const picture = new PlanePicture(this.kernels, size, { hasAlpha: true })
    picture.view.fill(0)
    layFilm(this.kernels, { picture, x: -left, y: -top }, film, layer, { isMirrored: layer.mirror })
    layOver(this.kernels, this.canvas, picture, { x: left, y: top, ...size })
    picture.destroy()
  }

  /** @param stretch how much wider or narrower a shadow may become before it is drawn anew */
  private shadowFor(id: string, cast: CastShadow, stretch = 1): KeptShadow {
    const key = stretch === 1 ? JSON.stringify(cast) : ''
    const { width } = cast.outline
    const kept = this.shadows.get(id)
    if (kept?.key === key && width / kept.width <= stretch && kept.width / width <= stretch) return kept
    kept?.picture.destroy()
    const { image, place } = drawShadow(cast)
    const drawn = { key, place, width, picture: this.maskOf(image) }
    this.shadows.set(id, drawn)
    return drawn
  }

  /** Of a shadow only what it covers is read. A dragged slider wants a new one for each frame. */
  private maskOf({ width, height, data }: ImageData): PlanePicture {
    const picture = new PlanePicture(this.kernels, { width, height }, { hasAlpha: true })
    const memory = new Uint8Array(this.kernels.memory.buffer)
    const [alpha, halfAlpha] = [picture.alpha!, picture.halfAlpha!]
    for (let y = 0; y < height; y += 1) {
      const row = alpha.place + y * alpha.stride
      for (let x = 0; x < width; x += 1) memory[row + x] = data[(y * width + x) * 4 + 3]!
    }
    for (let y = 0; y < halfAlpha.height; y += 1) {
      const [upper, lower] = [2 * y, Math.min(2 * y + 1, height - 1)].map((line) => alpha.place + line * alpha.stride) as [number, number]
      const row = halfAlpha.place + y * halfAlpha.stride
      for (let x = 0; x < halfAlpha.width; x += 1) {
        const [left, right] = [2 * x, Math.min(2 * x + 1, width - 1)]
        memory[row + x] = (memory[upper + left]! + memory[upper + right]! + memory[lower + left]! + memory[lower + right]! + 2) >> 2
      }
    }
    return picture
  }

  /** Reads the composed picture: whatever lies beneath is hidden. */
  private hideArea({ shape, blurPx, color }: BlurLayer): void {
    const { view: bytes, luma, u, v } = this.canvas.picture
    const [red, green, blue, opacity] = color ? channelsOf(color) : [0, 0, 0, 0]
    const cover = this.colors.planesOf(red, green, blue)
    for (const [index, { place, stride, width, height, unit }] of [luma, u, v].entries()) {
      const area = shape.map(({ x, y }) => ({ x: x / unit, y: y / unit }))
      const channel = { bytes, offset: place - luma.place, step: 1, stride, width, height }
      hideArea(channel, area, blurPx / unit, opacity > 0 ? { value: cover[index]!, opacity } : null)
    }
  }

  private sink(color: readonly number[], amount: number): void {
    const { luma, u, v } = this.canvas.picture
    for (const [index, { place, stride, height }] of [luma, u, v].entries()) {
      this.kernels.sink(place, stride * height, Math.round(color[index]!), Math.round(amount * 255))
    }
  }
}

/** All that decides over a frame's pixels, beside the pictures in it: times say only which of these are due. */
function whatIsSeen({ timeMs: _1, zoom: _2, layers, ...frame }: SceneFrame, films: NonNullable<FrameFilms['films']>) {
  const still = layers.map((layer) => {
    if (layer.kind === 'background') return { ...layer, timeMs: 0 }
    return layer.kind === 'film' ? { ...layer, timeSec: 0 } : layer
  })
  return { ...frame, layers: still, films: Object.entries(films).map(([id, film]) => [id, film && true]) }
}

const everything = { x: 0, y: 0, width: 1, height: 1 }
const size = ({ width, height }: Size): Size => ({ width, height })

const placedBy = (camera: CameraTransform, { outline, isSquareAbove, picture, shown }: PlacedPicture): PlacedPicture => ({
  isSquareAbove,
  outline: { ...seenBy(camera, outline), radius: outline.radius * camera.scale },
  picture: seenBy(camera, picture),
  shown,
})

/** A transition takes the middle of a zoom blur along. */
const blursOfVideo = (frame: SceneFrame, video: LayerOf<'video'>): Blur[] =>
  videoBlurs(frame, video).map((blur) => {
    if (blur.kind !== 'zoom') return blur
    const { canvas, transition: { scale, offsetX } } = frame
    const [middleX, middleY] = [canvas.width / 2, canvas.height / 2]
    const { x, y } = blur.center
    return { ...blur, center: { x: (x - middleX) * scale + middleX + offsetX * canvas.width, y: (y - middleY) * scale + middleY } }
  })

/** Where nothing shines through the video, before it is blurred. */
function solidPart(video: LayerOf<'video'>, frame: SceneFrame, camera: CameraTransform): Rect {
  const { outline } = placedBy(camera, overBorders(video, frame))
  return innerBox(outline, outline.radius)
}

/** Where the video, blurred by itself, covers whatever is behind it. */
function hiddenBy(video: LayerOf<'video'>, frame: SceneFrame, camera: CameraTransform): Rect | null {
  const blurs = blursOfVideo(frame, video)
  return blurs.reduce(solidAfter, solidPart(video, frame, beforeBlurs(camera, blurs)))
}

/** What of the canvas, and around it, lies on a target. */
const boxOf = ({ picture, x, y }: Target): Rect => ({ x: -x, y: -y, ...size(picture) })

const grown = ({ x, y, width, height }: Rect, room: number): Rect => ({ x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room })

function boxAround(boxes: readonly Rect[]): Rect {
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const right = Math.max(...boxes.map((box) => box.x + box.width))
  const bottom = Math.max(...boxes.map((box) => box.y + box.height))
  return { x, y, width: right - x, height: bottom - y }
}

/** A colour as projects store it: "#RRGGBB". */
const rgbOf = (color: string) => [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255) as [number, number, number]

/** The camera, with how a transition moves and enlarges what it shows. */
function cameraOf(frame: SceneFrame): CameraTransform {
  const { camera } = frame
  const { scale, x, y } = transitionCamera(frame)
  return { scale: camera.scale * scale, x: camera.x * scale + x, y: camera.y * scale + y }
}

/** Where a film covers whatever is behind it. */
function innerBox({ x, y, width, height }: Rect, radius: number): Rect {
  const rim = 2 + radius
  return { x: x + rim, y: y + rim, width: width - 2 * rim, height: height - 2 * rim }
}

/** What covers the canvas goes on beyond it as its last pixels. */
function beyondBorders({ outline, ...placed }: PlacedPicture): PlacedPicture {
  const room = outline.width
  return { ...placed, outline: { ...outline, x: outline.x - room, y: outline.y - room, width: outline.width + 2 * room, height: outline.height + 2 * room } }
}
