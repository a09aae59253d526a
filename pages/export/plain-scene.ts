import { RenderTexture, type Container, type WebGLRenderer } from 'pixi.js'
import { assertNotLost } from '../render/paint/renderer-start'
import type { ScenePainter } from '../render/paint/scene-painter'
import type { CameraTransform } from '../render/scene/camera-transform'
import type { Rect, Size } from '../render/scene/layout'
import { layerOf, reachOf, type BlurLayer, type LayerKind, type LayerOf } from '../render/scene/layers'
import type { SceneFrame } from '../render/scene/scene'
import { blurArea } from '../render/paint/area-blur'
import type { ExportOverlays } from './export-overlays'
import { MovedShadow } from './moved-shadow'
import { paintingSteps, type PaintingStep } from './painting-steps'
import type { PlanesReadback } from './planes-readback'
import { VideoResampler, type Planes } from './video-resampler'

/** A part of the canvas that something lies over, and the texture that it is painted into. */
interface Patch {
  place: Rect
  target: RenderTexture
}

/** Far less than an eye could tell: springs come to rest slowly. */
const RESTING_PX = 0.02

const isSameCamera = (a: CameraTransform, b: CameraTransform, { width }: Size) =>
  Math.abs(a.x - b.x) < RESTING_PX && Math.abs(a.y - b.y) < RESTING_PX && Math.abs(a.scale - b.scale) * width < RESTING_PX

/** The layers that are drawn here, and in which look. A frame with any other goes to the scene's painter whole. */
const plainLayers: { readonly [Kind in LayerKind]?: (layer: LayerOf<Kind>) => boolean } = {
  background: () => true,
  'video-shadow': () => true,
  video: ({ blurPx, colorMatrix }) => blurPx < 0.05 && !colorMatrix,
  cursor: () => true,
  film: () => true,
  still: () => true,
  blur: () => true,
}

/** Nothing is blurred or on its way into another clip, and every layer is known. */
function isPlain({ layers, cameraBlur, transition }: SceneFrame): boolean {
  const isSharp = transition.blurPx < 0.05 && transition.zoomBlurStrength < 0.001
  const isStill = Math.hypot(cameraBlur.velocity.x, cameraBlur.velocity.y) <= 0.5 && cameraBlur.zoomStrength <= 0.001
  const isInPlace = !transition.dip && transition.scale === 1 && transition.offsetX === 0
  return isSharp && isStill && isInPlace && layers.every((layer) => plainLayers[layer.kind]?.(layer as never) ?? false)
}

/** The encoder gets the colours as the recording has them. */
function hasPlainColours({ format, colorSpace, codedHeight, rotation }: VideoFrame): boolean {
  const isHd = colorSpace.matrix === 'bt709' || (!colorSpace.matrix && codedHeight >= 720)
  return format === 'I420' && isHd && !colorSpace.fullRange && !rotation
}

/**
 * Draws frames without effects, for machines without a graphics card: background and shadow are painted once, the video is
 * sampled here, and only the little that lies over it comes from the scene's painter.
 */
export class PlainScene {
  private readonly renderer: WebGLRenderer
  private readonly readback: PlanesReadback
  private readonly painter: ScenePainter
  private readonly overlays: ExportOverlays
  private readonly root: Container
  /** For what lies over the video, by their size. */
  private readonly targets = new Map<string, RenderTexture>()
  /** The background alone. */
  private background: Uint8Array<ArrayBuffer> | null = null
  private shadow: MovedShadow | null = null
  /** Background and shadow for the camera below. */
  private readonly behind: Uint8Array<ArrayBuffer>
  private camera: CameraTransform | null = null
  private resampler: VideoResampler | null = null
  private source = new Uint8Array(0)
  private patch = new Uint8Array(0)

  constructor(renderer: WebGLRenderer, readback: PlanesReadback, painter: ScenePainter, overlays: ExportOverlays, root: Container) {
    this.renderer = renderer
    this.readback = readback
    this.painter = painter
    this.overlays = overlays
    this.root = root
    this.behind = new Uint8Array(readback.planes.bytes.length)
  }

  takes(frame: SceneFrame, picture: VideoFrame): boolean {
    return isPlain(frame) && hasPlainColours(picture)
  }

  /** False when the picture has to be painted after all. The scene's painter and the overlays have been given the frame. */
  async draw(frame: SceneFrame, picture: VideoFrame): Promise<boolean> {
    const { planes } = this.readback
    const size = { width: picture.visibleRect!.width, height: picture.visibleRect!.height }
    if (!this.camera || !isSameCamera(this.camera, frame.camera, frame.canvas)) {
      this.camera = { ...frame.camera }
      this.resampler = VideoResampler.plan({ camera: frame.camera, layer: layerOf(frame, 'video')! }, size, frame.canvas)
      if (this.resampler) this.paintBehind(frame)
    }
    if (!this.resampler) return false
    // The graphics library works on what lies over the video while the video itself is sampled here.
    const steps = this.paintOver(frame)
    const bytes = picture.allocationSize()
    if (this.source.length !== bytes) this.source = new Uint8Array(bytes)
    const half = Math.ceil(size.width / 2)
    const luma = size.width * size.height
    await picture.copyTo(this.source, {
      layout: [{ offset: 0, stride: size.width }, { offset: luma, stride: half }, { offset: luma + half * Math.ceil(size.height / 2), stride: half }],
    })
    planes.bytes.set(this.behind)
    this.resampler.draw(this.source, planes)
    for (const { blur, patches } of steps) {
      if (blur) blurPlanes(planes, blur)
      for (const patch of patches) blendOver(planes, patch.place, this.read(patch))
    }
    this.readback.finish()
    return true
  }

  private paintBehind(frame: SceneFrame): void {
    const { planes } = this.readback
    if (!this.background) {
      this.only(['background'], () => this.readback.begin().paint(this.root))
      this.readback.pack()
      this.background = planes.bytes.slice()
      if (layerOf(frame, 'video-shadow')) this.shadow = this.takeShadow(frame.canvas)
    }
    planes.bytes.set(this.background)
    this.shadow?.cast(planes, frame.camera, innerBox(frame))
    this.behind.set(planes.bytes)
  }

  private takeShadow(canvas: Size): MovedShadow {
    const { camera } = this.painter
    const { x, y } = camera.position
    const scale = camera.scale.x
    const target = RenderTexture.create({ ...canvas, antialias: false })
    camera.position.set(0, 0)
    camera.scale.set(1)
    this.only(['video-shadow'], () => this.renderer.render({ container: this.root, target, clear: true, clearColor: [0, 0, 0, 0] }))
    camera.position.set(x, y)
    camera.scale.set(scale)
    const shadow = new MovedShadow(canvas, this.read({ place: { x: 0, y: 0, ...canvas }, target }))
    target.destroy(true)
    return shadow
  }

  /** Paints with nothing else in sight, so that a layer added later is not frozen into what is kept. */
  private only(labels: readonly string[], paint: () => void): void {
    const { stage, camera } = this.painter
    const others = [...this.root.children.filter((view) => view !== stage), ...camera.children].filter(
      ({ label, visible }) => visible && !labels.includes(label),
    )
    for (const view of others) view.visible = false
    paint()
    for (const view of others) view.visible = true
  }

  /** What lies over the video, step by step. */
  private paintOver(frame: SceneFrame): { blur: BlurLayer | null; patches: Patch[] }[] {
    let count = 0
    const painted = paintingSteps(frame).map((step, index) => {
      const cursor = index === 0 ? cursorPlace(frame, this.painter.camera.getChildByLabel('cursor')) : null
      const places = [...(cursor ? [cursor] : []), ...step.layers.map(reachOf)]
      const patches = apart(places.map((place) => onWholeSamples(place, frame.canvas)))
        .filter(({ width, height }) => width > 0 && height > 0)
        .map((place) => ({ place, target: this.targetFor(place, count++) }))
      if (patches.length > 0) this.paintPatches(patches, step, index === 0 ? ['cursor', 'overlays'] : ['overlays'])
      return { blur: step.blur, patches }
    })
    this.root.position.set(0, 0)
    if (count > 0) this.renderer.gl.flush()
    return painted
  }

  private paintPatches(patches: readonly Patch[], step: PaintingStep, labels: readonly string[]): void {
    const paint = () => {
      for (const { place, target } of patches) {
        this.root.position.set(-place.x, -place.y)
        this.renderer.render({ container: this.root, target, clear: true, clearColor: [0, 0, 0, 0] })
      }
    }
    this.only(labels, () => this.overlays.only(step, paint))
  }

  /** Only as much is painted as is needed: a whole canvas takes a software renderer long, even when it is empty. */
  private targetFor({ width, height }: Rect, index: number): RenderTexture {
    const side = 2 ** Math.ceil(Math.log2(Math.max(width, height, 128)))
    const key = `${index} ${side}`
    const target = this.targets.get(key) ?? RenderTexture.create({ width: side, height: side, antialias: false })
    this.targets.set(key, target)
    return target
  }

  private read({ place: { width, height }, target }: Patch): Uint8Array {
    const bytes = width * height * 4
    if (this.patch.length < bytes) this.patch = new Uint8Array(bytes)
    const { gl, renderTarget } = this.renderer
    renderTarget.bind({ target, clear: false } as never)
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, this.patch)
    assertNotLost(this.renderer)
    return this.patch
  }

  destroy(): void {
    for (const target of this.targets.values()) target.destroy(true)
  }
}

/** Where the video covers whatever is behind it, on the screen. */
function innerBox({ camera: { x, y, scale }, layout: { outline } }: SceneFrame): Rect {
  const rim = 2 + outline.radius * scale
  return { x: x + outline.x * scale + rim, y: y + outline.y * scale + rim, width: outline.width * scale - 2 * rim, height: outline.height * scale - 2 * rim }
}

function cursorPlace(frame: SceneFrame, view: Container | null): Rect | null {
  const { camera } = frame
  const cursor = layerOf(frame, 'cursor')
  if (!cursor || !view) return null
  const { x, y, width, height } = view.getBounds()
  const room = 2 + Math.hypot(cursor.blur.velocity.x, cursor.blur.velocity.y) * camera.scale
  return { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room }
}

/** Colour has half as many samples, so a patch begins and ends on every second pixel. */
function onWholeSamples({ x, y, width, height }: Rect, canvas: Size): Rect {
  const even = (value: number) => Math.ceil(value / 2) * 2
  const from = { x: Math.max(0, Math.floor(x / 2) * 2), y: Math.max(0, Math.floor(y / 2) * 2) }
  return { ...from, width: Math.min(canvas.width, even(x + width)) - from.x, height: Math.min(canvas.height, even(y + height)) - from.y }
}

/** What overlaps is read as one, or it would be laid over the picture twice. */
function apart(places: readonly Rect[]): Rect[] {
  const separate: Rect[] = []
  for (let place of places) {
    for (let at; (at = separate.findIndex((other) => overlap(place, other))) >= 0; ) place = around(place, separate.splice(at, 1)[0]!)
    separate.push(place)
  }
  return separate
}

const overlap = (a: Rect, b: Rect) => a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

function around(a: Rect, b: Rect): Rect {
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return { x, y, width: Math.max(a.x + a.width, b.x + b.width) - x, height: Math.max(a.y + a.height, b.y + b.height) - y }
}

/** Colour has half as many samples, each of which is blurred when one of its four pixels is. */
function blurPlanes({ bytes, stride, size: { width, height } }: Planes, { outline, blurPx }: BlurLayer): void {
  blurArea({ bytes, offset: 0, step: 1, stride, width, height }, outline, blurPx)
  const luma = stride * height
  const half = { x: outline.x / 2, y: outline.y / 2, width: outline.width / 2, height: outline.height / 2, radius: outline.radius / 2 }
  for (const offset of [luma, luma * 1.25]) {
    blurArea({ bytes, offset, step: 1, stride: stride / 2, width: width / 2, height: height / 2 }, half, blurPx / 2)
  }
}

/** Lays premultiplied colours over the planes, in the same proportions as the packing shader. */
function blendOver({ bytes, stride, size }: Planes, { x, y, width, height }: Rect, patch: Uint8Array): void {
  const luma = stride * size.height
  for (let row = 0; row < height; row += 2) {
    for (let column = 0; column < width; column += 2) {
      let alpha = 0
      let brightness = 0
      let red = 0
      let blue = 0
      for (let corner = 0; corner < 4; corner += 1) {
        const dx = column + (corner & 1)
        const dy = row + (corner >> 1)
        const from = (dy * width + dx) * 4
        const opacity = patch[from + 3]!
        if (opacity === 0) continue
        const light = 0.2126 * patch[from]! + 0.7152 * patch[from + 1]! + 0.0722 * patch[from + 2]!
        const at = (y + dy) * stride + x + dx
        bytes[at] = Math.round((bytes[at]! * (255 - opacity) + 16 * opacity + 219 * light) / 255)
        alpha += opacity
        brightness += light
        red += patch[from]!
        blue += patch[from + 2]!
      }
      if (alpha === 0) continue
      const at = luma + ((y + row) >> 1) * (stride / 2) + ((x + column) >> 1)
      const blend = (before: number, difference: number) => Math.round((before * (1020 - alpha) + 128 * alpha + 224 * difference) / 1020)
      bytes[at] = blend(bytes[at]!, (blue - brightness) / 1.8556)
      bytes[at + luma / 4] = blend(bytes[at + luma / 4]!, (red - brightness) / 1.5748)
    }
  }
}
