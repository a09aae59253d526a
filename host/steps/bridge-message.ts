// What the application and the companion extension say to each other: one JSON object in each text frame.

import * as z from 'zod/mini'
import { capturedEvent, type CaptureSessionMeta } from '../../bridge/records'
import type { ServiceRepo } from '../../bridge/service-records'

const text = z.string()

const fromExtension = z.discriminatedUnion('type', [
  z.object({ type: z.literal('extension:hello'), extensionId: text, buildId: z.optional(text), profileEmail: z.nullish(text) }),
  z.object({ type: z.literal('tester:identity'), name: text, email: text, sessionId: text }),
  z.object({ type: z.literal('tester:logout') }),
  z.object({ type: z.literal('auth'), token: text }),
  z.object({ type: z.literal('log'), text }),
  z.object({ type: z.literal('event:live'), event: capturedEvent }),
  // One broken step must not cost the others.
  z.object({ type: z.literal('events:upload'), sessionId: text, clientId: z.nullish(text), events: z.array(z.catch(z.nullable(capturedEvent), null)) }),
])
export type FromExtension = z.infer<typeof fromExtension>

export type ToExtension =
  /** `startedAt` is the wall clock from which the extension counts its steps' times. */
  | { type: 'recording:start'; sessionId: string; repoId: string; repoName: string; startedAt: number }
  | { type: 'recording:stop'; sessionId: string; meta: CaptureSessionMeta }
  | { type: 'extension:reload'; buildId: string }
  | { type: 'script:ready'; sessionId: string; script: string }
  | { type: 'auth:ok'; userId: string; name: string }
  | { type: 'auth:fail'; reason: string }
  | { type: 'repos'; repos: ServiceRepo[] }
  | { type: 'error'; message: string }

/** Null for what is no message. */
export function readMessage(frame: string): FromExtension | null {
  try {
    return z.safeParse(fromExtension, JSON.parse(frame)).data ?? null
  } catch {
    return null
  }
}
