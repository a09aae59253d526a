// What the report sheet asks the host: who reports, a picture of the window, the service's help, and to file the report.

import { wrenlowOperations as operations } from '../../bridge/operations'
import type { FiledReport, ReportFile, ReportMedia, ReportSessionInfo, ReportSubmission } from '../../bridge/report-records'
import type { ServiceRepo } from '../../bridge/service-records'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle } from '../bridge'
import { appendDebugLog, readDebugLogTail } from '../debug-log'
import { isReadableMediaPath } from '../media/approved-media'
import { cursorFilePath } from '../media/recording-files'
import { readRegularText } from '../storage/regular-file'
import { appVersion } from '../release'
import { emptyReportChatReply, findSimilarReports, requestReportChat, submitExtensionReport } from '../service/report-client'
import { outOfReach } from '../service/service-call'
import { findTesterRepos } from '../service/service-client'
import { askAsReporter, ensureReporterSession, isOwnerOutOfReach, isReporterAuthExpired, renewReporterSession, type ReporterSession } from '../service/sign-in'
import { untilSent, uploadReportMedia } from './media-upload'
import { captureWindowImage, takePendingReport } from './report-command'

const REPORT_LOG_TAIL_BYTES = 512 * 1024
const REPORT_TELEMETRY_MAX_BYTES = 1024 * 1024

export function registerReportIpc(): void {
  handle(operations.reportPayload, describeSession)
  handle(operations.captureSelf, captureWindowImage)
  handle(operations.takePendingReport, takePendingReport)
  // The whole submission is wrapped, not just the upload, so isUploadingMedia is already true
  // while the report is still being filed.
  handle(operations.submitReport, (_page, submission) => untilSent(submitReport(submission)))
  handle(operations.assistReport, async (_page, turn) =>
    await askAsReporter(({ sessionId }) => requestReportChat({ sessionId, ...turn }))
      ?? emptyReportChatReply('Not signed in — write your report below and send it as normal.'))
  handle(operations.findSimilarIssues, (_page, search) => askAsReporter(({ sessionId }) => findSimilarReports({ sessionId, ...search })))
}

/**
 * Tries the session at hand first. Null instead of a list of repos means that it no longer holds,
 * so it is renewed once and the lookup repeated; a second null becomes an empty list. Without a
 * session, the answer says whether the sign-in has expired or the owner's service is out of reach.
 */
async function describeSession(page: DesktopWindow): Promise<ReportSessionInfo> {
  const app = { version: appVersion, platform: process.platform, window: page.title || null }
  const described = (session: ReporterSession, repos: ServiceRepo[]) => ({ sessionId: session.sessionId, reporterName: session.name, repos, app })
  let session = await ensureReporterSession()
  try {
    const repos = session && await findTesterRepos(session.sessionId)
    if (session && repos) return described(session, repos)
    if (session) session = await renewReporterSession()
    if (session) return described(session, await findTesterRepos(session.sessionId) ?? [])
  } catch {
    // A failed call does not make the reporter unknown: the name stays, with no repos. If the
    // renewal itself throws, session still holds the earlier one, and that is described.
    if (session) return { ...described(session, []), unreachable: true }
  }
  const unreachable = await isOwnerOutOfReach()
  // The key is left out unless it is true, so a page finds it undefined and not false.
  return { sessionId: null, reporterName: null, authExpired: isReporterAuthExpired(), repos: [], app, ...(unreachable && { unreachable }) }
}

/**
 * Gathers the host's files, files the report, then starts the media. The answer is returned
 * without waiting for the upload, whose outcome therefore cannot change it.
 */
async function submitReport({ appFiles = [], media = [], metadata, ...report }: ReportSubmission): Promise<FiledReport> {
  const files = [...appFiles, ...await readHostFiles(media)]
  // The files travel as one JSON string inside the metadata. Without files the key is left out.
  const content = { ...report, metadata: { ...metadata, ...(files.length > 0 && { appFiles: JSON.stringify(files) }) } }
  // The session id is passed out beside the answer, so that the media go up under the session that
  // filed the report.
  const answer = await askAsReporter(async ({ sessionId }) => ({ sessionId, filed: await submitExtensionReport({ sessionId, ...content }) }))
  if (!answer) return { ok: false, error: await isOwnerOutOfReach() ? outOfReach().message : 'Not signed in' }
  const { sessionId, filed } = answer
  appendDebugLog('rec', `report: submit ${filed.ok ? `ok #${filed.issueNumber}` : `FAIL ${filed.error}`}`)
  // Media need a filed report to be attached to, so a refusal or a missing report id starts no
  // upload.
  if (filed.ok && filed.reportId && media.length) uploadReportMedia({ sessionId, ...filed }, media)
  return filed
}

async function readHostFiles(media: readonly ReportMedia[]): Promise<ReportFile[]> {
  const log = readDebugLogTail(REPORT_LOG_TAIL_BYTES)
  // Only the first entry that is no narration is considered. If its path may not be read, no later
  // one is tried and the report goes without cursor telemetry.
  const video = media.find(({ kind }) => kind !== 'narration')
  const telemetry = video && (await isReadableMediaPath(video.path)) ? await readReportCursorTelemetry(video.path) : null
  return [
    ...(telemetry ? [{ name: 'cursor-telemetry.json', text: telemetry }] : []),
    ...(log ? [{ name: 'debug.log', text: log }] : []),
  ]
}

/** Null where there is none, or too much. */
async function readReportCursorTelemetry(videoPath: string): Promise<string | null> {
  try {
    // Parsing and writing anew drops the spaces and turns broken JSON into null by way of the
    // catch. The limit applies to the compact text in UTF-8 bytes: '{ "samples": [] }' counts 14
    // instead of 17.
    const text = JSON.stringify(JSON.parse(await readRegularText(cursorFilePath(videoPath))))
    return Buffer.byteLength(text) <= REPORT_TELEMETRY_MAX_BYTES ? text : null
  } catch {
    return null
  }
}
