import { extensionHost } from '../extensions/extension-host'
import { ExtensionDrawing, renderHookFrame } from '../render/extension-drawing'
import type { DrawnOver } from '../render/processor/prepared-frame'
import type { SceneFrame, SceneProject } from '../render/scene/scene'

/**
 * What extensions draw over a film's frames, which have to come in order of time. They do so from the first frame to the
 * last as they were when the film began, whatever is switched, removed or set meanwhile.
 */
export class ExtensionLayer {
  private drawing = new ExtensionDrawing(extensionHost.kept())
  private readonly settings = extensionHost.settings.read()
  private looksBeneath = false
  /** Whether there may be anything on the canvas. Reading all of it costs as much as painting a frame. */
  private isPainted = false
  private readonly project: SceneProject
  private readonly context: CanvasRenderingContext2D

  /** Null when no extension draws as the film begins. */
  static of(project: SceneProject): ExtensionLayer | null {
    const context = extensionHost.draws() && document.createElement('canvas').getContext('2d', { willReadFrequently: true })
    return context ? new ExtensionLayer(project, context) : null
  }

  private constructor(project: SceneProject, context: CanvasRenderingContext2D) {
    this.project = project
    this.context = context
    for (const name of paintingMethods) {
      const paint = context[name] as (...values: unknown[]) => void
      context[name] = (...values: unknown[]) => {
        this.isPainted = true
        paint.apply(context, values)
      }
    }
  }

  /** @param capture gives the frame without this layer, to be closed here: asked for when an extension looks at its colours */
  draw(frame: SceneFrame, capture: () => VideoFrame): HTMLCanvasElement {
    const { context, drawing, project } = this
    const canvas = this.clear(frame)
    const described = renderHookFrame(frame, project, 0)
    const { smoothedCursor } = described
    extensionHost.setSmoothedCursor(smoothedCursor && { ...smoothedCursor, timeMs: frame.timeMs })
    drawing.follow(frame, project)
    const captured: VideoFrame[] = []
    const beneath = () => (captured[0] ??= capture())
    extensionHost.settings.showing(this.settings, () => drawing.draw(context, described, beneath))
    captured[0]?.close()
    return canvas
  }

  /** For a frame that is not painted yet. Undefined as soon as an extension looks at colours: from then on, each has to be painted first. */
  drawAhead(frame: SceneFrame): DrawnOver | null | undefined {
    if (this.looksBeneath) return undefined
    const before = this.drawing.copy()
    const over = this.drawPixels(frame, () => {
      this.looksBeneath = true
      throw new Error('The frame is drawn once more when it has been painted')
    })
    if (!this.looksBeneath) return over
    this.drawing = before
    return undefined
  }

  /** Puts back what was drawn ahead. */
  show(frame: SceneFrame, over: DrawnOver | null): HTMLCanvasElement {
    const canvas = this.clear(frame)
    if (over) this.context.putImageData(new ImageData(over.pixels, over.width, over.height), over.x, over.y)
    return canvas
  }

  private clear({ canvas: { width, height } }: SceneFrame): HTMLCanvasElement {
    const { canvas } = this.context
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    else if (this.isPainted) this.context.clearRect(0, 0, width, height)
    this.isPainted = false
    return canvas
  }

  /** As `draw`, for who lays pixels: only the part in which something was drawn. */
  drawPixels(frame: SceneFrame, capture: () => VideoFrame): DrawnOver | null {
    this.draw(frame, capture)
    if (!this.isPainted) return null
    const { width, height } = frame.canvas
    const whole = this.context.getImageData(0, 0, width, height)
    const box = drawnBox(new Uint32Array(whole.data.buffer), width, height)
    if (!box) return null
    const { data } = this.context.getImageData(box.x, box.y, box.width, box.height)
    return { ...box, pixels: data as Uint8ClampedArray<ArrayBuffer> }
  }
}

const paintingMethods = ['fill', 'stroke', 'fillRect', 'strokeRect', 'fillText', 'strokeText', 'drawImage', 'putImageData'] as const

/** Holds every pixel that isn't see-through. Begins between pairs of pixels, which share a colour in videos. */
function drawnBox(pixels: Uint32Array, width: number, height: number) {
  let top = 0
  while (top < height && isEmpty(pixels, top * width, width)) top += 1
  if (top === height) return null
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
