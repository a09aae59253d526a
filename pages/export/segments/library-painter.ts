/*
 * Queues requests to draw a scene and hands the decoded pictures of each to one shared renderer,
 * through fields that its film and extension callbacks read; the result is a capture of what was
 * drawn. Construction starts the renderer, and the first frame waits for that.
 */
import type { SceneFrame, SceneProject, SceneSizes } from '../../render/scene/scene'
import type { ExtensionLayer } from '../extension-layer'
import type { Film } from '../film'
import { ModernFrameRenderer } from '../modern-frame-renderer'
import type { FilmFrames, FrameAhead } from './segment-messages'

/** Closed once the frame is drawn. */
export interface DecodedPictures {
  recording: VideoFrame
  films: FilmFrames
  over: FrameAhead['over']
}

/** Draws single frames of a film with the scene library, from the pictures that a worker has decoded. */
export class LibraryPainter {
  frameCount = 0
  private readonly renderer: ModernFrameRenderer
  private films: FilmFrames = {}
  private over: FrameAhead['over']
  /** One frame at a time, whichever worker asks. */
  private drawing: Promise<unknown>

  constructor(project: SceneProject, sizes: SceneSizes, colorSpace: VideoColorSpaceInit, extensions: ExtensionLayer | null) {
    const openFilm = async (id: keyof FilmFrames): Promise<Film> => ({
      size: (id !== 'wallpaper' && sizes.films?.[id]) || sizes.canvas,
      pictureAt: async () => this.films[id]?.clone() ?? null,
      destroy() {},
    })
    const layer: Pick<ExtensionLayer, 'draw'> | null = extensions && {
      // `undefined` means that the extensions must see this frame first, so they draw on it now;
      // null or a value was settled before and is passed to `show`.
      draw: (frame, capture) => (this.over === undefined ? extensions.draw(frame, capture) : extensions.show(frame, this.over)),
    }
    this.renderer = new ModernFrameRenderer({ ...sizes.canvas, project, openFilm, colorSpace, extensions: layer })
    this.drawing = this.renderer.initialize(sizes.video)
  }

  draw(scene: SceneFrame, pictures: DecodedPictures): Promise<VideoFrame> {
    const drawn = this.drawing.then(() => this.drawNow(scene, pictures))
    // The queue swallows a failure so that the next frame still gets its turn; the caller learns
    // of it through `drawn`.
    this.drawing = drawn.catch(() => {})
    return drawn
  }

  private async drawNow(scene: SceneFrame, { recording, films, over }: DecodedPictures): Promise<VideoFrame> {
    // Set only when the frame's turn comes: in `draw`, a second request would replace the pictures
    // of the one still being drawn.
    this.films = films
    this.over = over
    try {
      await this.renderer.renderScene(scene, recording)
      this.frameCount += 1
      return this.renderer.capture(0, 0)
    } finally {
      recording.close()
      for (const film of Object.values(films)) film?.close()
    }
  }

  destroy(): void {
    this.renderer.destroy()
  }
}
