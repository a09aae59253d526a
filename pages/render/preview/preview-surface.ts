import type { SceneFrame } from '../scene/scene'

/** The films' pictures for one frame. They stay the caller's. */
export interface PreviewPictures {
  recording: VideoFrame
  /** Of a moving wallpaper. */
  wallpaper: VideoFrame | null
}

/** What draws the preview's frames and shows them on the page. */
export interface PreviewSurface {
  /** Fills the preview's box. */
  readonly view: HTMLCanvasElement | HTMLVideoElement
  /** Pixels of the frames that it takes for one of the page's. */
  readonly pixelRatio: number
  /** How long the last frame held the page's thread. */
  readonly heldMs: number
  /**
   * Settles when the next frame may come; false when it can't draw this one. `onShown` is called once the frame is on the
   * page, or never when a newer one has taken its place before.
   */
  draw(frame: SceneFrame, pictures: PreviewPictures, onShown: () => void): Promise<boolean>
  destroy(): void
}
