import type { Filter } from 'pixi.js'
import { BlurFilter, Container, Rectangle, Sprite, Texture } from 'pixi.js'
import { MotionBlurFilter } from 'pixi-filters/motion-blur'
import { ZoomBlurFilter } from 'pixi-filters/zoom-blur'
import { layerOf } from '../scene/layers'
import type { SceneFrame } from '../scene/scene'
import { CursorPainter } from './cursor-painter'
import { overBorders, roomForBlurs, transitionBlurs, videoBlurs, type Blur } from '../paint/frame-blurs'
import type { StartedRenderer } from './renderer-start'
import { ShadowPainter } from './shadow-painter'
import { VideoPicture } from './video-picture'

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
  private readonly videoFilters = new BlurFilters(3)
  private readonly transitionFilters = new BlurFilters(4)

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
    const stageBlurs = this.transitionFilters.for(transitionBlurs(frame))
    // What a transition blurs once more is needed beyond the canvas, too.
    const room = stageBlurs.length > 0 ? roomForBlurs(canvas) : 0
    const { width, height } = canvas
    const slidBy = transition.offsetX * width
    const blurs = this.videoFilters.for(videoBlurs(frame, video), room, slidBy)
    const isBlurred = blurs.length + stageBlurs.length > 0
    this.video.paint(isBlurred ? overBorders(video, frame) : video, camera.scale * this.started.renderer.resolution, video.colorMatrix)
    this.cursor?.paint(layerOf(frame, 'cursor'))
    const box = layerOf(frame, 'device-frame')?.place ?? null
    this.deviceFrame.visible = box !== null && this.deviceFrame.texture !== Texture.EMPTY
    if (box) {
      this.deviceFrame.position.set(box.x, box.y)
      this.deviceFrame.setSize(box.width, box.height)
    }

    // Filters work on the whole canvas, here as the camera's children see it: a zoom blur counts from its corner.
    const [x, y, across, down] = [-slidBy - camera.x - room, -camera.y - room, width + 2 * room, height + 2 * room].map((length) => length / camera.scale)
    const seen = new Rectangle(x, y, across, down)
    setFilters(this.videoBlurs, blurs, seen)
    setFilters(this.stage, stageBlurs, new Rectangle(0, 0, width, height))

    this.stage.pivot.set(width / 2, height / 2)
    this.stage.position.set(width / 2 + slidBy, height / 2)
    this.stage.scale.set(transition.scale)
  }

  destroy(): void {
    setFilters(this.stage, [], null)
    setFilters(this.videoBlurs, [], null)
    this.setDeviceFrame(null)
    this.cursor?.destroy()
    this.shadow.destroy()
    this.video.destroy()
    this.videoFilters.destroy()
    this.transitionFilters.destroy()
    this.stage.destroy({ children: true })
  }
}

/** The scene library's filters for the blurs of a container, kept from frame to frame. */
class BlurFilters {
  private readonly soft: BlurFilter
  private readonly move = new MotionBlurFilter({ kernelSize: 5 })
  private readonly zoom = new ZoomBlurFilter({ strength: 0, maxKernelSize: 13 })

  constructor(quality: number) {
    this.soft = new BlurFilter({ strength: 0, quality })
  }

  /**
   * @param room how far they reach beyond the canvas
   * @param slidBy how far right what they blur is moved on the canvas
   */
  for(blurs: readonly Blur[], room = 0, slidBy = 0): Filter[] {
    return blurs.map((blur): Filter => {
      if (blur.kind === 'soft') return Object.assign(this.soft, { strength: blur.strength })
      const { kind, ...settings } = blur
      if (kind === 'move') return Object.assign(this.move, settings)
      const { strength, center } = blur
      return Object.assign(this.zoom, { strength, center: { x: center.x + slidBy + room, y: center.y + room } })
    }).map((filter) => Object.assign(filter, { clipToViewport: room === 0 }))
  }

  destroy(): void {
    for (const filter of [this.soft, this.move, this.zoom]) filter.destroy()
  }
}

/** Writes a container's filters only when the list has changed: each change costs the scene library a rebuild. */
function setFilters(container: Container, filters: Filter[], area: Rectangle | null): void {
  const before = container.filters ?? []
  if (area && filters.length > 0) container.filterArea = area
  if (before.length === filters.length && filters.every((filter, index) => filter === before[index])) return
  container.filters = filters
}
