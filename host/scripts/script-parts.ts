// A walkthrough can be recorded in several parts. What was shown and said in the last ones is kept, so that the next script can
// go on from there.

import { join } from 'node:path'
import * as z from 'zod/mini'
import { capturedEvent, type CapturedEvent } from '../../bridge/records'
import { USER_DATA_DIR } from '../storage/folders'
import { readJsonOrNull, replaceFile } from '../storage/json-file'
import { makeQueue } from '../storage/queue'
import type { CaptureSession } from '../steps/capture-session'

const MAX_SCRIPT_PARTS = 5
const MAX_TITLE_LENGTH = 60
/** Pages and the service write what titles are taken from, and the patterns below take the square of a text's length. */
const READ_OF_LABEL = 300
const READ_OF_SCRIPT = 4000
const partsPath = join(USER_DATA_DIR, 'wrenlow-parts.json')
const seriesPath = join(USER_DATA_DIR, 'wrenlow-series.json')

const optional = z.optional
const scriptPart = z.object({
  /** Of the capture session, or "video:" and the recording's path. */
  sessionId: z.string(),
  script: z.catch(optional(z.string()), undefined),
  events: z.array(capturedEvent),
  title: z.catch(optional(z.string()), undefined),
  durationSec: z.catch(optional(z.number()), undefined),
  finishedAt: z.catch(z.number(), 0),
})
export type ScriptPart = z.infer<typeof scriptPart>

const storedParts = z.array(z.catch(z.nullable(scriptPart), null))
const storedSeries = z.object({
  continueNext: z.literal(true),
  /** The next part is the first recording that begins after this moment... */
  since: z.catch(z.number(), 0),
  /** ...which has its name once it is whole. */
  partId: z.catch(optional(z.string()), undefined),
})

/** Changes and looks follow one another: each sees what the one before it left. */
const inOrder = makeQueue()

async function read<Value>(path: string, check: z.ZodMiniType<Value>): Promise<Value | null> {
  return z.safeParse(check, await readJsonOrNull(path)).data ?? null
}

const write = (path: string, content: unknown) =>
  replaceFile(path, JSON.stringify(content)).catch((error) => console.warn(`${path} could not be written:`, error))

const readParts = async () => (await read(partsPath, storedParts) ?? []).filter((part) => part !== null)

export const readScriptParts = () => inOrder(readParts)

/** What is not given anew stays as it was. */
export function saveScriptPart(sessionId: string, { script, events, finalDurationMs, title }: {
  script?: string; events: CapturedEvent[]; finalDurationMs?: number; title?: string
}): Promise<void> {
  return inOrder(async () => {
    const parts = await readParts()
    const stored = parts.find((part) => part.sessionId === sessionId)
    const part: ScriptPart = {
      sessionId,
      script: script || stored?.script,
      events: events.length ? events : stored?.events ?? [],
      title: title ?? stored?.title,
      durationSec: finalDurationMs ? Math.round(finalDurationMs / 1000) : stored?.durationSec,
      finishedAt: Date.now(),
    }
    await write(partsPath, [...parts.filter((other) => other !== stored), part].slice(-MAX_SCRIPT_PARTS))
  })
}

/** All but the present one. */
export const listEarlierParts = async (sessionId: string | null) => (await readScriptParts()).filter((part) => part.sessionId !== sessionId)

export const clearScriptParts = () => inOrder(() => write(partsPath, []))

/** The next recording continues the last one. */
export const beginNextPart = () => inOrder(() => write(seriesPath, { continueNext: true, since: Date.now() }))
export const endSeries = () => inOrder(() => write(seriesPath, { continueNext: false }))

type Recorded = Pick<CaptureSession, 'id' | 'createdAt' | 'finalized'>
const beganSince = (since: number, { createdAt }: Recorded) => createdAt >= since

/** A recording is whole: if it is the next part, no later one is. */
export const keepNextPart = (session: Recorded) => inOrder(async () => {
  const series = await read(seriesPath, storedSeries)
  if (series && !series.partId && beganSince(series.since, session)) await write(seriesPath, { ...series, partId: session.id })
})

/** The user has left the bar without recording it. A recording whose steps are still awaited stays the next part. */
export const callOffNextPart = (session: Recorded | null) => inOrder(async () => {
  const series = await read(seriesPath, storedSeries)
  const isBegun = series?.partId || (session && !session.finalized && series && beganSince(series.since, session))
  if (series && !isBegun) await write(seriesPath, { continueNext: false })
})

/** Whether a recording was begun as the next part of the walkthrough. */
export const isNextPart = (partId: string | null, session: Recorded | null) => inOrder(async () => {
  const series = await read(seriesPath, storedSeries)
  if (!series) return false
  return series.partId ? series.partId === partId : session !== null && !session.finalized && beganSince(series.since, session)
})

export const whenPartsAreSaved = () => inOrder(async () => {})

/** The first page's title, without the site's name after it. */
export function titleFromEvents(events: CapturedEvent[]): string | undefined {
  const page = events.find(({ type, label }) => (type === 'navigate' || type === 'page') && label?.trim())
  return page?.label!.trim().slice(0, READ_OF_LABEL).split(/\s*[|–—·]\s*|\s+-\s+/)[0].slice(0, MAX_TITLE_LENGTH).trim() || undefined
}

/** The first sentence that is spoken. */
export function titleFromScript(script: string): string | undefined {
  const text = script.slice(0, READ_OF_SCRIPT).replace(/\[@\d+:\d+(\.\d+)?\]|\[[A-Z][^\]]*\]/g, ' ').replace(/\s+/g, ' ').trim()
  const sentence = /^.*?[.!?।](?=\s)/.exec(text)?.[0] ?? text
  return (sentence.length > MAX_TITLE_LENGTH ? `${sentence.slice(0, MAX_TITLE_LENGTH - 3).trimEnd()}…` : sentence) || undefined
}
