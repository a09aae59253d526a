/*
 * Renders one card band to a clip of its own, at the size and rate a film export of the document
 * would use: the wanted frame is narrowed to a supported size, then scaled by the document's
 * quality.
 */
import { downloadCardClip } from '../../cards/card-clips'
import type { CardRun } from '../../cards/card-frames'
import { qualityOutputSize } from '../../export/output-size'
import { findSupportedExportSize } from '../../export/supported-size'
import type { EditorSession } from '../session/editor-session'
import type { CardBand } from '../../model/cards'
import { isAgentActing } from '../../shell/agent-acting'
import { exportFrameSize } from './export-job'

const UNKNOWN_SIZE = { width: 1920, height: 1080 }

/** Saves a card as a clip, as large and as fast as the film would be. */
export async function downloadCard({ state }: EditorSession, band: CardBand, run: CardRun) {
  // Read once before the first await, so the place asked for and the foundAt answered cannot
  // disagree.
  const toDownloads = isAgentActing()
  const { document, videoSize } = state
  const frameRate = document.mp4FrameRate
  const wanted = videoSize ? exportFrameSize(videoSize, document) : UNKNOWN_SIZE
  // A failed lookup falls back to the wanted size instead of ending the download.
  const size = qualityOutputSize(await findSupportedExportSize(wanted, frameRate).catch(() => wanted), document.exportQuality)
  const answer = await downloadCardClip(document.introOutro, band, { ...size, frameRate }, { ...run, toDownloads })
  return { ...answer, foundAt: toDownloads ? answer.path : undefined }
}
