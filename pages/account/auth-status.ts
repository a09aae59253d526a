// Who is signed in to the companion service, and what they have chosen there: one answer for all views of a page.

import { useSyncExternalStore } from 'react'
import type { AuthStatus, ServiceRepo } from '../../bridge/service-records'
import { getReporterBridge } from './reporter-bridge'

let current: AuthStatus | null = null
let stopFollowing: (() => void) | undefined
const views = new Set<() => void>()

function show(status: AuthStatus): void {
  current = status
  for (const changed of [...views]) changed()
}

/** Asks the host anew. An answer that a change has overtaken is let go. */
export async function refreshAuthStatus(): Promise<void> {
  const before = current
  const status = await getReporterBridge()?.status().catch(() => null)
  if (status && current === before) show(status)
}

/** The host is listened to for as long as somebody looks. */
function subscribe(changed: () => void): () => void {
  views.add(changed)
  if (views.size === 1) {
    stopFollowing = getReporterBridge()?.onAuthChanged(show)
    void refreshAuthStatus()
    // The keyring that holds the sign-in may have been opened meanwhile.
    window.addEventListener('focus', refreshAuthStatus)
  }
  return () => {
    views.delete(changed)
    if (views.size > 0) return
    stopFollowing?.()
    window.removeEventListener('focus', refreshAuthStatus)
    current = null
  }
}

/** Null until the host has answered. */
export const useAuthStatus = (): AuthStatus | null => useSyncExternalStore(subscribe, () => current)

/** Leads to the service's page in the browser. The host tells when it cannot, and who comes back signed in. */
export const signIn = () => void getReporterBridge()?.login().catch(() => {})

/** Answers whether the host has taken the choice. */
export async function chooseRepository({ id, fullName }: ServiceRepo): Promise<boolean> {
  const answer = await getReporterBridge()?.setRepo(id, fullName).catch(() => null)
  if (!answer?.ok) return false
  if (current) show({ ...current, selectedRepoId: id, selectedRepoName: fullName })
  return true
}
