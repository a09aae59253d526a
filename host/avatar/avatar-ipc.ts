// The channels by which pages have talking heads made.

import type { AvatarJobRequest, AvatarResult, FinishedAvatar } from '../../bridge/avatar-records'
import { errorText } from '../../bridge/error-text'
import { appApiOperations as operations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { pickFile } from '../library/media-pickers'
import { isReadableMediaPath } from '../media/approved-media'
import { plainFailure, saysDiskFull } from '../storage/plain-failure'
import { clipCreatedAt, NotDoneYet, type Tell } from './avatar-clips'
import { getAvatarApiKey, NoAnswer, NotLetIn } from './avatar-service'
import { fetchAvatarGroupLooks, fetchAvatarGroups, generateAvatarViaRest, takeClipOfKey } from './key-client'
import { hasAvatarTokens } from './oauth-provider'
import { findOrder, forgetOrder, keepOrder, type ClipOrder } from './ordered-clips'

const log = (text: string) => appendDebugLog('rec', text)

/** Few have one there: the protocol's many files are loaded with the first question. */
const account = () => import('./account-client')

const failure = (error: unknown) => ({ ok: false as const, error: plainFailure(errorText(error)) })

/** What the user can do for a clip that cannot be had now; null when there will be none. */
function cureFor(error: unknown): string | null {
  if (saysDiskFull(errorText(error))) return 'The disk is full. Free some space'
  if (error instanceof NotLetIn) return error.message.replace(/\.$/, '')
  if (error instanceof NotDoneYet) return 'HeyGen needs more than 10 minutes. Wait a while'
  return error instanceof NoAnswer ? 'HeyGen cannot be reached. Check your connection' : null
}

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
  handle(operations.generateAvatar, (page, request) => {
    const { recordingPath, audioPath: takePath, talkingPhotoId, avatarId } = request
    return startJob(page, recordingPath, { takePath, lookId: talkingPhotoId || avatarId }, (tell, keep) => handleAvatarGenerate(request, tell, keep))
  })
  handle(operations.resumeAvatar, async (page, recordingPath) => {
    const job = jobs.get(recordingPath)
    const order = job ? null : await findOrder(recordingPath)
    if (!job && !order) return null
    send(page, operations.onAvatarProgress, 'Generating…')
    if (order) return startJob(page, recordingPath, { takePath: order.takePath, lookId: order.lookId }, (tell, keep) => keep(order).then(() => takeOrdered(order, tell)))
    job!.page = page
    return job!.result
  })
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

interface Job {
  /** Who is told of it: the window that has the recording open. */
  page: DesktopWindow
  result: Promise<AvatarResult>
}

/** By recording. */
const jobs = new Map<string, Job>()

type Keep = (order: ClipOrder) => Promise<void>

/** What a clip speaks, and whose look it has: the page compares it with the narration and the chosen look. */
type Content = Pick<FinishedAvatar, 'takePath' | 'lookId'>

/** Never rejects. */
function startJob(page: DesktopWindow, recordingPath: string | undefined, content: Content, make: (tell: Tell, keep: Keep) => Promise<AvatarResult>): Promise<AvatarResult> {
  const finish = async (): Promise<AvatarResult> => {
    let isOver = true
    // A wish that is refused at once ends no earlier order: its clip is on its way, and paid for.
    let isOrdered = false
    const keep = async (order: ClipOrder) => {
      isOrdered = true
      // Without room for the note the clip still comes, as long as this window is open.
      if (recordingPath !== undefined) await keepOrder(recordingPath, { ...order, ...content }).catch(() => {})
    }
    const result = await make((progress) => send(job.page, operations.onAvatarProgress, progress), keep).catch(async (error): Promise<AvatarResult> => {
      const cure = cureFor(error)
      isOver = cure === null || recordingPath === undefined || !await findOrder(recordingPath)
      return isOver ? failure(error) : { ok: false, error: `${cure}, then open this recording again from Home: its avatar still comes.` }
    })
    log(`avatar: ${result.ok ? `ok ${result.path}` : `FAIL ${result.error}`}`)
    const answer = result.ok ? { ...result, ...content } : result
    if (recordingPath === undefined) return answer
    if (jobs.get(recordingPath) === job) jobs.delete(recordingPath)
    if (isOver && isOrdered && !job.page.isGone()) await forgetOrder(recordingPath).catch(() => {})
    return answer
  }
  const job: Job = { page, result: Promise.resolve().then(finish) }
  if (recordingPath !== undefined) jobs.set(recordingPath, job)
  return job.result
}

async function handleAvatarGenerate(request: AvatarJobRequest, tell: Tell, keep: Keep): Promise<AvatarResult> {
  const { talkingPhotoId, avatarId, audioPath, photoPath, useMcp, transparent } = request
  const lookId = talkingPhotoId || avatarId
  const isByAccount = Boolean(useMcp && lookId)
  log(`avatar: generate via=${isByAccount ? 'mcp/subscription' : 'rest/apikey'} look=${lookId ?? 'photo'} transparent=${Boolean(transparent)}`)
  // They go out of the house: only what the user has picked or had made here.
  for (const path of [audioPath, photoPath]) {
    if (path && !(await isReadableMediaPath(path))) return { ok: false, error: 'Tavrix may not read this file. Choose it again.' }
  }
  return isByAccount ? (await account()).generateAvatarViaMcp(lookId!, request, tell, keep) : generateAvatarViaRest(request, tell, keep)
}

const takeOrdered = async (order: ClipOrder, tell: Tell): Promise<AvatarResult> =>
  order.by === 'account' ? (await account()).takeClipOfAccount(order, tell) : takeClipOfKey(order, tell)
