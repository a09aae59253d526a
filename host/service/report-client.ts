// Reports: the assistant that helps to write them, issues like them, and their filing.

import * as z from 'zod/mini'
import { errorText } from '../../bridge/error-text'
import type { AssistReply, AssistTurn, FiledReport, ReportSubmission, SimilarIssueMatch } from '../../bridge/report-records'
import { ask, callService, QUICK_MS, readEnvelope, type Envelope } from './service-call'

export const REPORT_CHAT_UNAVAILABLE = 'The assistant is unavailable — write your report below and send it as normal.'

export const emptyReportChatReply = (degraded: string): AssistReply => ({ conversationId: null, question: null, report: null, degraded })

export async function requestReportChat(request: AssistTurn & { sessionId: string; repoId: string }): Promise<AssistReply> {
  try {
    const response = await callService('/api/v1/ai/report-chat', { sessionId: request.sessionId, body: request })
    // Both the HTTP verdict and the envelope are handed on, since either can refuse. A throw while
    // the body is read or checked lands in the catch below, so the caller gets a reply instead of
    // a rejection.
    return normalizeReportChatReply(response.ok, await readEnvelope(response))
  } catch {
    return emptyReportChatReply(REPORT_CHAT_UNAVAILABLE)
  }
}

const textOrNull = z.catch(z.nullable(z.string()), null)
/**
 * A status of the wrong type is dropped by itself, while a wrong number or title turns the whole
 * issue into null.
 */
const issueOrNull = z.catch(z.nullable(z.object({ number: z.number(), title: z.string(), status: z.catch(z.optional(z.string()), undefined) })), null)
const chatAnswer = z.object({
  conversationId: textOrNull,
  question: textOrNull,
  options: z.pipe(z.catch(z.array(z.unknown()), []), z.transform((options) => options.filter((option) => typeof option === 'string'))),
  report: textOrNull,
  duplicate: issueOrNull,
  related: issueOrNull,
  solved: textOrNull,
  aboutWrenlow: z.catch(z.boolean(), false),
})

function normalizeReportChatReply(ok: boolean, body: Envelope | null): AssistReply {
  // The service's own sentence comes first, and || lets an empty one fall back to the fixed text
  // too. A 429 with "Too many at once." and retryable true keeps both.
  if (!ok || !body?.success) return { ...emptyReportChatReply(body?.error || REPORT_CHAT_UNAVAILABLE), retryable: body?.retryable === true }
  // Without data, {} lets the fields take their fallbacks. Data that is no object makes parse
  // throw, which requestReportChat turns into the unavailable reply.
  return { ...z.parse(chatAnswer, body.data ?? {}), degraded: null }
}

/**
 * An entry that is no issue becomes null and is filtered out, so one odd match does not cost the
 * others.
 */
const similarReports = z.object({
  enabled: z.catch(z.boolean(), false),
  matches: z.pipe(z.catch(z.array(issueOrNull), []), z.transform((matches) => matches.filter((match) => match !== null))),
})

/** Empty where the service does not look for them, null when it does not answer. */
export async function findSimilarReports(request: { sessionId: string; repoId: string; text: string }): Promise<SimilarIssueMatch[] | null> {
  const data = await ask(similarReports, '/api/v1/reports/similar', { sessionId: request.sessionId, body: request }).then((reply) => reply.data, () => null)
  // Null passes through unchanged. A service that has the search switched off yields an empty
  // list, even if it sent matches.
  return data && (data.enabled ? data.matches : [])
}

export type ExtensionReport = Omit<ReportSubmission, 'appFiles' | 'media'> & { sessionId: string }

export async function submitExtensionReport(report: ExtensionReport): Promise<FiledReport> {
  try {
    const filed = z.custom<Omit<Extract<FiledReport, { ok: true }>, 'ok'>>()
    const { status, data, error } = await ask(filed, '/api/v1/extension/report', { sessionId: report.sessionId, body: report })
    // ok is set after the spread, so nothing in the data can overrule it.
    return data ? { ...data, ok: true } : { ok: false, error: error ?? `Report API ${status}` }
  } catch (error) {
    return { ok: false, error: errorText(error) || 'Network error' }
  }
}

/** Rejects when the service cannot be reached. */
export async function postServiceJson<Data>(answer: z.ZodMiniType<Data>, to: string, body: unknown): Promise<{ ok: true; data: Data } | { ok: false; error: string }> {
  const { status, data, error } = await ask(answer, to, { body, limitMs: QUICK_MS })
  // Compared with null, not by truthiness: false, 0 or an empty string is a valid answer here.
  return data === null ? { ok: false, error: error ?? `HTTP ${status}` } : { ok: true, data }
}
