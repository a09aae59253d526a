/*
 * Keeps the store's access answer current by asking the host at the start, on window focus and on
 * sign-in changes.
 */
import type { AiAccessResult } from '../../bridge/service-records'
import { pageObjects } from '../shell/page-objects'
import type { Narration } from './narration'

const signedOut: AiAccessResult = { ok: false, reason: 'signed-out', error: 'Sign in to Wrenlow first.' }

async function askAiAccess(): Promise<AiAccessResult | null> {
  const host = pageObjects.wrenlow
  if (host?.aiAccess) return host.aiAccess()
  if (!host?.status) return null
  // Without aiAccess the sign-in alone decides, and nobody signed in gets the shared signedOut
  // answer.
  return (await host.status()).loggedIn ? { ok: true, as: 'owner', repoId: null } : signedOut
}

/** Asks again whenever it may have changed. Answers how to stop. */
export function followAiAccess(narration: Narration): () => void {
  const ask = async () => {
    // A failed request counts as no answer, so the access known before stays in the store.
    const access = await askAiAccess().catch(() => null)
    if (!access) return
    narration.store.setState({ access })
    if (access.ok) narration.state.work.setWriting({ error: null })
  }
  void ask()
  window.addEventListener('focus', ask)
  const stop = pageObjects.wrenlow?.onAuthChanged?.(() => void ask())
  return () => {
    window.removeEventListener('focus', ask)
    stop?.()
  }
}
