// Who is signed in to the companion service now, and under which session they report. A sign-in ends by its person's wish or by
// the service's own word, never because the service cannot be reached.

import { wrenlowOperations } from '../../bridge/operations'
import { appendDebugLog } from '../debug-log'
import { getDesktop } from '../running-desktop'
import { broadcast } from '../windows/window-registry'
import { getBridgeOwner, refreshBridgeOwner } from './bridge-owner'
import { hasSessionEnded } from './service-call'
import { checkServiceToken, isTesterSessionEnded, startServiceReporterSession } from './service-client'
import {
  clearServiceAuth, clearTesterSession, getAuthStatus, loadServiceAuth, loadTesterSession, saveServiceAuth, saveTesterSession, type ServiceAuth,
  type TesterSession,
} from './stored-sign-ins'

/** Reports, their chat and the service's voice go out under it. */
export interface ReporterSession {
  sessionId: string
  name: string
  isTester: boolean
}

let reporterSession: ReporterSession | null = null
let reporterAuthExpired = false

/** Whether nobody can report because the owner's sign-in has expired. */
export const isReporterAuthExpired = () => reporterAuthExpired

const log = (text: string) => appendDebugLog('rec', text)

export async function tellAuthStatus(): Promise<void> {
  broadcast(wrenlowOperations.onAuthChanged, await getAuthStatus())
}

async function ownerChanged(): Promise<void> {
  if (!reporterSession?.isTester) reporterSession = null
  await refreshBridgeOwner()
  await tellAuthStatus()
}

export async function signOwnerIn(auth: ServiceAuth): Promise<void> {
  await saveServiceAuth(auth)
  reporterAuthExpired = false
  await ownerChanged()
}

export async function signOwnerOut(): Promise<void> {
  await clearServiceAuth()
  await ownerChanged()
}

export async function signTesterIn(session: TesterSession): Promise<void> {
  await saveTesterSession(session)
  reporterSession = null
  await tellAuthStatus()
}

export async function signTesterOut(): Promise<void> {
  await clearTesterSession()
  reporterSession = null
  await tellAuthStatus()
}

/** The tester's, else one that the service opens for the owner. */
export async function ensureReporterSession(): Promise<ReporterSession | null> {
  if (reporterSession) return reporterSession
  const tester = await loadTesterSession()
  if (tester) return (reporterSession = { sessionId: tester.sessionId, name: tester.name, isTester: true })
  const owner = await loadServiceAuth()
  if (!owner) return null
  const started = await startServiceReporterSession(owner.token)
  // Somebody else has signed in or out meanwhile.
  if ((await loadServiceAuth())?.token !== owner.token) return ensureReporterSession()
  if (started) {
    reporterAuthExpired = false
    return (reporterSession = { sessionId: started.sessionId, name: started.testerName, isTester: false })
  }
  reporterAuthExpired = await checkServiceAuthExpiry(owner.token)
  if (!reporterAuthExpired) log('report: could not start a reporter session (server unreachable?)')
  return null
}

/** For when the service no longer takes the session: an owner gets another, and a tester whose session has ended is signed out. */
export async function renewReporterSession(): Promise<ReporterSession | null> {
  if (reporterSession?.isTester && await isTesterSessionEnded(reporterSession.sessionId)) {
    log('auth: tester session ended — signed out, reopen the QA link')
    await signTesterOut()
  }
  reporterSession = null
  return ensureReporterSession()
}

/**
 * Has the service do something for whoever reports; null without anybody. The service may have ended an owner's session since it
 * was opened: then it is asked once more, under a new one.
 */
export async function askAsReporter<Answer>(request: (session: ReporterSession) => Promise<Answer>): Promise<Answer | null> {
  const session = await ensureReporterSession()
  if (!session) return null
  const answer = await request(session)
  if (!hasSessionEnded(session.sessionId)) return answer
  const next = reporterSession === session ? await renewReporterSession() : await ensureReporterSession()
  // Nothing of a tester's goes out under another name.
  return next && !session.isTester ? request(next) : answer
}

/** Whether somebody is signed in under whom nothing can be asked now, as without a connection. */
export const isOwnerOutOfReach = async (): Promise<boolean> => !reporterAuthExpired && await loadServiceAuth() !== null

/** Whether the service no longer takes the token; it is then forgotten. */
export async function checkServiceAuthExpiry(token: string): Promise<boolean> {
  if (await checkServiceToken(token) !== 'expired') return false
  if ((await loadServiceAuth())?.token !== token) {
    // A browser extension's, which no longer goes before the sign-in here.
    if (getBridgeOwner()?.token === token) await ownerChanged()
    return false
  }
  log('auth: Tavrix sign-in expired — cleared, user must reconnect')
  await signOwnerOut()
  return true
}

/** Both sign-ins may have ended while the application was closed. */
export async function validateStoredSignIns(): Promise<void> {
  const owner = await loadServiceAuth()
  if (owner && await checkServiceAuthExpiry(owner.token)) {
    await tellSignedOut('Your sign-in to Wrenlow has expired. Sign in again to write scripts and report bugs.')
  }
  const tester = await loadTesterSession()
  if (!tester || !await isTesterSessionEnded(tester.sessionId) || (await loadTesterSession())?.sessionId !== tester.sessionId) return
  log('auth: tester session ended — signed out, reopen the QA link')
  await signTesterOut()
  await tellSignedOut('Your QA sign-in has ended. Open your QA link and press “Open in Tavrix” again.')
}

/** Beside the user's work where the desktop shows notices, else in its way. */
async function tellSignedOut(body: string): Promise<void> {
  const { system, dialogs } = getDesktop()
  const title = 'Signed out of Wrenlow'
  if (!await system.notify({ title, body }).catch(() => false)) await dialogs.message({ kind: 'info', message: title, detail: body, buttons: ['OK'] })
}
