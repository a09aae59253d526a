// The avatar service by its REST interface, with the key.

import * as z from 'zod/mini'
import { readFile } from '../storage/answering-files'
import type { AvatarGroup, AvatarJobRequest, AvatarLook, AvatarResult } from '../../bridge/avatar-records'
import { isFile } from '../media/recording-files'
import { KEYED_GREEN, takeFinishedClip, type ClipStatus, type Tell } from './avatar-clips'
import { API_URL, avatarUploadContentType, callAvatarService, getAvatarApiKey, NotLetIn, refusal, UPLOAD_MS, UPLOAD_URL } from './avatar-service'
import type { ClipOrder } from './ordered-clips'

/**
 * A value that is no string reads as missing instead of spoiling the whole answer: one group with
 * a number for its id is dropped, and the others stay.
 */
const text = z.catch(z.optional(z.string()), undefined)
const dataOf = <Data>(data: z.ZodMiniType<Data>) => z.object({ data })

const groupList = dataOf(z.object({ avatar_group_list: z.array(z.object({
  id: text, name: text, num_looks: z.catch(z.number(), 0), preview_image: text, group_type: text,
})) }))
const lookList = dataOf(z.object({ avatar_list: z.array(z.object({ id: text, name: text, image_url: text, status: text })) }))
/**
 * Serves both uploads: a narration is known by `id`, a photo by `talking_photo_id` or else `id`.
 */
const uploaded = dataOf(z.object({ id: text, talking_photo_id: text }))
/**
 * Both parts may fail to fit on their own, so that `data: null` beside an error still parses and
 * the service's message reaches the user.
 */
const started = z.object({
  data: z.catch(z.optional(z.object({ video_id: text })), undefined),
  error: z.catch(z.optional(z.object({ message: text })), undefined),
})
const status = dataOf(z.object({ status: text, video_url: text, error: z.catch(z.optional(z.union([z.string(), z.object({ message: text })])), undefined) }))

/**
 * Gives null when the body is no JSON, breaks off or does not fit. The callers put an empty list
 * or record in its place, and those that need an id then throw.
 */
const read = async <Data>(response: Response, answer: z.ZodMiniType<Data>): Promise<Data | null> =>
  z.safeParse(answer, await response.json().catch(() => null)).data ?? null

type Listed<List> = ({ ok: true } & List) | { ok: false; error: string }

const NO_KEY = { ok: false, error: 'HEYGEN_API_KEY not set' } as const

/** Those whose name holds the text; an empty one, all. */
export async function fetchAvatarGroups(filter: string): Promise<Listed<{ groups: AvatarGroup[] }>> {
  const key = await getAvatarApiKey()
  if (!key) return NO_KEY
  const response = await callAvatarService(`${API_URL}/v2/avatar_group.list?include_public=true`, { headers: { 'x-api-key': key } })
  // Only a status is turned into an answer here. Without a connection, `callAvatarService` throws
  // `NoAnswer`, which goes on to the caller.
  if (!response.ok) return { ok: false, error: `List avatar groups ${response.status}` }
  const wanted = filter.trim().toLowerCase()
  const groups = (await read(response, groupList))?.data.avatar_group_list ?? []
  // A group without an id is left out, as its looks could not be asked for. One without a name is
  // found by an empty filter only, and shows its id.
  return { ok: true, groups: groups.flatMap(({ id, name, num_looks, preview_image, group_type }) =>
    id && (name ?? '').toLowerCase().includes(wanted)
      ? [{ id, name: name || id, numLooks: num_looks, previewUrl: preview_image ?? null, isPublic: group_type === 'PUBLIC' }]
      : []) }
}

export async function fetchAvatarGroupLooks(groupId: string): Promise<Listed<{ looks: AvatarLook[] }>> {
  const key = await getAvatarApiKey()
  if (!key) return NO_KEY
  const response = await callAvatarService(`${API_URL}/v2/avatar_group/${encodeURIComponent(groupId)}/avatars`, { headers: { 'x-api-key': key } })
  if (!response.ok) return { ok: false, error: `List looks ${response.status}` }
  const looks = (await read(response, lookList))?.data.avatar_list ?? []
  // Only looks marked as failed are left out; one with another status, or none, stays.
  return { ok: true, looks: looks.flatMap((look) =>
    look.id && look.status !== 'failed' ? [{ id: look.id, name: look.name || 'look', previewUrl: look.image_url ?? null }] : []) }
}

/**
 * Reads the whole file into memory and has five minutes instead of the usual 30 seconds. A refusal
 * carries the last 200 characters of the service's answer, which may hold its reason.
 */
async function upload(what: string, to: string, path: string, key: string) {
  const response = await callAvatarService(`${UPLOAD_URL}${to}`, {
    method: 'POST', headers: { 'x-api-key': key, 'content-type': avatarUploadContentType(path) }, body: await readFile(path), limitMs: UPLOAD_MS,
  })
  if (!response.ok) throw new Error(`${what} ${response.status} ${(await response.text()).slice(-200)}`)
  return (await read(response, uploaded))?.data ?? {}
}

async function uploadAvatarAudio(path: string, key: string): Promise<string> {
  const { id } = await upload('Upload asset', '/v1/asset', path, key)
  if (!id) throw new Error('Upload asset returned no id')
  return id
}

async function uploadTalkingPhoto(path: string, key: string): Promise<string> {
  // The default takes over when `talking_photo_id` is missing. A null there does the same, because
  // `text` has made it undefined.
  const { id, talking_photo_id: photoId = id } = await upload('Upload talking photo', '/v1/talking_photo', path, key)
  if (!photoId) throw new Error('Upload talking photo returned no id')
  return photoId
}

interface VideoRequest {
  character: { type: 'talking_photo'; talking_photo_id: string } | { type: 'avatar'; avatar_id: string; avatar_style: 'normal' }
  audioId: string
  background: string
}

async function startAvatarVideo({ character, audioId, background }: VideoRequest, key: string): Promise<string> {
  const response = await callAvatarService(`${API_URL}/v2/video/generate`, {
    method: 'POST',
    headers: { 'x-api-key': key, 'content-type': 'application/json' },
    body: JSON.stringify({
      video_inputs: [{ character, voice: { type: 'audio', audio_asset_id: audioId }, background: { type: 'color', value: background } }],
      dimension: { width: 720, height: 1280 },
    }),
  })
  if (!response.ok) throw new Error(`Generate ${response.status} ${(await response.text()).slice(-300)}`)
  const answer = await read(response, started)
  // An answer with a good status may still hold no video, so the service's own message is told
  // first.
  if (!answer?.data?.video_id) throw new Error(answer?.error?.message || 'Generate returned no video_id')
  return answer.data.video_id
}

/**
 * Looks up the key at each call, so a changed one holds from the next question on. With none, an
 * empty key is sent, and it is for the service to refuse it.
 */
async function getAvatarVideoStatus(videoId: string): Promise<ClipStatus> {
  const key = await getAvatarApiKey() ?? ''
  const response = await callAvatarService(`${API_URL}/v1/video_status.get?video_id=${encodeURIComponent(videoId)}`, { headers: { 'x-api-key': key } })
  if (response.status === 401) throw new NotLetIn('HeyGen does not take the key. Start Tavrix with a valid one in HEYGEN_API_KEY.')
  // 429 and 5xx become `NoAnswer`, which may be asked again; a 404, say, becomes a plain error.
  if (!response.ok) throw refusal('Status', response.status)
  const { status: name, video_url: videoUrl, error } = (await read(response, status))?.data ?? {}
  const reason = typeof error === 'string' ? error : error?.message
  // Anything but "completed" and "failed" counts as still in the making, an unreadable answer too.
  // `failure` is set only for "failed", as spreading `false` adds nothing.
  return { isDone: name === 'completed', videoUrl, ...(name === 'failed' && { failure: reason || 'HeyGen reported generation failed' }) }
}

/** The service has no see-through clips by this way: it puts the person before green, which is cut out here. */
export async function generateAvatarViaRest(request: AvatarJobRequest, tell: Tell, keep: (order: ClipOrder) => Promise<void>): Promise<AvatarResult> {
  const { avatarId, talkingPhotoId, photoPath, audioPath, transparent } = request
  const key = await getAvatarApiKey()
  if (!key) return { ok: false, error: 'HEYGEN_API_KEY not set in the environment' }
  if (!avatarId && !talkingPhotoId && !photoPath) return { ok: false, error: 'Choose a photo or a HeyGen avatar' }
  // A chosen look goes before a photo: the photo is checked and uploaded only when neither id is
  // given.
  const photoOnly = !avatarId && !talkingPhotoId ? photoPath : undefined
  if (photoOnly && !await isFile(photoOnly)) return { ok: false, error: 'Photo file not found' }
  if (!await isFile(audioPath)) return { ok: false, error: 'Narration audio not found — generate narration first' }

  if (photoOnly) tell('Uploading photo…')
  // Stays empty only when an avatar alone was chosen, which is why `avatarId!` holds below. If
  // both ids are given, the talking photo is used.
  const photoId = talkingPhotoId || (photoOnly && await uploadTalkingPhoto(photoOnly, key))
  tell('Uploading narration…')
  const audioId = await uploadAvatarAudio(audioPath, key)
  tell('Starting avatar…')
  const videoId = await startAvatarVideo({
    character: photoId ? { type: 'talking_photo', talking_photo_id: photoId } : { type: 'avatar', avatar_id: avatarId!, avatar_style: 'normal' },
    audioId,
    background: transparent ? KEYED_GREEN : '#101014',
  }, key)
  const order: ClipOrder = { videoId, by: 'key', transparent: transparent ? 'keyed' : 'no' }
  // Awaited before the long wait for the clip, so that an order already placed is not lost if the
  // wait fails. It comes after the start, so a refused start replaces no earlier order.
  await keep(order)
  return takeClipOfKey(order, tell)
}

/**
 * Needs nothing but the order, so a kept one can be taken up without the request that led to it.
 */
export const takeClipOfKey = (order: ClipOrder, tell: Tell) =>
  takeFinishedClip({ ...order, tell, askStatus: () => getAvatarVideoStatus(order.videoId) })
