import { editedScene, telemetryInputs, telemetryOf } from '../preview/edited-scene'
import { readSamples } from '../session/cursor-tracking'
import type { EditorSession } from '../session/editor-session'
import type { ExportContent } from './export-job'

/** The session as it is now, with what lies beside the recording. Null while nothing is open. */
export async function takeExportContent(session: EditorSession): Promise<ExportContent | null> {
  const { state } = session
  const { document, work, videoUrl, videoSize, durationSec, voices, showCursorOverride } = state
  if (!work || !videoUrl || !videoSize || durationSec <= 0) return null
  const [companions, samples] = await Promise.all([
    window.appApi?.getVideoAudioFallbackPaths(work.sourcePath).catch(() => null),
    readSamples(work),
  ])
  // Whoever exports at once after opening is ahead of the editor's own reading.
  const cursorTelemetry = samples.length > state.cursorTelemetry.length ? samples : state.cursorTelemetry
  return {
    document,
    scene: editedScene(document, showCursorOverride, telemetryOf(telemetryInputs({ ...state, cursorTelemetry }))),
    videoUrl,
    videoSize,
    durationSec,
    voices,
    companionPaths: companions?.success ? companions.paths : [],
    companionStartDelayMsByPath: companions?.success ? companions.startDelayMsByPath : {},
  }
}
