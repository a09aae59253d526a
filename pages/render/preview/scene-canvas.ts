/*
 * Paints scene frames on the page's own thread with a WebGL or WebGPU renderer, which has to be
 * started before an instance can exist. A draw uploads the recording if it is another picture than
 * last time, then paints the scene and renders it without a pause in between. The wallpaper's
 * picture stays unused here.
 */
import type { DeviceFrame } from '../assets/device-frame'
import type { StartedRenderer } from '../graphics-card/renderer-start'
import { startRenderer } from '../graphics-card/renderer-start'
import { ScenePainter } from '../graphics-card/scene-painter'
import type { Size } from '../scene/layout'
import type { SceneFrame } from '../scene/scene'
import type { PreviewPictures, PreviewSurface } from './preview-surface'

/** Draws with the scene library, on a canvas that lets the page's background through. */
export class SceneCanvas implements PreviewSurface {
  private readonly started: StartedRenderer
  private readonly painter: ScenePainter
  private uploaded: VideoFrame | null = null
  private isDestroyed = false
  /** The renderer itself draws finer than the page. */
  readonly pixelRatio = 1
  heldMs = 0

  /** @param hasCursor false when the cursor's pictures could not be loaded */
  static async start(hasCursor: boolean): Promise<SceneCanvas> {
    // This size holds only until the first resize.
    const size = { width: 16, height: 16, resolution: window.devicePixelRatio || 1 }
    return new SceneCanvas(await startRenderer(['webgl', 'webgpu'], size, 'No supported preview renderer was available.'), hasCursor)
  }

  private constructor(started: StartedRenderer, hasCursor: boolean) {
    this.started = started
    this.painter = new ScenePainter(started, hasCursor)
    this.view.className = 'absolute inset-0 size-full'
  }

  get view(): HTMLCanvasElement {
    return this.started.renderer.canvas
  }

  setDeviceFrame(frame: DeviceFrame | null): void {
    this.painter.setDeviceFrame(frame?.picture ?? null)
  }

  resize({ width, height }: Size): void {
    this.started.renderer.resize(width, height)
  }

  async draw(frame: SceneFrame, { recording }: PreviewPictures, onShown: () => void): Promise<true> {
    // A scene that moves over a resting picture costs no second upload, as the same VideoFrame
    // object is recognised. The frame stays the caller's, so it is not closed here.
    if (this.uploaded !== recording) {
      this.uploaded = recording
      await this.painter.video.show(recording)
    }
    // The renderer may have been destroyed while the upload was awaited, and must not be painted
    // with after that.
    if (this.isDestroyed) return true
    // Counts painting and rendering but not the upload. The stage waits at least twice this long
    // between moments.
    const startedAt = performance.now()
    this.painter.paint(frame)
    this.started.renderer.render(this.painter.stage)
    this.heldMs = performance.now() - startedAt
    onShown()
    return true
  }

  destroy(): void {
    this.isDestroyed = true
    this.painter.destroy()
    this.started.renderer.destroy({ removeView: true })
  }
}
