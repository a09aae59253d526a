import { extensionHost } from '../../extensions/extension-host'
import { cameraHookPhases, overlayHookPhases, type RenderHookFrame } from '../../extensions/render-hook'
import { extensionDrawing } from '../extension-port'
import { applyCameraToContext } from '../scene/camera-transform'
import { mapMaskPointToCanvas, mapSmoothedCursorToCanvas } from '../scene/cursor-point'
import { nearestSample, sampleIndexAt } from '../scene/cursor-samples'
import { layerOf } from '../scene/layers'
import type { SceneFrame, SceneProject } from '../scene/scene'

/** A click older than this was shown before the playhead came here. */
const newClickMs = 100

/** Describes a drawn frame to extensions. */
function renderHookFrame(frame: SceneFrame, project: SceneProject, durationMs: number): RenderHookFrame {
  const { maskRect } = frame.layout
  const { sourceCrop: _, ...mask } = maskRect
  const mapping = { maskRect, canvasWidth: frame.canvas.width, canvasHeight: frame.canvas.height }
  const smoothedCursor = mapSmoothedCursorToCanvas(layerOf(frame, 'cursor')?.snapshot ?? null, mapping)
  const recorded = nearestSample(project.cursorTelemetry, frame.timeMs)
  const at = smoothedCursor ?? (recorded && mapMaskPointToCanvas(recorded, mapping))
  return {
    ...frame.canvas,
    timeMs: frame.timeMs,
    durationMs,
    cursor: at && { cx: at.cx, cy: at.cy, interactionType: recorded?.interactionType },
    smoothedCursor,
    ...(mask.width > 0 && { videoLayout: { maskRect: mask, borderRadius: project.borderRadius, padding: project.padding } }),
    zoom: { scale: frame.zoom.scale, focusX: frame.zoom.focusX, focusY: frame.zoom.focusY, progress: frame.zoom.progress },
    shadow: { enabled: project.shadowIntensity > 0, intensity: project.shadowIntensity },
    sceneTransform: frame.camera,
  }
}

/** The drawing surface that extensions share in the preview, and what they are told of each frame. */
export class ExtensionCanvas {
  private lastClickMs = -1
  private used = false

  constructor(private readonly canvas: HTMLCanvasElement) {}

  paint(frame: SceneFrame, project: SceneProject, playing: boolean, durationMs: number): void {
    const drawing = extensionDrawing()
    const described = renderHookFrame(frame, project, durationMs)
    extensionHost.setZoomState(described.zoom)
    extensionHost.setSmoothedCursor(described.smoothedCursor && { ...described.smoothedCursor, timeMs: frame.timeMs })
    if (playing) this.passOnClick(frame, project)
    else drawing.clearCursorEffects()

    const draws =
      extensionHost.hasCursorEffects() ||
      [...cameraHookPhases, ...overlayHookPhases].some((phase) => extensionHost.hasRenderHooks(phase))
    if (!draws && !this.used) return
    const context = this.canvas.getContext('2d')
    if (!context) return
    // An empty layer over the picture still has to be blended with it.
    this.canvas.hidden = !draws
    this.used = draws
    const { width, height } = frame.canvas
    if (this.canvas.width !== width || this.canvas.height !== height) Object.assign(this.canvas, { width, height })
    else context.clearRect(0, 0, width, height)
    if (!draws) return

    context.save()
    applyCameraToContext(context, frame.camera)
    for (const phase of cameraHookPhases) drawing.runRenderHooks(phase, context, described)
    drawing.runCursorEffects(context, frame.timeMs, width, height, described)
    context.restore()
    for (const phase of overlayHookPhases) drawing.runRenderHooks(phase, context, described)
  }

  private passOnClick(frame: SceneFrame, project: SceneProject): void {
    const sample = project.cursorTelemetry[sampleIndexAt(project.cursorTelemetry, frame.timeMs)]
    if (!sample || sample.timeMs === this.lastClickMs || frame.timeMs - sample.timeMs > newClickMs) return
    if (!sample.interactionType || sample.interactionType === 'move') return
    this.lastClickMs = sample.timeMs
    const { canvas, layout } = frame
    const { cx, cy } = mapMaskPointToCanvas(sample, { ...layout, canvasWidth: canvas.width, canvasHeight: canvas.height })!
    const { interactionType } = sample
    extensionHost.emitEvent({ type: 'cursor:click', timeMs: sample.timeMs, data: { cx, cy, interactionType } })
    extensionDrawing().queueCursorEffectInteraction(sample.timeMs, cx, cy, interactionType)
  }
}
