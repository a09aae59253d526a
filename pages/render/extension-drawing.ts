import { CursorEffectQueue, type CursorEffectInteraction } from '../extensions/cursor-effect-queue'
import { extensionHost } from '../extensions/extension-host'
import type { DrawingRegistrations } from '../extensions/registrations'
import { cameraHookPhases, overlayHookPhases, type RenderHookFrame } from '../extensions/render-hook'
import { runRenderHooks, type PictureBeneath } from '../extensions/run-render-hooks'
import type { CursorTelemetrySample } from '../model/cursor'
import { applyCameraToContext } from './scene/camera-transform'
import { projectCursorIntoCrop, sampleIndexAt } from '../model/cursor-path'
import { mapMaskPointToCanvas, mapSmoothedCursorToCanvas } from './scene/cursor-point'
import { nearestSample } from './scene/cursor-samples'
import { layerOf } from './scene/layers'
import { playsThrough } from './scene/played-steps'
import type { SceneFrame, SceneProject } from './scene/scene'

/** After a jump, only clicks as young as this are still drawn. */
const newClickMs = 100

const mappingOf = ({ canvas, layout }: SceneFrame) => ({ maskRect: layout.maskRect, canvasWidth: canvas.width, canvasHeight: canvas.height })

/** Where a recorded place lies on the canvas, and whether the crop has left it there. */
function placeOnCanvas(sample: CursorTelemetrySample, frame: SceneFrame) {
  const inCrop = projectCursorIntoCrop(sample, frame.layout.maskRect.sourceCrop)
  return { ...mapMaskPointToCanvas(inCrop, mappingOf(frame))!, interactionType: sample.interactionType }
}

/** Describes a drawn frame to extensions. */
export function renderHookFrame(frame: SceneFrame, project: SceneProject, durationMs: number): RenderHookFrame {
  const { sourceCrop: _, ...maskRect } = frame.layout.maskRect
  const smoothedCursor = mapSmoothedCursorToCanvas(layerOf(frame, 'cursor')?.snapshot ?? null, mappingOf(frame))
  const nearest = nearestSample(project.cursorTelemetry, frame.timeMs)
  const recorded = nearest && placeOnCanvas(nearest, frame)
  const at = smoothedCursor ?? recorded
  const { scale, focusX, focusY, progress } = frame.zoom
  return {
    ...frame.canvas,
    timeMs: frame.timeMs,
    durationMs,
    cursor: at && { cx: at.cx, cy: at.cy, interactionType: recorded?.interactionType },
    smoothedCursor,
    ...(maskRect.width > 0 && { videoLayout: { maskRect, borderRadius: frame.layout.outline.radius > 0 ? project.borderRadius : 0, padding: project.padding } }),
    zoom: { scale, focusX, focusY, progress },
    shadow: { enabled: project.shadowIntensity > 0, intensity: project.shadowIntensity },
    sceneTransform: frame.camera,
  }
}

/** Lets extensions draw over the frames of one run through a video, be it the preview's or an export's. */
export class ExtensionDrawing {
  /** The last frame up to which clicks have been handed on. */
  private heardMs: number | null = null

  constructor(private readonly extensions: DrawingRegistrations = extensionHost, private readonly effects = new CursorEffectQueue(extensions)) {}

  /** To go back to when a frame has to be drawn once more. */
  copy(): ExtensionDrawing {
    const copy = new ExtensionDrawing(this.extensions, this.effects.copy())
    copy.heardMs = this.heardMs
    return copy
  }

  /** Goes on to a frame that plays. Answers what the cursor did since the one before. */
  follow(frame: SceneFrame, project: SceneProject): CursorEffectInteraction[] {
    const { timeMs } = frame
    if (this.heardMs !== null && timeMs < this.heardMs) this.forget()
    const heardMs = this.heardMs ?? -Infinity
    const fromMs = playsThrough(project.trimRegions, heardMs, timeMs) ? heardMs : Math.max(heardMs, timeMs - newClickMs)
    this.heardMs = timeMs
    const samples = project.cursorTelemetry
    const since = samples.slice(sampleIndexAt(samples, fromMs) + 1, sampleIndexAt(samples, timeMs) + 1)
    return since.flatMap((sample) => {
      const { visible, cx, cy, interactionType } = placeOnCanvas(sample, frame)
      if (!interactionType || interactionType === 'move') return []
      if (visible) this.effects.queueCursorEffectInteraction(sample.timeMs, cx, cy, interactionType)
      return [{ interactionTimeMs: sample.timeMs, cx, cy, interactionType }]
    })
  }

  /** Paused at a frame: what was being drawn stays, unless a jump has led here. */
  restAt(frame: SceneFrame, { trimRegions, cursorTelemetry }: SceneProject): void {
    const hasJumped = this.heardMs !== null && !playsThrough(trimRegions, this.heardMs, frame.timeMs)
    if (hasJumped || cursorTelemetry.length === 0) return this.forget()
    // Whoever pauses may lay out the picture anew.
    this.effects.place((clickedMs) => {
      const { cx, cy } = placeOnCanvas(nearestSample(cursorTelemetry, clickedMs)!, frame)
      return { cx, cy }
    })
  }

  private forget(): void {
    this.heardMs = null
    this.effects.clear()
  }

  /** Runs the hooks and cursor effects on a context that is as large as the frame. */
  draw(context: CanvasRenderingContext2D, frame: RenderHookFrame, beneath?: PictureBeneath): void {
    context.save()
    applyCameraToContext(context, frame.sceneTransform)
    for (const phase of cameraHookPhases) runRenderHooks(phase, context, frame, beneath, this.extensions)
    this.effects.runCursorEffects(context, frame.timeMs, frame.width, frame.height, frame)
    context.restore()
    for (const phase of overlayHookPhases) runRenderHooks(phase, context, frame, beneath, this.extensions)
  }
}
