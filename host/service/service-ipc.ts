// What pages ask about the companion service's sign-ins.

import { wrenlowOperations as operations } from '../../bridge/operations'
import type { ServiceRepo } from '../../bridge/service-records'
import { handle } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { getBridgeOwner, refreshBridgeOwner } from './bridge-owner'
import { openSignInPage } from './deep-link'
import { fetchTesterRepos, listOwnerRepos } from './service-client'
import { signOwnerOut, signTesterOut, validateStoredSignIns } from './sign-in'
import { getAuthStatus, loadServiceAuth, loadTesterSession, setOwnerSelectedRepo, setTesterSelectedRepo } from './stored-sign-ins'

export function registerServiceIpc(): void {
  handle(operations.login, openSignInPage)
  handle(operations.status, getAuthStatus)
  handle(operations.getRepos, listRepos)
  handle(operations.setRepo, async (_page, id, name) => {
    // The owner's sign-in takes precedence: with both stored, the choice is saved for the owner.
    // The inner await picks the function, the outer one waits for it, so ok is returned after the
    // choice has been handled.
    await (await loadServiceAuth() ? setOwnerSelectedRepo : setTesterSelectedRepo)(id, name)
    return { ok: true as const }
  })
  handle(operations.logout, async () => {
    await signOwnerOut()
    return { ok: true as const }
  })
  handle(operations.testerLogout, async () => {
    await signTesterOut()
    appendDebugLog('rec', 'auth: tester signed out')
    return { ok: true as const }
  })
  // Not awaited, so registration returns at once and pages can ask before the check is through.
  void validateStoredSignIns()
}

/**
 * Follows the same precedence as setRepo. The owner is refreshed before being read, and if there
 * is none afterwards the list is empty; the tester's session is not tried instead.
 */
async function listRepos(): Promise<ServiceRepo[]> {
  if (await loadServiceAuth()) {
    await refreshBridgeOwner()
    const owner = getBridgeOwner()
    return owner ? listOwnerRepos(owner.token) : []
  }
  const tester = await loadTesterSession()
  return tester ? fetchTesterRepos(tester.sessionId) : []
}
