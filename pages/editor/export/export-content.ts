import { normalizeCursorTelemetry } from '../../model/cursor-interactions'
import type { EditorSession } from '../session/editor-session'
import type { ExportContent } from './export-job'

/** The session as it is now, with the sound files that lie beside the recording. Null while nothing is open. */
export async function takeExportContent(session: EditorSession): Promise<ExportContent | null> {
  const { document, work, videoUrl, videoSize, durationSec, cursorTelemetry, showCursorOverride } = session.state
  if (!work || !videoUrl || !videoSize || durationSec <= 0) return null
  const companions = await window.appApi?.getVideoAudioFallbackPaths(work.sourcePath).catch(() => null)
  return {
    document,
    videoUrl,
    videoSize,
    durationSec,
    cursorTelemetry: normalizeCursorTelemetry(cursorTelemetry, Math.round(durationSec * 1000)),
    showCursor: showCursorOverride ?? document.showCursor,
    companionPaths: companions?.success ? companions.paths : [],
    companionStartDelayMsByPath: companions?.success ? companions.startDelayMsByPath : {},
  }
}
