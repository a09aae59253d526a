// The page's side of export-speed.ts.

import type { ExportRenderer } from '../pages/export/export-renderer'
import { ModernFrameRenderer } from '../pages/export/modern-frame-renderer'
import { VideoExporter } from '../pages/export/video-exporter'
import { normalizeEditorState } from '../pages/model/normalize-editor-state'
import { sceneProjectOf } from '../pages/render/scene/project'
import { silentFilm } from '../testing/silent-film'

/** Hands each frame on as it was decoded. */
class NothingDrawn implements ExportRenderer {
  readonly backend = 'none'
  readonly missingMedia = []
  private frame: VideoFrame | null = null
  async initialize() {}
  async renderFrame(frame: VideoFrame) {
    this.frame?.close()
    this.frame = frame.clone()
  }
  capture(timestamp: number, duration: number) {
    return new VideoFrame(this.frame!, { timestamp, duration })
  }
  destroy() {
    this.frame?.close()
  }
}

export interface SpeedJob {
  videoUrl: string
  width: number
  height: number
  /** An editor's state; null draws nothing. */
  state: object | null
  cursorTelemetry: object[]
}

export async function measure({ videoUrl, width, height, state, cursorTelemetry }: SpeedJob): Promise<{ framesPerSecond: number; renderMs: number; waitMs: number }> {
  const result = await new VideoExporter({
    videoUrl, width, height, frameRate: 30, bitrate: 16_000_000, backendPreference: 'webcodecs',
    createRenderer: () => state ? new ModernFrameRenderer({ width, height, project: sceneProjectOf(normalizeEditorState(state), { cursorTelemetry: cursorTelemetry as never }) }) : new NothingDrawn(),
    createAudio: () => silentFilm,
  }).export()
  if (!result.success) throw new Error(result.error)
  const { frameCount, decodeLoopMs, averageRenderFrameMs = 0, averageEncodeWaitMs = 0 } = result.metrics
  return { framesPerSecond: (frameCount * 1000) / decodeLoopMs, renderMs: averageRenderFrameMs, waitMs: averageEncodeWaitMs }
}
