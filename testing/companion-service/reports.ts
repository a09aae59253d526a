// Reports become issues; the assistant asks one question, says what it understood, and then writes.

import { randomUUID } from 'node:crypto'
import type { AssistMessage, SimilarIssueMatch } from '../../bridge/report-records'
import type { Accounts } from './accounts'
import type { Answer, Routes } from '../stand-in-service'

const ended: Answer = { status: 401, error: 'This session has ended.' }

interface Report { sessionId: string; repoId: string; description: string; metadata?: { duplicateIssueNumber?: string } }
interface ChatRequest { sessionId: string; conversationId: string | null; messages: AssistMessage[] }

/**
 * Keeps runs of four or more letters, in lower case and each once. A text without such a word
 * makes match return null, from which Set builds an empty set.
 */
const wordsOf = (text: string) => new Set(text.toLowerCase().match(/\p{L}{4,}/gu))

/**
 * The issues, report ids and uploads below live as long as the returned routes and are shared
 * between them. The address is a function, called only when an upload is asked for.
 */
export function reportRoutes(accounts: Accounts, address: () => string): Routes {
  // Must hold at least one issue, since the number of a new one is counted on from the last entry.
  const issues: (SimilarIssueMatch & { text: string })[] = [
    { number: 12, title: 'Export stops at the last second', status: 'Open', text: 'export stops at the last second of the video' },
  ]
  const reports = new Set<string>()
  const uploads = new Map<string, Buffer>()

  return {
    'POST /api/v1/extension/report': ({ body }) => {
      const { sessionId, repoId, description, metadata } = body as Report
      const repos = accounts.reposOfSession(sessionId)
      if (!repos) return ended
      if (!repos.some(({ id }) => id === repoId)) return { status: 403, error: 'You may not file there.' }
      const reportId = randomUUID()
      reports.add(reportId)
      // The number arrives as text, hence the comparison as strings. Without metadata nothing
      // matches, and the report opens an issue of its own.
      const known = issues.find(({ number }) => String(number) === metadata?.duplicateIssueNumber)
      // The first new issue gets 13, after the 12 above. Its full description stays as the text in
      // which later searches for similar issues look.
      const issue = known ?? { number: issues[issues.length - 1].number + 1, title: description.slice(0, 60), status: 'Open', text: description }
      if (!known) issues.push(issue)
      return { data: { reportId, issueNumber: issue.number, issueUrl: `https://issues.example.com/${issue.number}`, title: issue.title } }
    },
    'POST /api/v1/reports/similar': ({ body }) => {
      const { sessionId, repoId, text } = body as { sessionId: string; repoId: string; text: string }
      const repos = accounts.reposOfSession(sessionId)
      if (!repos) return ended
      const words = wordsOf(text)
      // Two different shared words make a match: "Export stops early" shares "export" and "stops"
      // with issue 12, while "Export fails" shares one and is left out.
      const matches = issues.filter((issue) => [...wordsOf(issue.text)].filter((word) => words.has(word)).length >= 2)
      // The switch belongs to the repository asked about, and one outside the session counts as
      // off. Matches are sent either way, without their text.
      return { data: { enabled: repos.some(({ id, aiAssistEnabled }) => id === repoId && aiAssistEnabled), matches: matches.map(({ number, title, status }) => ({ number, title, status })) } }
    },
    'POST /api/v1/ai/report-chat': ({ body }) => {
      const { sessionId, conversationId, messages } = body as ChatRequest
      if (!accounts.reposOfSession(sessionId)) return ended
      // The client sends the whole conversation each time, so the number of user messages alone
      // decides the stage: up to one brings the question, two the summary, three or more the
      // report.
      const said = messages.filter(({ role }) => role === 'user').map(({ content }) => content)
      const id = conversationId ?? randomUUID()
      if (said.length <= 1) return { data: { conversationId: id, question: 'When does it happen?', options: ['Always', 'Sometimes'] } }
      const understood = `${said[0]} It happens: ${said[1]}.`
      if (said.length === 2) return { data: { conversationId: id, question: `So you're saying: ${understood} Is that right?`, options: ["Yes, that's it", 'Not quite'] } }
      return { data: { conversationId: id, report: understood } }
    },

    // Films and voices go to an address that is good for one file.
    'POST /api/v1/extension/report/media-upload': ({ body }) => {
      const { sessionId, filename } = body as { sessionId: string; filename: string }
      if (!accounts.reposOfSession(sessionId)) return ended
      const id = randomUUID()
      // Both addresses share the id, under which the content is stored and found again. The name
      // is encoded so that a slash in it doesn't add a path segment; reading ignores it.
      return { data: { uploadUrl: `${address()}/uploads/${id}`, publicUrl: `${address()}/files/${id}/${encodeURIComponent(filename)}` } }
    },
    'PUT /uploads/:id': ({ body }, id) => {
      uploads.set(id, body as Buffer)
      return { data: {} }
    },
    'GET /files/:id/:name': (_request, id) => {
      const content = uploads.get(id)
      return content ? { content, headers: { 'content-type': 'application/octet-stream' } } : { status: 404 }
    },
    'POST /api/v1/extension/report/:id/media': (_request, id) => (reports.has(id) ? { data: {} } : { status: 404, error: 'No such report' }),
  }
}
