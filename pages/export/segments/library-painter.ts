import type { SceneFrame, SceneProject, SceneSizes } from '../../render/scene/scene'
import type { ExtensionLayer } from '../extension-layer'
import type { Film } from '../film'
import { ModernFrameRenderer } from '../modern-frame-renderer'
import type { FilmFrames } from './segment-messages'

/** Closed once the frame is drawn. */
export interface DecodedPictures {
  recording: VideoFrame
  films: FilmFrames
}

/** Draws single frames of a film with the scene library, from the pictures that a worker has decoded. */
export class LibraryPainter {
  frameCount = 0
  private readonly renderer: ModernFrameRenderer
  private films: FilmFrames = {}
  /** One frame at a time, whichever worker asks. */
  private drawing: Promise<unknown>

  constructor(project: SceneProject, sizes: SceneSizes, colorSpace: VideoColorSpaceInit, extensions: ExtensionLayer | null) {
    const openFilm = async (id: keyof FilmFrames): Promise<Film> => ({
      size: (id !== 'wallpaper' && sizes.films?.[id]) || sizes.canvas,
      pictureAt: async () => this.films[id]?.clone() ?? null,
      destroy() {},
    })
    this.renderer = new ModernFrameRenderer({ ...sizes.canvas, project, openFilm, colorSpace, extensions })
    this.drawing = this.renderer.initialize(sizes.video)
  }

  draw(scene: SceneFrame, pictures: DecodedPictures): Promise<VideoFrame> {
    const drawn = this.drawing.then(() => this.drawNow(scene, pictures))
    this.drawing = drawn.catch(() => {})
    return drawn
  }

  private async drawNow(scene: SceneFrame, { recording, films }: DecodedPictures): Promise<VideoFrame> {
    this.films = films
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
