import { nobody, type AvatarClip } from './bubble'
import { edit, type EditorDocument } from './editor-document'
import { timelineMs } from './time'
import { patched } from './values'

/** Somebody of the avatar service's library. */
interface AvatarLook {
  readonly id: string
  readonly previewUrl: string | null
}

/** Lays a clip over the video, where the avatar before it was. */
export const showAvatarClip = (document: EditorDocument, clip: AvatarClip): EditorDocument =>
  document.avatar.sourcePath === clip.sourcePath && document.avatar.enabled
    ? document
    : edit(document, { avatar: { ...document.avatar, ...clip, enabled: true } })

/** Adds a clip to those that have been made for the recording. One that arrives again stays one. */
export const withNewClip = (clips: readonly AvatarClip[], clip: AvatarClip): AvatarClip[] =>
  [...clips.filter(({ sourcePath }) => sourcePath !== clip.sourcePath), clip]

/**
 * Shows somebody of the library: by their clip where there is one, else by their picture. A clip has been paid for, and
 * whoever presses its own person again must not lose it.
 */
export function showAvatarLook(document: EditorDocument, { id, previewUrl }: AvatarLook, clips: readonly AvatarClip[]): EditorDocument {
  const { avatar } = document
  if (avatar.enabled && avatar.sourcePath !== null && avatar.lookId === id) return document
  const clip = clips.findLast(({ lookId }) => lookId === id)
  if (clip) return showAvatarClip(document, clip)
  return edit(document, { avatar: patched(avatar, { ...nobody, lookId: id, previewUrl, enabled: previewUrl !== null }) })
}

/** Takes the avatar off the video, with the moments in which it fills the frame. */
export const removeAvatar = (document: EditorDocument): EditorDocument => edit(document, { avatar: patched(document.avatar, nobody), avatarRegions: [] })

const SPOTLIGHT_MS = 3000

/** Lets the avatar fill the frame from a moment on. */
export function addSpotlight(document: EditorDocument, atMs: number): EditorDocument {
  const startMs = Math.max(0, Math.round(atMs))
  const taken = new Set(document.avatarRegions.map(({ id }) => id))
  let number = taken.size
  while (taken.has(`av-${startMs}-${number}`)) number += 1
  const region = { id: `av-${startMs}-${number}`, startMs: timelineMs(startMs), endMs: timelineMs(startMs + SPOTLIGHT_MS) }
  return edit(document, { avatarRegions: [...document.avatarRegions, region] })
}

export const removeSpotlight = (document: EditorDocument, id: string): EditorDocument =>
  edit(document, { avatarRegions: document.avatarRegions.filter((region) => region.id !== id) })
