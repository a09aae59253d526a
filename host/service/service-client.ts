// Who people are to the companion service and where they may file. Nothing here throws: without an answer there is none.

import * as z from 'zod/mini'
import type { ServiceRepo } from '../../bridge/service-records'
import { ask, askQuietly, callService, path, QUICK_MS } from './service-call'

const text = z.string()
const repo = z.object({ id: text, fullName: text })

const serviceUser = z.looseObject({ id: text, name: z.catch(text, '') })
export type ServiceUser = z.infer<typeof serviceUser>

export const fetchServiceUser = (token: string) => askQuietly(serviceUser, '/api/v1/me', { method: 'GET', auth: { token } })

/** Only the service's own word ends a sign-in, never its silence. */
export async function checkServiceToken(token: string): Promise<'valid' | 'expired' | 'unreachable'> {
  try {
    const { ok, status } = await callService('/api/v1/me', { method: 'GET', auth: { token }, limitMs: QUICK_MS })
    if (ok) return 'valid'
    return status === 401 || status === 403 ? 'expired' : 'unreachable'
  } catch {
    return 'unreachable'
  }
}

/** One repository can belong to an owner in several ways. */
export async function listOwnerRepos(token: string): Promise<ServiceRepo[]> {
  const answer = await askQuietly(z.object({ ownRepos: z.array(repo) }), '/api/v1/repos', { method: 'GET', auth: { token } })
  const byName = new Map<string, ServiceRepo>()
  for (const { id, fullName } of answer?.ownRepos ?? []) if (!byName.has(fullName)) byName.set(fullName, { id, name: fullName, fullName })
  return [...byName.values()]
}

/** Under which an owner files reports and has scripts spoken. */
export const startServiceReporterSession = (token: string) =>
  askQuietly(z.object({ sessionId: text, testerName: text }), '/api/v1/tavrix/session', { auth: { token } })

const testerSessionInfo = z.object({
  testerName: text,
  testerEmail: z.catch(text, ''),
  /** The owner lets this tester use the AI. */
  tavrixEnabled: z.catch(z.boolean(), false),
  repos: z.catch(z.array(repo), []),
})
export type TesterSessionInfo = z.infer<typeof testerSessionInfo>

export const fetchTesterSessionInfo = (sessionId: string) =>
  askQuietly(testerSessionInfo, path`/api/v1/extension/session/${sessionId}`, { method: 'GET' })

export async function isTesterSessionEnded(sessionId: string): Promise<boolean> {
  return callService(path`/api/v1/extension/session/${sessionId}`, { method: 'GET', limitMs: QUICK_MS })
    .then(({ status }) => status === 404, () => false)
}

const testerRepo = z.extend(repo, { aiAssistEnabled: z.catch(z.boolean(), false) })

/** For the session of a tester or of a reporting owner. Null when the service no longer takes it; rejects when it cannot be reached. */
export async function findTesterRepos(sessionId: string): Promise<ServiceRepo[] | null> {
  const { data } = await ask(z.array(testerRepo), path`/api/v1/extension/repos?sessionId=${sessionId}`, { method: 'GET', limitMs: QUICK_MS })
  return data && data.map(({ id, fullName, aiAssistEnabled }) => ({ id, name: fullName, fullName, aiAssistEnabled }))
}
export const fetchTesterRepos = async (sessionId: string): Promise<ServiceRepo[]> => await findTesterRepos(sessionId).catch(() => null) ?? []

/** Says for which repository a tester records now. */
export async function setTesterSessionRepo(token: string, sessionId: string, repoId: string): Promise<void> {
  await ask(z.unknown(), path`/api/v1/extension/session/${sessionId}/repo`, { auth: { token }, body: { repoId }, limitMs: QUICK_MS }).catch(() => {})
}
