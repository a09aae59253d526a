// The steps of the last recording, for the editor of the next start.

import { join } from 'node:path'
import * as z from 'zod/mini'
import { capturedEvent, type CapturedEventsResult } from '../../bridge/records'
import { USER_DATA_DIR } from '../storage/folders'
import { readJsonOrNull, replaceFile } from '../storage/json-file'

const path = join(USER_DATA_DIR, 'wrenlow-last-session.json')
const stored = z.object({
  events: z.catch(z.array(capturedEvent), []),
  sessionId: z.catch(z.nullable(z.string()), null),
  videoStartedAt: z.catch(z.nullable(z.number()), null),
  takeName: z.catch(z.optional(z.nullable(z.string())), undefined),
})

const nothing: CapturedEventsResult = { events: [], sessionId: null, videoStartedAt: null }
let lastWrite: Promise<void> = Promise.resolve()

/** Null empties it. A disk that takes nothing more loses the steps, not the recording. */
export function saveLastCaptureSession(captured: CapturedEventsResult | null): void {
  const content = JSON.stringify(captured ?? nothing)
  lastWrite = lastWrite.then(() => replaceFile(path, content)).catch((error) => console.warn('[Corvane] The steps could not be stored:', error))
}

export async function loadLastCaptureSession(): Promise<CapturedEventsResult> {
  await lastWrite
  return z.safeParse(stored, await readJsonOrNull(path)).data ?? nothing
}

export const whenLastCaptureSessionIsSaved = () => lastWrite
