import { aspectRatioToNumber } from '../../model/framing'
import type { CursorTelemetrySample } from '../../model/cursor'
import type { EditorDocument } from '../../model/editor-document'
import { sceneProjectOf } from '../../render/scene/project'
import type { SceneProject } from '../../render/scene/scene'
import { playedTimelineOf, type SessionState, type VideoSize } from '../session/editor-session'
import { prepareTelemetry } from './prepared-telemetry'

/** What the prepared telemetry is made of. An hour of samples takes a while, so it is made anew only when these change. */
export const telemetryInputs = (state: SessionState) =>
  [state.cursorTelemetry, state.durationSec * 1000, state.document.loopCursor ? playedTimelineOf(state) : null] as const

export const telemetryOf = (inputs: ReturnType<typeof telemetryInputs>) => prepareTelemetry(...inputs)

/** The whole scene of the edited recording. */
export const editedScene = (
  document: EditorDocument,
  { showCursorOverride, areZoomsMuted }: Pick<SessionState, 'showCursorOverride' | 'areZoomsMuted'>,
  cursorTelemetry: readonly CursorTelemetrySample[],
): SceneProject =>
  sceneProjectOf(
    { ...document, showCursor: showCursorOverride ?? document.showCursor, zoomRegions: areZoomsMuted ? [] : document.zoomRegions },
    { cursorTelemetry, avatar: document.avatar, avatarRegions: document.avatarRegions },
  )

/** Width by height of the finished picture. */
export function frameRatio({ aspectRatio, cropRegion }: Pick<EditorDocument, 'aspectRatio' | 'cropRegion'>, video: VideoSize | null): number {
  return aspectRatioToNumber(aspectRatio, video && video.height > 0 ? (video.width * cropRegion.width) / (video.height * cropRegion.height) : undefined)
}
