// What the report widget cannot do itself: whoever shows it sends, asks and takes pictures for it.

import type { JsonRecord } from '../../bridge/records'
import type { AssistReply, AssistTurn, FeedbackKind, SimilarIssueMatch } from '../../bridge/report-records'

export type ReportSeverity = 'low' | 'medium' | 'high' | 'critical'

/** For whom a report is filed. */
export interface ReporterIdentity {
  name?: string | null
  email?: string | null
  role?: string | null
  avatarUrl?: string | null
}

export type ReportSendResult =
  | { success: true; issueNumber?: number; issueUrl?: string; title?: string; intent?: 'create'; status?: string; message?: string }
  /** `message`: a sentence for the reporter. */
  | { success: false; message?: string }

export interface ReportOptions {
  /** Rejects, or answers without success, when the report was not filed. */
  report(type: FeedbackKind, description: string, metadata?: Record<string, string>): Promise<ReportSendResult>
  /** One turn of the service's assistant. Without it there is only the form. */
  assist?(turn: AssistTurn): Promise<AssistReply>
  findSimilarIssues?(description: string): Promise<SimilarIssueMatch[] | null>
  /** Goes with each turn of the assistant. */
  assistContext?: JsonRecord
  /** The page's picture as a data URL. Nothing of the widget shows before it has come, or `onRedraw` was called. */
  captureScreenshot?(options: { onRedraw: () => void }): Promise<string | null>
  reporter?: ReporterIdentity | null
  /** One line on what is sent beside what the sheet shows. */
  enclosures?: string
  /** `unsent`: what was written and not sent. */
  onClose?(unsent: string): void
  /** What was on its way when the report was closed has not arrived. */
  onReturned?(description: string): void
}
