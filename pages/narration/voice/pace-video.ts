// Makes the video follow a take: each line is heard when the film shows what it speaks of.

import { idleStretches, snapSegmentsToSteps } from '../../model/narration-steps'
import { buildAutoPacePlan } from '../../model/pacing-plan'
import { matchRecordingToEvents } from '../../model/recording-link'
import { recordEditorAction } from '../../shell/action-log'
import { reportSlots, type NarrationTiming } from '../../shell/report-slots'
import type { CapturedSteps } from '../captured-steps'
import type { Narration } from '../narration'
import type { TakeTiming } from '../narration-draft'
import type { NarrationEditor } from '../narration-editor'
import type { NarrationWork } from '../narration-work'
import type { PaceOutcome } from './voice-work'

export interface SpokenTake extends TakeTiming {
  readonly path: string
}

const LOGGED_MOVES = 20

/** Whether the script says when any of its lines belongs to the video. Without such marks all of it begins at 0:00. */
export const namesMoments = ({ segments }: Pick<TakeTiming, 'segments'>) => segments.some(({ atSec }) => atSec > 0)

function planTake({ durationSec, segments }: SpokenTake, recordingPath: string | null, steps: CapturedSteps, sourceDurationMs: number) {
  const link = matchRecordingToEvents(recordingPath, steps)
  const lines = segments.map(({ atSec, spokenSec }) => ({ atMs: atSec * 1000, spokenMs: spokenSec * 1000 }))
  const { anchors, moves, skipped = null } = link === 'same'
    ? snapSegmentsToSteps(lines, steps.events, sourceDurationMs)
    : { anchors: lines, moves: [], skipped: link === 'unknown' ? 'steps-not-linked-to-recording' : 'steps-from-other-recording' }
  if (skipped || moves.length > 0) {
    const dropped = moves.filter(({ anchorMs }) => anchorMs === null).length
    recordEditorAction('auto-pace-anchors', { ...(skipped && { skipped }), moved: moves.length - dropped, dropped, moves: moves.slice(0, LOGGED_MOVES) })
  }
  // Another recording's pauses would cut out what was done in this one.
  const idles = link === 'other-recording' || skipped === 'other-recording' ? [] : idleStretches(steps.events)
  return { moves, plan: buildAutoPacePlan({ anchors, sourceDurationMs, audioDurationMs: durationSec * 1000, idles }) }
}

/** Paces the clips and puts the take beside them. Null where the take or the recording does not tell what pacing needs. */
export function paceVideo(
  take: SpokenTake, editor: NarrationEditor, recordingPath: string | null, steps: CapturedSteps,
): { pacing: NonNullable<NarrationTiming['pacing']>; outcome: PaceOutcome } | null {
  const sourceMs = editor.videoDurationSec * 1000
  if (sourceMs <= 0 || take.segments.length === 0 || take.durationSec <= 0) return null
  if (!namesMoments(take)) {
    editor.startAction()
    editor.addNarration(take.path, 0, take.durationSec)
    return null
  }
  const { plan, moves } = planTake(take, recordingPath, steps, sourceMs)
  const answer = editor.applyAutoPace(plan.clips)
  if (!answer.ok) {
    return { pacing: { skipped: answer.reason ?? 'unknown' }, outcome: { became: answer.reason === 'clips-edited' ? 'left-as-edited' : 'failed' } }
  }
  editor.addNarration(take.path, 0, take.durationSec)
  const speeds = plan.clips.map(({ speed }) => speed)
  return {
    pacing: { ...plan, anchorMoves: moves },
    outcome: {
      became: 'paced', items: take.segments.length, slowest: Math.min(...speeds), fastest: Math.max(...speeds),
      sourceSec: sourceMs / 1000, plannedSec: plan.durationMs / 1000,
    },
  }
}

/** Has the video follow the work's take. What is not open or not shown stays as it is, and the panel offers it later. */
export function followTake(narration: Narration, work: NarrationWork): void {
  const { audioPath, timing } = work.state.draft
  const editor = narration.editorOf(work)
  if (audioPath === null || !timing || !editor) return
  const paced = paceVideo({ path: audioPath, ...timing }, editor, work.recordingPath, narration.state.steps)
  const told = reportSlots.lastNarrationTiming
  if (told?.audioPath === audioPath) reportSlots.lastNarrationTiming = { ...told, pacing: paced?.pacing ?? null }
  work.setVoice({ pacing: paced?.outcome ?? null })
}
