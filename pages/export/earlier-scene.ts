import { createClipLookResolver } from '../render/scene/clip-look-state'
import type { SceneProject } from '../render/scene/scene'

/** What GIFs and the earlier pipeline show: clips without looks and transitions, and no avatar. All else is as in the preview. */
export const earlierScene = (project: SceneProject): SceneProject => ({ ...project, clipLooks: createClipLookResolver([], []), avatar: null, avatarRegions: [] })
