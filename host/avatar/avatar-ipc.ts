// The channels by which pages have talking heads made.

import type { AvatarJobRequest, AvatarResult } from '../../bridge/avatar-records'
import { errorText } from '../../bridge/error-text'
import { appApiOperations as operations } from '../../bridge/operations'
import { handle, send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { pickFile } from '../library/media-pickers'
import { isReadableMediaPath } from '../media/approved-media'
import { clipCreatedAt, type Tell } from './avatar-clips'
import { getAvatarApiKey } from './avatar-service'
import { fetchAvatarGroupLooks, fetchAvatarGroups, generateAvatarViaRest } from './key-client'
import { hasAvatarTokens } from './oauth-provider'

const log = (text: string) => appendDebugLog('rec', text)

/** Few have one there: the protocol's many files are loaded with the first question. */
const account = () => import('./account-client')

const failure = (error: unknown) => ({ ok: false as const, error: errorText(error) })

export function registerAvatarIpc(): void {
  handle(operations.avatarKeyStatus, async () => ({ hasKey: await getAvatarApiKey() !== null }))
  handle(operations.searchAvatarGroups, (_page, filter) => fetchAvatarGroups(filter).catch(failure))
  handle(operations.listGroupLooks, (_page, groupId) => fetchAvatarGroupLooks(groupId).catch(failure))
  handle(operations.pickAvatarPhoto, async (page) => {
    const { path } = await pickFile({
      parent: page, title: 'Choose avatar photo', filters: [{ name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] }],
    })
    return { path: path ?? null }
  })
  handle(operations.generateAvatar, (page, request) => handleAvatarGenerate(request, (progress) => send(page, operations.onAvatarProgress, progress)))
  handle(operations.avatarClipCreatedAt, async (_page, path) => ({ createdMs: await clipCreatedAt(path) }))

  handle(operations.heygenMcpStatus, async () => ({ connected: await hasAvatarTokens() }))
  handle(operations.heygenMcpConnect, async () => {
    const answer = await (await account()).readAvatarAccount({ mayAskUser: true })
    log(answer.ok
      ? `heygen-mcp: connected ${answer.email ?? '?'} plan=${answer.plan ?? '?'}`
      : `heygen-mcp: connect FAIL ${answer.error}`)
    return answer
  })
  handle(operations.heygenMcpUser, async () => (await account()).readAvatarAccount({ mayAskUser: false }))
  handle(operations.heygenMcpDisconnect, async () => {
    await (await account()).disconnectAvatarMcp()
    return { ok: true as const }
  })
}

/** Never rejects. */
async function handleAvatarGenerate(request: AvatarJobRequest, tell: Tell): Promise<AvatarResult> {
  const lookId = request.talkingPhotoId || request.avatarId
  const isByAccount = Boolean(request.useMcp && lookId)
  log(`avatar: generate via=${isByAccount ? 'mcp/subscription' : 'rest/apikey'} look=${lookId ?? 'photo'} transparent=${Boolean(request.transparent)}`)
  const result = await generate(isByAccount ? lookId! : null, request, tell).catch((error): AvatarResult => failure(error))
  log(`avatar: ${result.ok ? `ok ${result.path}` : `FAIL ${result.error}`}`)
  return result
}

async function generate(accountLookId: string | null, request: AvatarJobRequest, tell: Tell): Promise<AvatarResult> {
  // They go out of the house: only what the user has picked or had made here.
  for (const path of [request.audioPath, request.photoPath]) {
    if (path && !isReadableMediaPath(path)) return { ok: false, error: 'Tavrix may not read this file. Choose it again.' }
  }
  return accountLookId === null ? generateAvatarViaRest(request, tell) : (await account()).generateAvatarViaMcp(accountLookId, request, tell)
}
