/** The page side of the scene pictures: draws frames of a project as the application does, without the application. */
import type { CursorTelemetrySample } from '../../../pages/model/cursor'
import { normalizeEditorState } from '../../../pages/model/normalize-editor-state'
import { ForwardFrameSource } from '../../../pages/media/forward-frame-source'
import { FrameCompositor } from '../../../pages/render/paint/frame-compositor'
import type { RenderBackend } from '../../../pages/render/paint/renderer-start'
import { sceneProjectOf } from '../../../pages/render/scene/project'

export interface StillRequest {
  videoUrl: string
  /** An editor's state, or the parts of it that differ from the defaults. */
  state: unknown
  cursorTelemetry: CursorTelemetrySample[]
  width: number
  height: number
  /** Source times to draw, in milliseconds. */
  timesMs: number[]
  /** How often the scene steps on its way to them. */
  fps: number
  backends?: RenderBackend[]
}

async function renderStills(request: StillRequest): Promise<string[]> {
  const { width, height, fps } = request
  const frames = new ForwardFrameSource()
  const video = await frames.initialize(request.videoUrl)
  const compositor = await FrameCompositor.create({
    project: sceneProjectOf(normalizeEditorState(request.state), request),
    canvas: { width, height },
    video,
    backends: request.backends,
  })
  try {
    const pictures: string[] = []
    let frame = 0
    for (const timeMs of [...request.timesMs].sort((a, b) => a - b)) {
      for (; (frame * 1000) / fps < timeMs; frame++) compositor.advance({ timeMs: (frame * 1000) / fps })
      const picture = await frames.getFrameAtTime(timeMs / 1000)
      if (!picture) throw new Error(`The recording has no picture at ${timeMs} ms`)
      await compositor.render(picture, { timeMs })
      picture.close()
      pictures.push(compositor.canvas.toDataURL('image/png'))
    }
    return pictures
  } finally {
    compositor.destroy()
    await frames.destroy()
  }
}

declare global {
  interface Window {
    scenePictures: { renderStills: typeof renderStills }
  }
}

window.scenePictures = { renderStills }
document.body.dataset.ready = 'true'
