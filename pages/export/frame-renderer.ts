import { createClipLookResolver } from '../render/scene/clip-look-state'
import type { SceneProject } from '../render/scene/scene'
import { ModernFrameRenderer, type ModernFrameRendererConfig } from './modern-frame-renderer'

/** What the earlier pipeline and GIFs show: clips without looks and transitions, and no avatar. All else is as in the preview. */
export const earlierScene = (project: SceneProject): SceneProject => ({ ...project, clipLooks: createClipLookResolver([], []), avatar: null, avatarRegions: [] })

/** The earlier renderer of whole frames. */
export class FrameRenderer extends ModernFrameRenderer {
  constructor(config: ModernFrameRendererConfig) {
    super({ ...config, project: earlierScene(config.project) })
  }
}
