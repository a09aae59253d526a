import type { AvatarOverlay, AvatarSpotlightRegion } from '../../model/bubble'
import { regionsToSource } from '../../model/clip-map'
import type { CursorTelemetrySample } from '../../model/cursor'
import type { EditorState } from '../../model/editor-state'
import { isEdgeToEdge } from '../../model/framing'
import { narrationSpan } from '../../model/heard-sounds'
import { playedRegions, playedTimeline } from '../../model/played-timeline'
import { keptCaptions } from './captions'
import { createClipLookResolver } from './clip-look-state'
import type { SceneProject } from './scene'

export interface SceneSources {
  /** Already looped when the project asks for it. */
  cursorTelemetry: readonly CursorTelemetrySample[]
  avatar?: AvatarOverlay | null
  avatarRegions?: readonly AvatarSpotlightRegion[]
}

/** An editor's state as painters take it: with its regions on the recording's clock. */
export function sceneProjectOf(state: EditorState, sources: SceneSources): SceneProject {
  return {
    ...state,
    // Whoever has removed the background never sees it, also where a transition moves the recording aside.
    wallpaper: isEdgeToEdge(state) && !state.frame ? '#000000' : state.wallpaper,
    played: playedTimeline(state.clipRegions, Infinity),
    zoomRegions: regionsToSource(state.zoomRegions, state.clipRegions),
    annotationRegions: regionsToSource(state.annotationRegions, state.clipRegions),
    autoCaptions: keptCaptions(state.autoCaptions, state.trimRegions),
    clipLooks: createClipLookResolver(state.clipRegions, state.clipTransitions),
    cursorTelemetry: sources.cursorTelemetry,
    avatar: sources.avatar ?? null,
    avatarStartMs: narrationSpan(state).startMs,
    avatarRegions: playedRegions(sources.avatarRegions ?? [], state.clipRegions),
  }
}
