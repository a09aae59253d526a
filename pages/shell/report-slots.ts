// What a bug report asks the open views about. Each slot is filled while somebody can answer.

import type { NarrationOptions, NarrationSegment } from '../../bridge/narration-records'
import type { CapturedEvent } from '../../bridge/records'
import type { AudioRegion } from '../model/audio'
import type { ClipRegion } from '../model/clip'
import type { AnchorMove } from '../model/narration-steps'
import type { PacingPlan } from '../model/pacing-plan'
import type { ProjectFile } from '../model/project-file'
import type { ZoomRegion } from '../model/zoom'

export interface ProjectContext {
  /** Of the edited video, in whole ms. */
  readonly videoLengthMs: number
  readonly recordingLengthMs: number
  readonly clips: readonly ClipRegion[]
  readonly zooms: readonly ZoomRegion[]
  readonly audio: readonly AudioRegion[]
  readonly recordingPath: string | null
  readonly project: ProjectFile | null
}

/** A voice take, and how the video was paced to it. */
export interface NarrationTiming {
  readonly audioPath: string
  readonly audioDurationSec: number | null
  readonly segments: readonly NarrationSegment[]
  readonly settings: NarrationOptions
  /** Null where nothing was paced. */
  readonly pacing: (PacingPlan & { readonly anchorMoves: readonly AnchorMove[] }) | { readonly skipped: string } | null
  /** ISO 8601 in UTC. */
  readonly generatedAt: string
}

interface ReportSlots {
  /** What the editor is doing, in lines to read. */
  editorSummaryProvider: (() => string[]) | null
  projectContextProvider: (() => ProjectContext | null) | null
  narrationScriptText: string | null
  /** What happened in the browser beside the open recording. */
  capturedEventsSnapshot: readonly CapturedEvent[] | null
  /** With which the next part of the walkthrough goes on. */
  nextPartScript: string | null
  /** The last one that was made. */
  lastNarrationTiming: NarrationTiming | null
}

export const reportSlots: ReportSlots = {
  editorSummaryProvider: null, projectContextProvider: null, narrationScriptText: null, capturedEventsSnapshot: null, nextPartScript: null,
  lastNarrationTiming: null,
}

/** Answers how to empty it again, which leaves alone whoever has filled it since. */
export function fillReportSlot<Name extends keyof ReportSlots>(name: Name, provider: NonNullable<ReportSlots[Name]>): () => void {
  reportSlots[name] = provider
  return () => {
    if (reportSlots[name] === provider) reportSlots[name] = null
  }
}
