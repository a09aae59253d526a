/*
 * Files a recording's script as an issue through the host, and keeps progress and outcome in the
 * issue state of the work it was called for. Context from the host and facts from the editor go
 * into a composed body. After the wait for the context it checks that the same work is still open.
 */
import { errorText } from '../../../bridge/error-text'
import type { IssueContext } from '../../../bridge/script-records'
import { pageObjects } from '../../shell/page-objects'
import { openSteps } from '../captured-steps'
import type { Narration } from '../narration'
import type { NarrationEditor } from '../narration-editor'
import type { NarrationWork } from '../narration-work'
import { noIssue, type IssueState } from '../under-way'
import { formatDurationShort } from '../wording'
import { composeIssueBody } from './issue-body'

const noContext: IssueContext = { details: [], editorLog: [], debugLog: [] }
const FAILED = 'Failed to create issue'

/**
 * Zooms come in milliseconds, the timeline in seconds, hence the factor: 12.5 becomes 12500. A
 * duration of 0 or an empty list of zooms adds no line.
 */
function filmDetails({ timelineDurationSec, zoomRegions }: NarrationEditor): string[] {
  const zooms = zoomRegions.map(({ startMs, endMs }) => `${formatDurationShort(startMs)}–${formatDurationShort(endMs)}`)
  return [
    ...(timelineDurationSec ? [`timeline: ${formatDurationShort(timelineDurationSec * 1000)}`] : []),
    ...(zooms.length > 0 ? [`zooms: ${zooms.join(', ')}`] : []),
  ]
}

/** Its first line, without the moment at which it is spoken. */
const titleOf = (script: string) => script.replaceAll(/\[@\d+:\d+(\.\d+)?\]/g, '').trim().split('\n')[0]!.trim().slice(0, 80)

/** Files the script with all that is known of its recording. */
export async function createIssue(narration: Narration, work: NarrationWork): Promise<void> {
  const host = pageObjects.wrenlow
  const editor = narration.editorOf(work)
  const script = work.state.draft.script.trim()
  // isCreating stops a second press while the first is under way. These early returns leave the
  // issue state as it is.
  if (!host?.createIssue || !editor || script === '' || work.state.issue.isCreating) return
  // Starts from noIssue each time, so no earlier link or error stays beside the new outcome.
  const settle = (issue: Partial<IssueState>) => work.store.setState({ issue: { ...noIssue, ...issue } })
  settle({ isCreating: true })
  // Read before the first wait, while the state still belongs to the recording at hand.
  const events = openSteps(narration.state)
  try {
    // The context is an extra: if it cannot be had, the issue is filed with empty lists.
    const context = await host.getIssueContext().catch(() => noContext)
    // The host files for the recording that is open.
    if (narration.state.work !== work) return settle({ error: 'Another recording was opened before the issue was filed. File it again.' })
    const body = composeIssueBody(script, events, { ...context, details: [...context.details, ...filmDetails(editor)] })
    const answer = await host.createIssue({ title: titleOf(script), body })
    // An answer that is ok but has no issueUrl counts as a failure too, and gets the general text.
    settle(answer.ok && answer.issueUrl ? { url: answer.issueUrl } : { error: (!answer.ok && answer.error) || FAILED })
  } catch (error) {
    settle({ error: errorText(error) || FAILED })
  }
}
