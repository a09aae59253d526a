// Steps in, words out: a plain sentence for each step in place of what the AI would write.

import { randomUUID } from 'node:crypto'
import type { CapturedEvent } from '../../bridge/records'
import type { RefineRequest } from '../../bridge/script-records'
import type { Accounts } from './accounts'
import type { Answer, Route, Routes, ServiceRequest } from '../stand-in-service'

/** At which moment of the video what follows is spoken. */
export function timingMark(ms: number): string {
  const tenths = Math.round(ms / 100)
  const [minutes, seconds, rest] = [Math.floor(tenths / 600), Math.floor(tenths / 10) % 60, tenths % 10]
  return `[@${minutes}:${String(seconds).padStart(2, '0')}${rest ? `.${rest}` : ''}]`
}

const spoken = new Set(['click', 'input', 'select', 'navigate', 'page', 'note'])

/**
 * The default stands in only for a label that is undefined; an empty one stays empty.
 */
const sentence = ({ type, label = 'this' }: CapturedEvent) => {
  if (type === 'navigate' || type === 'page') return `Here is ${label}.`
  return type === 'input' ? `Fill in ${label}.` : `Now ${label}.`
}

const notAllowed: Answer = { status: 403, error: 'You may not use the AI here.' }
const noSteps: Answer = { status: 404, error: 'These steps are not here any more.' }

export function scriptRoutes(accounts: Accounts): Routes {
  const uploads = new Map<string, CapturedEvent[]>()
  let issues = 0

  // Wraps the routes that work on uploaded steps. Permission is checked first, so whoever lacks it
  // gets 403 even for an unknown id. The wrapped function runs only when the steps were found.
  const withSteps = (answer: (events: CapturedEvent[], request: ServiceRequest) => Answer): Route => (request, id) => {
    if (!accounts.mayUseAi(request)) return notAllowed
    const events = uploads.get(id)
    return events ? answer(events, request) : noSteps
  }

  return {
    'POST /api/v1/capture-sessions': ({ body }) => {
      const sessionId = randomUUID()
      uploads.set(sessionId, (body as { events: CapturedEvent[] }).events)
      return { data: { sessionId } }
    },
    'POST /api/v1/capture-sessions/:id': withSteps((events, { body }) => {
      const { timed } = body as { timed?: boolean }
      const lines = events.filter(({ type }) => spoken.has(type)).map((event) => (timed ? `${timingMark(event.t)} ` : '') + sentence(event))
      // With no line left the join gives an empty string, which the fallback replaces.
      return { data: { script: lines.join('\n') || 'Nothing happens here.', model: 'stand-in' } }
    }),
    // Marked places whose element has no name are what it cannot understand; one look at the screen settles them.
    'POST /api/v1/capture-sessions/:id/note-questions': withSteps((events, { body }) => {
      // A request that carries any body counts as the look at the screen, and gets no questions.
      // The ids below number the unclear notes only, not all events.
      const unclear = body ? [] : events.filter(({ type, label }) => type === 'note' && !label)
      const questions = unclear.map(({ t }, index) => ({ id: `note-${index}`, label: 'this', question: 'What happens here?', options: ['It saves', 'It sends'], tMs: t }))
      return { data: { questions, degraded: null } }
    }),
    'POST /api/v1/capture-sessions/:id/refine': withSteps((_events, { body }) => {
      const { messages, currentScript } = body as RefineRequest
      // Needs at least one message. The last one is appended word for word as a new line; the
      // uploaded steps play no part.
      return { data: { reply: 'I put your wish at the end.', script: `${currentScript}\n${messages.at(-1)!.content}` } }
    }),
    'POST /api/v1/tavrix/issue': (request) => {
      if (!accounts.mayUseAi(request)) return notAllowed
      issues += 1
      return { data: { issueUrl: `https://issues.example.com/${issues}`, issueNumber: issues } }
    },
  }
}
