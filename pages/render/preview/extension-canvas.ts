import { extensionHost } from '../../extensions/extension-host'
import { ExtensionDrawing, renderHookFrame } from '../extension-drawing'
import type { SceneFrame, SceneProject } from '../scene/scene'

/** The drawing surface that extensions share in the preview, and what they are told of each frame. */
export class ExtensionCanvas {
  private readonly drawing = new ExtensionDrawing()

  constructor(private readonly canvas: HTMLCanvasElement) {}

  paint(frame: SceneFrame, project: SceneProject, playing: boolean, durationMs: number): void {
    const described = renderHookFrame(frame, project, durationMs)
    const { zoom, smoothedCursor, shadow, videoLayout, width, height } = described
    extensionHost.setVideoLayout(videoLayout ? { ...videoLayout, canvasWidth: width, canvasHeight: height } : null)
    extensionHost.setShadowConfig(shadow)
    extensionHost.setZoomState(zoom)
    extensionHost.setSmoothedCursor(smoothedCursor && { ...smoothedCursor, timeMs: frame.timeMs })
    if (playing) {
      for (const { interactionTimeMs, ...data } of this.drawing.follow(frame, project)) {
        extensionHost.emitEvent({ type: 'cursor:click', timeMs: interactionTimeMs, data })
      }
    } else this.drawing.restAt(frame, project)

    const draws = extensionHost.draws()
    // An empty layer over the picture would still have to be blended with it.
    this.canvas.hidden = !draws
    const context = draws && this.canvas.getContext('2d')
    if (!context) return
    if (this.canvas.width !== width || this.canvas.height !== height) Object.assign(this.canvas, { width, height })
    else context.clearRect(0, 0, width, height)
    this.drawing.draw(context, described)
  }
}
