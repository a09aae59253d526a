// Makes the video follow a take: each line is heard when the film shows what it speaks of.

import type { NarrationSegment } from '../../../bridge/narration-records'
import { idleStretches, snapSegmentsToSteps } from '../../model/narration-steps'
import { buildAutoPacePlan } from '../../model/pacing-plan'
import { matchRecordingToEvents } from '../../model/recording-link'
import { recordEditorAction } from '../../shell/action-log'
import type { NarrationTiming } from '../../shell/report-slots'
import type { CapturedSteps } from '../captured-steps'
import type { NarrationInputs } from '../narration-inputs'
import type { PaceOutcome } from './voice-work'

export interface SpokenTake {
  readonly path: string
  readonly durationSec: number
  readonly segments: readonly NarrationSegment[]
}

const LOGGED_MOVES = 20

function planTake({ durationSec, segments }: SpokenTake, recordingPath: string | null, steps: CapturedSteps, sourceDurationMs: number) {
  const link = matchRecordingToEvents(recordingPath, steps.videoStartedAt)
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

/** Paces the clips and puts the take beside them. Null where the take or the editor has not what that needs. */
export function paceVideo(
  take: SpokenTake, editor: NarrationInputs | null, recordingPath: string | null, steps: CapturedSteps,
): { pacing: NonNullable<NarrationTiming['pacing']>; outcome: PaceOutcome } | null {
  const sourceMs = (editor?.videoDurationSec ?? 0) * 1000
  if (!editor?.onApplyAutoPace || !editor.onAddNarrationToTimeline || sourceMs <= 0 || take.segments.length === 0 || take.durationSec <= 0) return null
  const { plan, moves } = planTake(take, recordingPath, steps, sourceMs)
  const answer = editor.onApplyAutoPace(plan.clips)
  if (!answer.ok) {
    return { pacing: { skipped: answer.reason ?? 'unknown' }, outcome: { became: answer.reason === 'clips-edited' ? 'left-as-edited' : 'failed' } }
  }
  editor.onAddNarrationToTimeline(take.path, 0, take.durationSec)
  const speeds = plan.clips.map(({ speed }) => speed)
  return {
    pacing: { ...plan, anchorMoves: moves },
    outcome: {
      became: 'paced', items: take.segments.length, slowest: Math.min(...speeds), fastest: Math.max(...speeds),
      sourceSec: sourceMs / 1000, plannedSec: plan.durationMs / 1000,
    },
  }
}
