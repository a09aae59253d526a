import { pageObjects } from '../../shell/page-objects'
import { editedScene, telemetryInputs, telemetryOf } from '../scene/edited-scene'
import { readSamples } from '../session/cursor-tracking'
import { whenWhole } from '../session/arriving-parts'
import { voicesOf, type EditorSession, type OpenedWork } from '../session/editor-session'
import type { ExportContent } from './export-job'

type Opened = Pick<ExportContent, 'videoUrl' | 'videoSize' | 'durationSec'> & { work: OpenedWork }

/** The session as it is now, with what lies beside the recording, as soon as all of that is stored. Null while nothing is open. */
export function takeExportContent(session: EditorSession): Promise<ExportContent> | null {
  const { work, videoUrl, videoSize, durationSec } = session.state
  return work && videoUrl && videoSize && durationSec > 0 ? gather(session, { work, videoUrl, videoSize, durationSec }) : null
}

async function gather(session: EditorSession, { work, ...opened }: Opened): Promise<ExportContent> {
  const { state } = session
  const { document } = state
  await whenWhole(session)
  if (session.state.openings !== state.openings) throw new Error('Another recording was opened before this one was stored. Open it again to export it.')
  const [companions, samples] = await Promise.all([
    pageObjects.appApi?.getVideoAudioFallbackPaths(work.sourcePath).catch(() => null),
    readSamples(work),
  ])
  // Whoever exports at once after opening is ahead of the editor's own reading.
  const cursorTelemetry = samples.length > state.cursorTelemetry.length ? samples : state.cursorTelemetry
  return {
    document,
    scene: editedScene(document, state, telemetryOf(telemetryInputs({ ...state, cursorTelemetry }))),
    ...opened,
    voices: voicesOf(state),
    companionPaths: companions?.success ? companions.paths : [],
    companionStartDelayMsByPath: companions?.success ? companions.startDelayMsByPath : {},
  }
}
