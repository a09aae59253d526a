// Reports about the application itself: what is sent with one, and what the service's assistant and the page say to each other.

import type { JsonRecord } from './records'
import type { ServiceRepo } from './service-records'

/** A report asked for in a window that has no report sheet. */
export interface PendingReport {
  /** PNG data URL of that window. */
  screenshot: string | null
  /** Its name. */
  source: string
}

export interface ReportAppInfo {
  version: string
  platform: string
  /** Title of the window that asks. */
  window: string | null
}

export type ReportSessionInfo = {
  repos: ServiceRepo[]
  app: ReportAppInfo
  /** Somebody is signed in, but the service does not answer. */
  unreachable?: boolean
} & (
  | { sessionId: string; reporterName: string }
  /** Nobody can report now. `authExpired`: the service no longer takes the last sign-in. */
  | { sessionId: null; reporterName: null; authExpired: boolean }
)

export type FeedbackKind = 'BUG' | 'FEATURE_REQUEST' | 'UI_IMPROVEMENT' | 'PERFORMANCE' | 'SECURITY' | 'QUESTION'

export interface ReportFile {
  name: string
  text: string
}

/** The host makes a smaller copy of a "recording-proxy" and sends that. */
export interface ReportMedia {
  path: string
  kind: 'narration' | 'recording' | 'recording-proxy'
}

export interface ReportSubmission {
  repoId: string
  type: FeedbackKind
  description: string
  metadata: Record<string, string>
  appFiles?: ReportFile[]
  media?: ReportMedia[]
}

export type FiledReport =
  | { ok: true; reportId: string; issueNumber: number; issueUrl: string; title: string }
  | { ok: false; error: string }

export interface SimilarIssueMatch {
  number: number
  title: string
  status?: string
}

export interface AssistMessage {
  role: 'user' | 'assistant'
  content: string
  /** The assistant's draft of the report. */
  kind?: 'report'
}

/** What the reporter did in the sheet. */
export interface AssistEvent {
  type: string
  /** Wall clock. */
  at: number
  detail?: string
}

/** Without messages it only brings events. */
export interface AssistTurn {
  messages: AssistMessage[]
  conversationId: string | null
  /** Data URLs. */
  screenshots: string[]
  files?: { name: string; content: string }[]
  context: JsonRecord | null
  events?: AssistEvent[]
}

/** With `degraded`, a sentence for the reporter, the assistant says nothing else. */
export interface AssistReply {
  conversationId: string | null
  /** Markdown. */
  question: string | null
  /** Ready answers to the question. */
  options?: string[]
  /** The drafted report. */
  report: string | null
  /** An issue that the report repeats. */
  duplicate?: SimilarIssueMatch | null
  /** One that it adds to. */
  related?: SimilarIssueMatch | null
  /** Nothing needs to be reported; the assistant's last words. */
  solved?: string | null
  aboutWrenlow?: boolean
  degraded: string | null
  /** The same turn may succeed later. */
  retryable?: boolean
}
