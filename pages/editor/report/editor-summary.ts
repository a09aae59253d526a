/*
 * Turns a snapshot of the project and its export into the readable lines of a bug report. Each
 * possible line is either a string or false, and the false ones are filtered out at the end, so a
 * project without clips, zooms or sounds yields a shorter text. Nothing here reads a store; the
 * caller supplies all values.
 */
import type { AudioRegion } from '../../model/audio'
import type { ClipRegion } from '../../model/clip'
import type { AspectRatio } from '../../model/framing'
import { pathBaseName } from '../../model/wording'
import { zoomDepthScales, type ZoomRegion } from '../../model/zoom'
import { formatReportSpan, formatTimecodeTenths, summarizeList } from '../../shell/report-text'

export interface EditorSummary {
  videoLengthMs: number
  recordingLengthMs: number
  aspectRatio: AspectRatio
  clips: readonly ClipRegion[]
  zooms: readonly ZoomRegion[]
  audio: readonly AudioRegion[]
  narrationMuted: boolean
  backgroundMusic: boolean
  exporting: boolean
  exportError: string
  exportedFilePath: string
}

/** Export holds the last frame for so much sound; less nobody notices. */
const OVERRUN_MS = 1000

/** The open project and its last export, as somebody reads them who cannot see the screen. */
export function buildEditorSummaryLines(editor: EditorSummary): string[] {
  const { videoLengthMs, recordingLengthMs, aspectRatio, clips, zooms, audio } = editor
  const span = ({ startMs, endMs }: { startMs: number; endMs: number }) => formatReportSpan(startMs, endMs)
  // A region whose narration flag is missing counts as other audio, so each region is told exactly
  // once.
  const others = audio.filter(({ isNarration }) => !isNarration)
  // Only false is filtered out, so an empty string would stay as a blank line. The note on zoom
  // chips belongs to the zoom line, since + binds tighter than &&, and goes when there are no
  // zooms. A depth without a known scale is printed as it is.
  return [
    `Video length on the timeline: ${formatTimecodeTenths(videoLengthMs)} (recording ${formatTimecodeTenths(recordingLengthMs)})`,
    `Aspect ratio: ${aspectRatio}`,
    clips.length > 0 && `Clips: ${clips.length} — ${summarizeList(clips, (clip) => `${span(clip)} at ${clip.speed}x speed${clip.muted ? ' (muted)' : ''}`)}`,
    zooms.length > 0 && `Zoom regions: ${zooms.length} — ${summarizeList(zooms, (zoom) => `${span(zoom)} zoomed ${zoomDepthScales[zoom.depth] ?? zoom.depth}x`)}`
      + ' (the "x" on a zoom chip is zoom depth, not playback speed)',
    ...audio.filter(({ isNarration }) => isNarration).map((narration) => narrationLine(narration, editor)),
    others.length > 0 && `Other audio regions: ${others.length} — ${summarizeList(others, (region) => `${span(region)} ${pathBaseName(region.audioPath)}`)}`,
    editor.backgroundMusic && 'Background music: on',
    exportLine(editor),
  ].filter((line) => line !== false)
}

function narrationLine({ startMs, endMs, audioPath, volume }: AudioRegion, { videoLengthMs, narrationMuted }: EditorSummary): string {
  // Negative when the narration ends before the video does, which then counts as fitting.
  const overrunMs = endMs - videoLengthMs
  const fit = overrunMs >= OVERRUN_MS
    ? `runs ${formatTimecodeTenths(overrunMs)} past the end of the video — export holds the last frame`
    : 'fits inside the video'
  // Volume is a factor, so 0.5 is told as 50%. The muted mark is one flag for the whole project
  // and appears on every narration line alike.
  return `Narration on the timeline: ${formatReportSpan(startMs, endMs)} `
    + `(${pathBaseName(audioPath)}, volume ${Math.round(100 * volume)}%${narrationMuted ? ', muted' : ''}) — ${fit}`
}

function exportLine({ exporting, exportError, exportedFilePath }: EditorSummary): string | false {
  // The order decides: a running export hides the error of an earlier one, and an error hides a
  // saved path.
  if (exporting) return 'Export: in progress'
  if (exportError) return `Last export failed: ${exportError}`
  // Compared with the empty string so that the result is false, which the filter drops, when
  // nothing was saved.
  return exportedFilePath !== '' && `Last export saved: ${pathBaseName(exportedFilePath)}`
}
