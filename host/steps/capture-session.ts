// One recording and what the user does in the browser meanwhile. Each browser profile tells its steps as they happen and
// hands over its whole list after the stop; all of them become one list, timed by the film.

import { randomUUID } from 'node:crypto'
import type { CapturedEvent, CapturedEventsResult, CaptureSessionMeta } from '../../bridge/records'
import { wrenlowOperations } from '../../bridge/operations'
import { appendDebugLog, resetSessionLog } from '../debug-log'
import { getBridgeOwner } from '../service/bridge-owner'
import { setTesterSessionRepo } from '../service/service-client'
import { broadcast } from '../windows/window-registry'
import type { FromExtension, ToExtension } from './bridge-message'
import { broadcastToExtensions, countConnections } from './browser-extension-connections'
import { loadLastCaptureSession, saveLastCaptureSession } from './last-capture-session'

/** Profiles hand over their lists one after another. */
const MERGE_DELAY_MS = Number(process.env.CORVANE_MERGE_MS) || 1500
/** For the first list to come. */
const STOP_FALLBACK_MS = Number(process.env.CORVANE_STOP_FALLBACK_MS) || 3000

/** Stands still while the recording is paused. */
export interface FilmClock {
  /** Wall clock of the first picture. */
  readonly startedAt: number
  /** The time in the film, in ms, of a moment of the wall clock. */
  at(moment: number): number
}

/** Somebody whom an owner has invited to try things out, as a connected extension tells. */
export interface BridgeTester {
  name: string
  email: string
  sessionId: string
}

export interface CaptureSession {
  readonly id: string
  readonly repoId: string
  readonly repoName: string
  /** Wall clock; the extensions count from here. */
  readonly createdAt: number
  isRecording: boolean
  tester: BridgeTester | null
  /** Null until the recording has its first picture. */
  film: FilmClock | null
  /** What the recording's files are called. */
  takeName: string | null
  meta: CaptureSessionMeta | null
  /** The film's length, once it has ended. */
  filmMs: number
  /** What was handed over, as the extensions count the time. */
  received: CapturedEvent[]
  /** The same in the film's time and order. */
  readonly events: CapturedEvent[]
  finalized: boolean
  readonly liveByClient: Map<string, CapturedEvent[]>
  readonly uploadedClients: Set<string>
  mergeTimer?: NodeJS.Timeout
}

const captureSessions = new Map<string, CaptureSession>()
let activeCaptureSession: CaptureSession | null = null
/** The session of the last recording that has a picture: its steps are kept until the next one has its first, whatever has been begun since. */
let filmedCaptureSession: CaptureSession | null = null
let bridgeTester: BridgeTester | null = null
let onFinalized: (session: CaptureSession) => unknown = () => {}

/** That of the recording that runs, or ran last. */
export const getActiveCaptureSession = () => activeCaptureSession

export const getFilmedCaptureSession = () => filmedCaptureSession

/** What is to be done with a recording's steps once they are whole. */
export function useFinalizedSessions(use: (session: CaptureSession) => unknown): void {
  onFinalized = use
}

export function setBridgeTester(tester: BridgeTester | null): void {
  bridgeTester = tester
  if (activeCaptureSession) activeCaptureSession.tester = tester
}

const log = (text: string) => appendDebugLog('rec', text)
const clientOf = (client: string | null | undefined) => client || 'default'

const startMessage = ({ id, repoId, repoName, createdAt }: CaptureSession): ToExtension =>
  ({ type: 'recording:start', sessionId: id, repoId, repoName, startedAt: createdAt })

/** Answers its id. */
export function startCaptureSession(repoId: string, repoName: string): string {
  if (activeCaptureSession) stopCaptureSession(activeCaptureSession.id)
  const session: CaptureSession = {
    id: randomUUID(), repoId, repoName, createdAt: Date.now(), isRecording: true, tester: bridgeTester, film: null, takeName: null, meta: null, filmMs: 0, received: [], finalized: false,
    liveByClient: new Map(), uploadedClients: new Set(),
    get events() {
      return this.film ? retimeEvents(this.received, this.createdAt, this.film).sort((one, other) => one.t - other.t) : this.received
    },
  }
  captureSessions.set(session.id, session)
  activeCaptureSession = session
  resetSessionLog(session.id)
  broadcastToExtensions(startMessage(session))
  console.log(`[Corvane] Recording started: ${session.id} → ${repoName}`)
  log(`Recording started: ${session.id} → ${repoName} (chromeClients=${countConnections()})`)
  const owner = getBridgeOwner()
  if (bridgeTester && owner) void setTesterSessionRepo(owner.token, bridgeTester.sessionId, repoId)
  return session.id
}

/** What an extension must know that connects while a recording runs. */
export function greetExtension(): ToExtension | null {
  if (!activeCaptureSession?.isRecording) return null
  log(`Resynced recording:start to reconnected chrome (${activeCaptureSession.id})`)
  return startMessage(activeCaptureSession)
}

/** The recording has its first picture. The steps of the last one make room. */
export function markCaptureVideoStart(film: FilmClock, takeName: string | null = null): void {
  const session = activeCaptureSession
  if (!session?.isRecording || session.film) return
  session.film = film
  session.takeName = takeName
  filmedCaptureSession = session
  saveLastCaptureSession(capturedBy(session))
  broadcast(wrenlowOperations.onSessionReset)
  log(`video started ${Math.round(film.startedAt - session.createdAt)}ms after Record — events will be re-timed to the video`)
}

export function addLiveEvent(event: CapturedEvent): void {
  const session = activeCaptureSession?.isRecording ? activeCaptureSession : null
  // Pages show it beside the recording's own clock.
  const [shown] = session?.film ? retimeEvents([event], session.createdAt, session.film) : [event]
  broadcast(wrenlowOperations.onLiveEvent, shown)
  if (!session) return
  const { liveByClient } = session
  const client = clientOf(event.client)
  const live = liveByClient.get(client)
  if (live) live.push(event)
  else liveByClient.set(client, [event])
}

/** The first to call it wins: the bar and the capture both tell of the end. Only the bar knows of a cancelled take. */
export function stopCaptureSession(id: string, meta: CaptureSessionMeta = {}): void {
  const session = captureSessions.get(id)
  if (!session) return
  const wasRecording = session.isRecording
  if (wasRecording) {
    session.isRecording = false
    if (Array.isArray(meta.cutRanges)) session.meta = meta
    session.filmMs = meta.finalDurationMs ?? Math.round(session.film?.at(Date.now()) ?? 0)
    broadcastToExtensions({ type: 'recording:stop', sessionId: id, meta })
    console.log(`[Corvane] Recording stopped: ${id}`)
    log(`Recording stopped: ${id} (events=${session.received.length})`)
  }
  if (meta.discarded || (wasRecording && !session.film)) discardCaptureSession(session)
  else if (wasRecording) finalizeAfter(session, STOP_FALLBACK_MS)
}

/**
 * The capture has ended, whoever ended it. A session without a film belongs to the next recording: it may count down
 * already while the last one is still being stored.
 */
export function stopCapturedFilm(): void {
  if (activeCaptureSession?.film) stopCaptureSession(activeCaptureSession.id)
}

/** Steps, typed text among them, are only kept for a film. */
function discardCaptureSession(session: CaptureSession): void {
  cancelMerge(session)
  // What still comes for it is ignored.
  session.finalized = true
  session.received = []
  session.liveByClient.clear()
  log(`No film — steps of ${session.id} dropped`)
  if (filmedCaptureSession === session) {
    filmedCaptureSession = null
    saveLastCaptureSession(null)
  }
  if (activeCaptureSession === session) activeCaptureSession = filmedCaptureSession
}

/** Takes the whole list of a profile. Answers what has to be told to its extension. */
export function takeUpload({ sessionId, clientId, events }: Extract<FromExtension, { type: 'events:upload' }>): ToExtension | null {
  const session = captureSessions.get(sessionId) ?? activeCaptureSession
  if (!session) {
    log(`events:upload DROPPED — no session for ${sessionId}`)
    return { type: 'error', message: 'Unknown session — events dropped' }
  }
  const { id, uploadedClients } = session
  if (id !== sessionId) log(`events:upload unknown id ${sessionId} → using current session ${id}`)
  const client = clientOf(clientId)
  if (session.finalized) {
    log(`events:upload ignored — session ${id} already finalized`)
    return null
  }
  if (uploadedClients.has(client)) {
    log(`events:upload ignored — profile ${client} already uploaded to ${id}`)
    return null
  }
  uploadedClients.add(client)
  const whole = events.filter((event) => event !== null)
  session.received = session.received.concat(whole)
  keep(session)
  log(`events:upload received ${whole.length} from profile ${client} (total ${session.received.length}) for ${id}`)
  // A list that comes early waits for the stop.
  if (!session.isRecording) finalizeAfter(session, MERGE_DELAY_MS)
  return null
}

function keep(session: CaptureSession): void {
  // A late list of an earlier recording must not take the place of the present one's.
  if (filmedCaptureSession === session) saveLastCaptureSession(capturedBy(session))
  broadcast(wrenlowOperations.onEventsReady, { sessionId: session.id, count: session.received.length })
}

function cancelMerge(session: CaptureSession): void {
  clearTimeout(session.mergeTimer)
  session.mergeTimer = undefined
}

function finalizeAfter(session: CaptureSession, delayMs: number): void {
  cancelMerge(session)
  session.mergeTimer = setTimeout(() => finalizeCaptureSession(session), delayMs)
}

export function finalizeCaptureSession(session: CaptureSession): void {
  cancelMerge(session)
  if (session.finalized || !session.film) return
  session.finalized = true
  const { id, liveByClient, uploadedClients } = session
  for (const [client, live] of untoldOf(session)) log(`finalize: recovered ${live.length} live events from non-uploading profile ${client}`)
  session.received = knownOf(session)
  keep(session)
  const profiles = new Set([...uploadedClients, ...liveByClient.keys()]).size
  log(`finalize ${id}: ${session.received.length} events from ${Math.max(1, profiles)} profile(s)`)
  onFinalized(session)
}

/** The steps of profiles that have not handed over their lists. */
const untoldOf = ({ liveByClient, uploadedClients }: CaptureSession) => [...liveByClient].filter(([client]) => !uploadedClients.has(client))
const knownOf = (session: CaptureSession) => session.received.concat(...untoldOf(session).map(([, live]) => live))

/** Steps of the countdown land at the film's start, and those of a pause where it begins. */
export function retimeEvents(events: CapturedEvent[], createdAt: number, film: FilmClock): CapturedEvent[] {
  return events.map((event) => ({ ...event, t: Math.max(0, Math.round(film.at(createdAt + event.t))) }))
}

/** The application ends: what still waits for lists is put together from those that have come. */
export function finalizeCaptureSessions(): void {
  for (const session of captureSessions.values()) if (session.mergeTimer) finalizeCaptureSession(session)
}

const capturedBy = ({ id, events, film, takeName }: CaptureSession): CapturedEventsResult =>
  ({ events, sessionId: id, videoStartedAt: film?.startedAt ?? null, takeName })

export async function getCapturedEvents(): Promise<CapturedEventsResult> {
  return filmedCaptureSession ? capturedBy(filmedCaptureSession) : loadLastCaptureSession()
}

/** The steps that have come so far of a recording that runs, in the film's time; without one those of the last recording. */
export async function getStepsSoFar(): Promise<CapturedEvent[]> {
  const session = activeCaptureSession
  if (!session || session.finalized) return (await getCapturedEvents()).events
  const film = session.film ?? { startedAt: session.createdAt, at: () => 0 }
  return retimeEvents(knownOf(session), session.createdAt, film).sort((one, other) => one.t - other.t)
}
