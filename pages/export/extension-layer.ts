import { extensionHost } from '../extensions/extension-host'
import { drawsExtensions, ExtensionDrawing, renderHookFrame } from '../render/extension-drawing'
import type { DrawnOver } from '../render/planes/scene-picture'
import type { SceneFrame, SceneProject } from '../render/scene/scene'

/** What extensions draw over a film's frames, which have to come in order of time. */
export class ExtensionLayer {
  private readonly drawing = new ExtensionDrawing()
  private readonly project: SceneProject
  private readonly context: CanvasRenderingContext2D

  /** Null when no extension draws as the film begins. */
  static of(project: SceneProject): ExtensionLayer | null {
    const context = drawsExtensions() && document.createElement('canvas').getContext('2d', { willReadFrequently: true })
    return context ? new ExtensionLayer(project, context) : null
  }

  private constructor(project: SceneProject, context: CanvasRenderingContext2D) {
    this.project = project
    this.context = context
  }

  /** @param capture gives the frame without this layer, to be closed here: asked for when an extension looks at its colours */
  draw(frame: SceneFrame, capture: () => VideoFrame): HTMLCanvasElement {
    const { context, drawing, project } = this
    const { canvas } = context
    const { width, height } = frame.canvas
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    else context.clearRect(0, 0, width, height)

    const described = renderHookFrame(frame, project, 0)
    const { smoothedCursor } = described
    extensionHost.setSmoothedCursor(smoothedCursor && { ...smoothedCursor, timeMs: frame.timeMs })
    drawing.follow(frame, project)
    const captured: VideoFrame[] = []
    drawing.draw(context, described, () => (captured[0] ??= capture()))
    captured[0]?.close()
    return canvas
  }

  /** As `draw`, for who lays pixels: only the part in which something was drawn. */
  drawPixels(frame: SceneFrame, capture: () => VideoFrame): DrawnOver | null {
    this.draw(frame, capture)
    const { width, height } = frame.canvas
    const whole = this.context.getImageData(0, 0, width, height)
    const box = drawnBox(new Uint32Array(whole.data.buffer), width, height)
    if (!box) return null
    const { data } = this.context.getImageData(box.x, box.y, box.width, box.height)
    return { ...box, pixels: data as Uint8ClampedArray<ArrayBuffer> }
  }
}

/** Holds every pixel that isn't see-through. Begins between pairs of pixels, which share a colour in videos. */
function drawnBox(pixels: Uint32Array, width: number, height: number) {
  const first = pixels.findIndex((pixel) => pixel !== 0)
  if (first < 0) return null
  const top = Math.floor(first / width)
  let bottom = height - 1
  while (isEmpty(pixels, bottom * width, width)) bottom -= 1
  let left = width
  let right = -1
  for (let y = top; y <= bottom; y += 1) {
    const row = y * width
    for (let x = 0; x < left; x += 1) if (pixels[row + x] !== 0) left = x
    for (let x = width - 1; x > right; x -= 1) if (pixels[row + x] !== 0) right = x
  }
  const x = left - (left % 2)
  const y = top - (top % 2)
  return { x, y, width: right + 1 - x, height: bottom + 1 - y }
}

function isEmpty(pixels: Uint32Array, from: number, count: number): boolean {
  for (let at = from; at < from + count; at += 1) if (pixels[at] !== 0) return false
  return true
}
