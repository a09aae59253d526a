// What the open editor tells a bug report.

import { isNarrationSilenced } from '../../model/heard-sounds'
import { buildProjectFile } from '../../model/project-file'
import { selectedId } from '../../model/selection'
import { recordEditorAction } from '../../shell/action-log'
import { fillReportSlot, type ProjectContext } from '../../shell/report-slots'
import type { EditorExport } from '../export/editor-export'
import { isRunning } from '../export/export-stage'
import { storedStateOf, voicesOf, type EditorSession } from '../session/editor-session'
import type { Transport } from '../transport/transport'
import { buildEditorSummaryLines } from './editor-summary'
import { observeEditorStalls } from './editor-stalls'

interface ReportedEditor {
  readonly session: EditorSession
  readonly transport: Transport
  readonly filmExport: EditorExport
}

/** As long as the editor is open. Answers how to end it. */
export function reportEditor(editor: ReportedEditor): () => void {
  // The providers are functions that read the stores when called, so a report tells the state at
  // that moment and not the one at opening. Every entry is a function that ends its part, and a
  // new one must be too, because all of them are called on closing.
  const ends = [
    fillReportSlot('editorSummaryProvider', () => summaryLines(editor)),
    fillReportSlot('projectContextProvider', () => projectContext(editor)),
    observeEditorStalls(() => editor.transport.store.getState().isPlaying),
    logSelectedSounds(editor),
  ]
  return () => ends.forEach((end) => end())
}

function projectContext({ session, transport }: ReportedEditor): ProjectContext {
  const { document, durationSec, work } = session.state
  // Both lengths come out as whole milliseconds, though the recording's is held in seconds:
  // 70.0004 becomes 70000. Without open work, the path and the project are both null.
  return {
    videoLengthMs: Math.round(transport.endMs),
    recordingLengthMs: Math.round(durationSec * 1000),
    clips: document.clipRegions,
    zooms: document.zoomRegions,
    audio: document.audioRegions,
    recordingPath: work?.sourcePath ?? null,
    project: work && buildProjectFile(work.sourcePath, storedStateOf(document)),
  }
}

function summaryLines(editor: ReportedEditor): string[] {
  const { document } = editor.session.state
  const exported = editor.filmExport.store.getState()
  // The spread supplies the lengths and the regions, so the summary and the project context agree
  // on them. It also brings the path and the project, which the summary ignores.
  return buildEditorSummaryLines({
    ...projectContext(editor),
    aspectRatio: document.aspectRatio,
    narrationMuted: isNarrationSilenced(voicesOf(editor.session.state), document),
    backgroundMusic: document.backgroundMusic !== null,
    exporting: isRunning(exported.stage),
    // A film that was saved at the second try has an error behind it.
    exportError: exported.savedPath ? '' : exported.error,
    exportedFilePath: exported.savedPath,
  })
}

/** Sounds that seem to be gone, or to be two, are the hardest to tell from a picture. */
function logSelectedSounds({ session }: ReportedEditor): () => void {
  // The store calls this on every change with the new state and the one before, and subscribing
  // returns the function that ends it.
  return session.store.subscribe(({ document }, { document: before }) => {
    const selectedAudioId = selectedId(document, 'audio')
    // Regions are compared by identity, so this notices an edit only if it puts a new array in
    // place of the old one.
    const isNew = selectedAudioId !== selectedId(before, 'audio') || document.audioRegions !== before.audioRegions
    // Clearing the selection is not logged, nor is a change that touches neither the selected
    // sound nor the regions.
    if (selectedAudioId === null || !isNew) return
    recordEditorAction('debug-audio-selection', {
      selectedAudioId, regions: document.audioRegions.map(({ id, isNarration }) => ({ id, isNarration: isNarration ?? null })),
    })
  })
}
