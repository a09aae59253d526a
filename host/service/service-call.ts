// One request to the companion service, and what every answer of it looks like.

import * as z from 'zod/mini'
import { SERVICE_API_URL } from '../release'

export const NO_SERVICE = 'This Tavrix does not know where Wrenlow is. Start it with the service’s address in WRENLOW_API_URL.'

/** An owner by token, or a tester by the session that the owner opened for them. */
export type ServiceCallAuth = { token: string } | { testerSessionId: string }

export function serviceAuthHeaders(auth: ServiceCallAuth): Record<string, string> {
  return 'token' in auth ? { authorization: `Bearer ${auth.token}` } : { 'x-extension-session': auth.testerSessionId }
}

export interface ServiceCall {
  auth?: ServiceCallAuth
  /** Sent as JSON. */
  body?: unknown
  method?: 'GET' | 'POST'
  /** For questions that need no thinking. What the AI does has no limit of its own. */
  limitMs?: number
  /** The session of whoever reports, when the call is made under it. */
  sessionId?: string
}

const endedSessions = new Set<string>()

/** Whether the service has refused the last call because it no longer knows this session. */
export const hasSessionEnded = (sessionId: string) => endedSessions.has(sessionId)

export const QUICK_MS = 15_000

/** A path whose ids cannot reach another one. */
export const path = (texts: TemplateStringsArray, ...ids: string[]) => String.raw({ raw: texts }, ...ids.map(encodeURIComponent))

/** Also for a connection that breaks on the way, which says "terminated" itself. */
export const outOfReach = (cause?: unknown) => new Error('Wrenlow cannot be reached. Check your connection, then try again.', { cause })

/** Rejects, with a sentence for the user, only when the service cannot be reached. */
export async function callService(to: string, { auth, body, method = 'POST', limitMs, sessionId }: ServiceCall = {}): Promise<Response> {
  if (!SERVICE_API_URL) throw new Error(NO_SERVICE)
  try {
    const response = await fetch(`${SERVICE_API_URL}${to}`, {
      method,
      headers: { ...(auth && serviceAuthHeaders(auth)), ...(body !== undefined && { 'content-type': 'application/json' }) },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: limitMs ? AbortSignal.timeout(limitMs) : undefined,
    })
    // It answers so to other things too, and may take the session at the next call: that must not be made twice.
    if (sessionId && (response.status === 401 || response.status === 404)) endedSessions.add(sessionId)
    else if (sessionId) endedSessions.delete(sessionId)
    return response
  } catch (cause) {
    throw outOfReach(cause)
  }
}

const envelope = z.object({
  success: z.catch(z.boolean(), false),
  data: z.optional(z.unknown()),
  error: z.catch(z.optional(z.string()), undefined),
  retryable: z.catch(z.optional(z.boolean()), undefined),
})
export type Envelope = z.infer<typeof envelope>

/** Null for what is no answer of the service. */
export async function readEnvelope(response: Response): Promise<Envelope | null> {
  const body: unknown = await response.json().catch((error) => {
    if (error instanceof SyntaxError) return null
    throw outOfReach(error)
  })
  return z.safeParse(envelope, body).data ?? null
}

/** `data` is null when the service refused, or answered something else than it was asked for. */
export interface ServiceReply<Data> {
  status: number
  data: Data | null
  error?: string
}

export async function ask<Data>(answer: z.ZodMiniType<Data>, to: string, call?: ServiceCall): Promise<ServiceReply<Data>> {
  const response = await callService(to, call)
  const body = await readEnvelope(response)
  const data = response.ok && body?.success ? z.safeParse(answer, body.data).data ?? null : null
  return { status: response.status, data, error: body?.error || undefined }
}

/** The data, or null for whatever reason there is none. */
export async function askQuietly<Data>(answer: z.ZodMiniType<Data>, to: string, call?: ServiceCall): Promise<Data | null> {
  return ask(answer, to, { limitMs: QUICK_MS, ...call }).then(({ data }) => data, () => null)
}
