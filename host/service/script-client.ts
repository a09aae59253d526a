// What the service makes of a recording's steps: questions, scripts, issues and a voice. Each answer is what was asked for,
// or a sentence for the user.

import * as z from 'zod/mini'
import { errorText } from '../../bridge/error-text'
import type { NarrationSegment } from '../../bridge/narration-records'
import type { CapturedEvent, CaptureSessionMeta } from '../../bridge/records'
import type {
  CreatedIssue, NoteFrame, NoteQuestions, RefinedScript, RefineRequest, ScriptRequest, WrittenScript,
} from '../../bridge/script-records'
import { ask, callService, outOfReach, path, readEnvelope, type ServiceCall, type ServiceCallAuth } from './service-call'

/**
 * Callers tell the two apart by the error key, so a Data type must not have one of its own.
 */
type Answered<Data> = Data | { error: string }

/**
 * Turns both kinds of failure, a refusal and a rejected call, into an error value. The service's
 * sentence is preferred; without one, what and the status make the text, as in "Script API 502".
 */
async function answerTo<Data>(what: string, answer: z.ZodMiniType<Data>, to: string, call: ServiceCall): Promise<Answered<Data>> {
  try {
    const { status, data, error } = await ask(answer, to, call)
    return data ?? { error: error ?? `${what} ${status}` }
  } catch (error) {
    return { error: errorText(error) || 'Network error' }
  }
}

const text = z.string()
const textOrNull = z.catch(z.nullable(text), null)

/** The service's own id for these steps. An error is a sentence for the user. */
export async function uploadCaptureSession(events: CapturedEvent[], meta: CaptureSessionMeta | null): Promise<Answered<{ id: string }>> {
  try {
    const { status, data, error } = await ask(z.object({ sessionId: text }), '/api/v1/capture-sessions', { body: { events, meta } })
    // With a status of 500 and no sentence from the service, the brackets read "Wrenlow answered
    // 500".
    return data ? { id: data.sessionId } : { error: `Failed to save capture session (${error ?? `Wrenlow answered ${status}`}). Try again in a moment.` }
  } catch (error) {
    return { error: `Failed to save capture session. ${errorText(error)}` }
  }
}

export interface EarlierPart {
  title?: string
  script?: string
  events: CapturedEvent[]
  durationSec?: number
}

export type CaptureScriptRequest = Omit<ScriptRequest, 'partsMode'> & {
  repoId?: string
  previousParts?: EarlierPart[]
  partsMode?: 'continue' | 'rewrite-all'
}

/**
 * previousParts is taken out of the request so that an empty list can be left out of the body
 * altogether: a length of 0 spreads to nothing. timed comes after the spread of the request and so
 * holds whatever the caller passed.
 */
export function requestCaptureScript(
  auth: ServiceCallAuth, sessionId: string, { previousParts, ...request }: CaptureScriptRequest,
): Promise<Answered<WrittenScript>> {
  // An empty script fails this check although the service reported success, so ask gives null data
  // and the user sees "Script API 200". A missing model is no failure and becomes null.
  const script = z.object({ script: text.check(z.minLength(1)), model: textOrNull })
  // Timed: the script says at which moments of the video it is spoken, and the video can follow the voice.
  const body = { ...request, timed: true, ...(previousParts?.length && { previousParts }) }
  return answerTo('Script API', script, path`/api/v1/capture-sessions/${sessionId}`, { auth, body })
}

/**
 * A question needs its id, its wording and its moment; label and options have fallbacks. The list
 * in noteQuestions is caught as a whole, so one question without tMs empties it.
 */
const question = z.object({ id: text, label: z.catch(text, ''), question: text, options: z.catch(z.array(text), []), tMs: z.number() })
const noteQuestions = z.object({ questions: z.catch(z.array(question), []), degraded: textOrNull })

/** Without frames the service judges by the steps alone. */
export function requestNoteQuestions(auth: ServiceCallAuth, sessionId: string, frames: NoteFrame[] = []): Promise<Answered<NoteQuestions>> {
  // An undefined body means that neither a body nor a content type is sent, which differs from
  // sending an empty list.
  const body = frames.length ? { frames } : undefined
  return answerTo('Note questions API', noteQuestions, path`/api/v1/capture-sessions/${sessionId}/note-questions`, { auth, body })
}

export function requestScriptRefinement(
  auth: ServiceCallAuth, sessionId: string, request: RefineRequest & { repoId?: string },
): Promise<Answered<RefinedScript>> {
  // A reply without a script is a valid answer: script is then null, and it is up to the caller to
  // keep the current one.
  const refined = z.object({ reply: z.catch(text, ''), script: textOrNull })
  return answerTo('Refine API', refined, path`/api/v1/capture-sessions/${sessionId}/refine`, { auth, body: request })
}

export interface ServiceIssue {
  repoId: string
  title: string
  body: string
  testerName?: string
  testerEmail?: string
}

export async function createServiceIssue(auth: ServiceCallAuth, issue: ServiceIssue): Promise<Answered<CreatedIssue>> {
  const created = z.object({ issueUrl: text, issueNumber: z.number() })
  const failure = { error: 'Failed to create issue.' }
  // A call that rejects gives the fixed sentence here, not the one about the connection that
  // answerTo would pass on. A refusal still shows the service's own words if it has any.
  return ask(created, '/api/v1/tavrix/issue', { auth, body: issue }).then(({ data, error }) => data ?? (error ? { error } : failure), () => failure)
}

/** A WAV file begins with this much that is no sound. */
const WAV_HEADER_BYTES = 44

const narrationSegments = z.array(z.object({ atSec: z.number(), spokenSec: z.number() }))

export interface NarrationWish {
  text: string
  lang?: string
  voice?: string
  pace?: number
}

/** Spoken under the session of whoever reports. */
export async function requestServiceNarration(
  sessionId: string, wish: NarrationWish,
): Promise<Answered<{ wav: Buffer; segments?: NarrationSegment[] }>> {
  try {
    // The session is passed twice for two purposes: as the bearer token that the service sees, and
    // as sessionId, by which callService notes whether the session has ended.
    const response = await callService('/api/v1/tavrix/narrate', { sessionId, auth: { token: sessionId }, body: wish })
    if (!response.ok) return { error: (await readEnvelope(response))?.error || `Narration server returned ${response.status}` }
    // The connection can still break after a good status, while the sound is being read. Wrapping
    // that failure gives the user the same sentence as a service that did not answer at all.
    const wav = Buffer.from(await response.arrayBuffer().catch((cause) => { throw outOfReach(cause) }))
    // Exactly 44 bytes, a header with no sound after it, still pass; 40 do not.
    if (wav.length < WAV_HEADER_BYTES) return { error: 'Narration server returned no audio' }
    const segments = readSegments(response.headers.get('x-narration-segments'))
    return { wav, ...(segments && { segments }) }
  } catch (error) {
    return { error: errorText(error) || 'Network error' }
  }
}

/**
 * The segments are an extra, so trouble with them must not cost the voice. A missing header
 * becomes an empty string, which JSON.parse rejects just like "[{"; readable JSON of the wrong
 * shape gives undefined from safeParse. One bad segment drops the whole list.
 */
function readSegments(header: string | null): NarrationSegment[] | undefined {
  try {
    return z.safeParse(narrationSegments, JSON.parse(header ?? '')).data
  } catch {
    return undefined
  }
}
