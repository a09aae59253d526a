// For whom the service's AI writes: the owner, else a tester whose owner allows it.

import type { AccessRefusal, AiAccessResult } from '../../bridge/service-records'
import { getBridgeOwner } from '../service/bridge-owner'
import type { ServiceCallAuth } from '../service/service-call'
import { fetchTesterSessionInfo, isTesterSessionEnded } from '../service/service-client'
import { tellAuthStatus } from '../service/sign-in'
import { loadServiceAuth, loadTesterSession, setTesterSelectedRepo } from '../service/stored-sign-ins'

/**
 * Adds to the positive answer what calls to the service need to identify themselves: the owner's
 * token or the tester's session id.
 */
export type Access = Extract<AiAccessResult, { ok: true }> & { auth: ServiceCallAuth }
export type Refusal = Extract<AiAccessResult, { ok: false }>

/**
 * The Record type demands a text for each reason, so a new reason does not compile without one.
 */
const refusals: Record<AccessRefusal, string> = {
  'signed-out': 'Sign in to Wrenlow first.',
  'tester-ended': 'Your QA sign-in has ended. Open your QA link and press “Open in Tavrix” again.',
  'tester-off': "Your project owner hasn't allowed you to use Tavrix yet. Ask them to turn it on for you under Members → Testers.",
}
const refuse = (reason: AccessRefusal): Refusal => ({ ok: false, reason, error: refusals[reason] })

/** Asks the service each time: owners can change what their testers may do. */
export async function refreshAiAccess(): Promise<Access | Refusal> {
  const owner = getBridgeOwner()
  // An owner comes before a tester and is not checked with the service here. Without a stored
  // choice the repo is null.
  if (owner) return { ok: true, as: 'owner', auth: { token: owner.token }, repoId: (await loadServiceAuth())?.selectedRepoId ?? null }
  const tester = await loadTesterSession()
  if (!tester) return refuse('signed-out')
  const { sessionId, selectedRepoId = null } = tester
  const allowed = (repoId: string | null): Access => ({ ok: true, as: 'tester', auth: { testerSessionId: sessionId }, repoId })
  const info = await fetchTesterSessionInfo(sessionId)
  // Missing details alone are no refusal: unless the session is found to have ended, the tester
  // goes on with the repo chosen last.
  if (!info) return await isTesterSessionEnded(sessionId) ? refuse('tester-ended') : allowed(selectedRepoId)
  if (!info.tavrixEnabled) return refuse('tester-off')
  const [first] = info.repos
  // A choice that is still offered stays, and a tester without repos is allowed with null.
  // Otherwise the first one takes its place: with a and b on offer, b is kept, but c becomes a.
  if (!first || info.repos.some(({ id }) => id === selectedRepoId)) return allowed(first ? selectedRepoId : null)
  // Stored before the status is told, so whoever looks the choice up on hearing of it finds the
  // new one.
  await setTesterSelectedRepo(first.id, first.fullName)
  await tellAuthStatus()
  return allowed(first.id)
}
