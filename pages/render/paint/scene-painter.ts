import type { Filter } from 'pixi.js'
import { BlurFilter, Container, Rectangle, Sprite, Texture } from 'pixi.js'
import { MotionBlurFilter } from 'pixi-filters/motion-blur'
import { ZoomBlurFilter } from 'pixi-filters/zoom-blur'
import type { CameraBlur } from '../scene/camera-blur'
import type { PlacedPicture, VideoLayer } from '../scene/layers'
import { layerOf } from '../scene/layers'
import type { SceneFrame } from '../scene/scene'
import { CursorPainter } from './cursor-painter'
import type { StartedRenderer } from './renderer-start'
import { ShadowPainter } from './shadow-painter'
import { VideoPicture } from './video-picture'

/** Blur that no eye would miss. */
const faintestBlurPx = 0.05

/**
 * Paints what the camera shows of a scene frame: the video with its shadow, the device frame and the cursor. Layers keep
 * their place from frame to frame; a filter is there only while it does something.
 */
export class ScenePainter {
  /** Moved and blurred by transitions. */
  readonly stage = new Container({ label: 'scene' })
  readonly camera = new Container({ label: 'camera' })
  private readonly deviceFrame = new Sprite({ label: 'device-frame', visible: false })
  readonly video: VideoPicture
  private readonly shadow = new ShadowPainter()
  private readonly cursor: CursorPainter | null
  private readonly videoBlurs = new Container({ label: 'video' })
  private readonly clipBlur = new BlurFilter({ strength: 0, quality: 3 })
  private readonly motionBlur = new MotionBlurFilter({ kernelSize: 5 })
  private readonly zoomBlur = new ZoomBlurFilter({ strength: 0, maxKernelSize: 13 })
  private readonly transitionBlur = new BlurFilter({ strength: 0, quality: 4 })
  private readonly transitionZoomBlur = new ZoomBlurFilter({ strength: 0, maxKernelSize: 13 })

  /** @param withCursor false when the cursor's pictures could not be loaded */
  constructor(
    private readonly started: StartedRenderer,
    withCursor: boolean,
  ) {
    this.video = new VideoPicture(started)
    this.cursor = withCursor ? new CursorPainter() : null
    this.videoBlurs.addChild(this.video.view)
    this.camera.addChild(this.shadow.view, this.videoBlurs, this.deviceFrame)
    if (this.cursor) this.camera.addChild(this.cursor.view)
    this.stage.addChild(this.camera)
  }

  /** The picture of the device frame around the video. */
  setDeviceFrame(picture: HTMLImageElement | HTMLCanvasElement | null): void {
    const before = this.deviceFrame.texture
    this.deviceFrame.texture = picture ? Texture.from(picture, true) : Texture.EMPTY
    if (before !== Texture.EMPTY) before.destroy(true)
  }

  paint(frame: SceneFrame): void {
    const { camera, canvas, transition } = frame
    this.camera.scale.set(camera.scale)
    this.camera.position.set(camera.x, camera.y)

    const video = layerOf(frame, 'video')!
    this.shadow.paint(layerOf(frame, 'video-shadow'))
    const blurs = [...this.clipBlurs(video.blurPx), ...this.cameraBlurs(frame.cameraBlur)]
    const transitionBlurs = this.transitionBlurs(frame)
    const isBlurred = blurs.length + transitionBlurs.length > 0
    this.video.paint(isBlurred ? overBorders(video, frame) : video, camera.scale * this.started.renderer.resolution, video.colorMatrix)
    this.cursor?.paint(layerOf(frame, 'cursor'))
    const box = layerOf(frame, 'device-frame')?.place ?? null
    this.deviceFrame.visible = box !== null && this.deviceFrame.texture !== Texture.EMPTY
    if (box) {
      this.deviceFrame.position.set(box.x, box.y)
      this.deviceFrame.setSize(box.width, box.height)
    }

    // Filters work on the whole canvas, here as the camera's children see it: a zoom blur counts from its corner.
    const { width, height } = canvas
    const seen = new Rectangle(-camera.x / camera.scale, -camera.y / camera.scale, width / camera.scale, height / camera.scale)
    setFilters(this.videoBlurs, blurs, seen)
    setFilters(this.stage, transitionBlurs, new Rectangle(0, 0, width, height))

    this.stage.pivot.set(width / 2, height / 2)
    this.stage.position.set(width / 2 + transition.offsetX * width, height / 2)
    this.stage.scale.set(transition.scale)
  }

  destroy(): void {
    setFilters(this.stage, [], null)
    setFilters(this.videoBlurs, [], null)
    this.setDeviceFrame(null)
    this.cursor?.destroy()
    this.shadow.destroy()
    this.video.destroy()
    for (const filter of [this.clipBlur, this.motionBlur, this.zoomBlur, this.transitionBlur, this.transitionZoomBlur]) filter.destroy()
    this.stage.destroy({ children: true })
  }

  private clipBlurs(blurPx: number): Filter[] {
    if (blurPx <= faintestBlurPx) return []
    this.clipBlur.strength = blurPx
    return [this.clipBlur]
  }

  private cameraBlurs({ velocity, kernelSize, offset, zoomStrength, zoomCenter }: Readonly<CameraBlur>): Filter[] {
    const filters: Filter[] = []
    if (Math.hypot(velocity.x, velocity.y) > 0.5) {
      this.motionBlur.velocity = velocity
      this.motionBlur.kernelSize = kernelSize
      this.motionBlur.offset = offset
      filters.push(this.motionBlur)
    }
    if (zoomStrength > 0.001) {
      this.zoomBlur.strength = zoomStrength
      this.zoomBlur.center = zoomCenter
      filters.push(this.zoomBlur)
    }
    return filters
  }

  private transitionBlurs({ transition, canvas }: SceneFrame): Filter[] {
    const filters: Filter[] = []
    if (transition.blurPx > faintestBlurPx) {
      this.transitionBlur.strength = transition.blurPx
      filters.push(this.transitionBlur)
    }
    if (transition.zoomBlurStrength > 0.001) {
      this.transitionZoomBlur.strength = transition.zoomBlurStrength
      this.transitionZoomBlur.center = { x: canvas.width / 2, y: canvas.height / 2 }
      filters.push(this.transitionZoomBlur)
    }
    return filters
  }
}

/**
 * A blur mixes in what lies beyond the canvas. Where the video covers it whole, that is its own rim, which the picture
 * repeats outside its bounds; nothing there would let the background in at the borders.
 */
function overBorders(video: VideoLayer, { canvas, transition }: SceneFrame): PlacedPicture {
  const { x, y, width, height, radius } = video.outline
  const covers = x < 0.5 && y < 0.5 && x + width > canvas.width - 0.5 && y + height > canvas.height - 0.5
  if (!covers || radius > 0.5 || transition.scale < 1 || transition.offsetX !== 0) return video
  const room = canvas.height / 4
  return { ...video, outline: { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room, radius: 0 } }
}

/** Writes a container's filters only when the list has changed: each change costs the scene library a rebuild. */
function setFilters(container: Container, filters: Filter[], area: Rectangle | null): void {
  const before = container.filters ?? []
  if (area && filters.length > 0) container.filterArea = area
  if (before.length === filters.length && filters.every((filter, index) => filter === before[index])) return
  container.filters = filters
}
