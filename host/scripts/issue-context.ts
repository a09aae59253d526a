// What an issue about a recording says of its making.

import { readFile } from 'node:fs/promises'
import { release } from 'node:os'
import type { IssueContext } from '../../bridge/script-records'
import { minutesAndSeconds } from '../../pages/model/wording'
import { getSessionLogPath } from '../debug-log'
import { appVersion } from '../release'
import type { CaptureSession } from '../steps/capture-session'
import { getOpenSteps } from './open-steps'

/**
 * Rounds to whole seconds, so 89,600 ms counts as 90. Negative times count as 0.
 */
const formatClockMs = (ms: number) => minutesAndSeconds(Math.max(0, Math.round(ms / 1000)))

/**
 * A log that cannot be read counts as empty, so the issue still gets its details. Without a
 * session id no log is looked for.
 */
export async function buildIssueContext(): Promise<IssueContext> {
  const { sessionId, session } = await getOpenSteps()
  const log = sessionId ? await readFile(getSessionLogPath(sessionId), 'utf8').catch(() => '') : ''
  const lines = log.split('\n').filter(Boolean)
  // The second bracket decides: "[12:00] [editor] cut" goes to the editor's log, "[12:00] [rec]
  // cut" to the other. A line without this form also goes to the other.
  const isEditorLine = (line: string) => /^\[[^\]]*\] \[editor\] /.test(line)
  return {
    details: [
      `app: Tavrix ${appVersion} · ${process.platform} ${release()}`,
      ...(sessionId ? [`session: ${sessionId}`] : []),
      ...(session ? describeSession(session) : []),
    ],
    editorLog: lines.filter(isEditorLine),
    debugLog: lines.filter((line) => !isEditorLine(line)),
  }
}

function describeSession({ repoName, createdAt, tester, events, meta }: CaptureSession): string[] {
  const lines = [`repo: ${repoName || '(none selected)'}`, `recorded at: ${new Date(createdAt).toISOString()}`]
  // An empty address adds nothing after the name.
  if (tester) lines.push(`tester: ${tester.name}${tester.email && ` <${tester.email}>`}`)
  // Events without a client count together as one profile, so clients a, a and none make 2. A
  // single profile is not mentioned.
  const profiles = new Set(events.map(({ client }) => client || 'default')).size
  if (profiles > 1) lines.push(`chrome profiles: ${profiles}`)
  const { originalDurationMs, finalDurationMs, cutRanges = [] } = meta ?? {}
  // Compared with undefined, so that a length of 0 is still given. Both lengths are needed.
  if (originalDurationMs !== undefined && finalDurationMs !== undefined) {
    lines.push(`length: ${formatClockMs(originalDurationMs)} recorded → ${formatClockMs(finalDurationMs)} after cuts`)
  }
  if (cutRanges.length) lines.push(`cuts: ${cutRanges.map(({ startMs, endMs }) => `${formatClockMs(startMs)}–${formatClockMs(endMs)}`).join(', ')}`)
  return lines
}
