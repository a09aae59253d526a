// The avatar of a recording is kept beside the page's origin, by the recording's path: no project file holds it.

import type { ReadyAvatar } from '../../narration/avatar/avatars'
import { defaultAvatarOverlay, normalizeAvatarOverlay, type AvatarOverlay, type AvatarSpotlightRegion } from '../../model/bubble'
import { normalizeRegions } from '../../model/region'
import { isFiniteNumber, recordOrEmpty } from '../../model/values'
import { pathBaseName } from '../../model/wording'
import { readPageSetting, removePageSetting, writePageSetting } from '../../shell/app-setting'
import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'

const WRITE_AFTER_MS = 400

const overlayKey = (recordingPath: string) => `wl.avatar.proj.${recordingPath}`
/** A clip that has been made since the recording was last open. */
const clipKey = (recordingPath: string) => `wl.avatar.clip.${recordingPath}`

export function forgetAvatar(session: EditorSession): void {
  const { work, voices } = session.state
  session.store.setState({ voices: { ...voices, avatar: defaultAvatarOverlay }, avatarRegions: [] })
  if (work) forget(work.sourcePath)
}

function forget(recordingPath: string): void {
  removePageSetting(overlayKey(recordingPath))
  removePageSetting(clipKey(recordingPath))
}

function readAvatar(recordingPath: string): { avatar: AvatarOverlay; avatarRegions: AvatarSpotlightRegion[] } {
  let stored: Record<string, unknown> = {}
  try {
    stored = recordOrEmpty(JSON.parse(readPageSetting(overlayKey(recordingPath)) ?? 'null'))
  } catch {
    // Unreadable counts as nothing.
  }
  const avatar = normalizeAvatarOverlay(stored.overlay)
  const newClip = readPageSetting(clipKey(recordingPath))
  return {
    avatar: newClip ? { ...avatar, enabled: true, sourcePath: newClip } : avatar,
    avatarRegions: normalizeRegions<AvatarSpotlightRegion>(stored.regions, () => ({})),
  }
}

/** A clip from before the recording was made for another one, whose file had the same name. */
export function isAvatarClipStale(createdMs: number | null | undefined, recordingPath: string): boolean {
  const recordedAtMs = /^recording-(\d{13})(\.[^.]*)?$/.exec(pathBaseName(recordingPath))?.[1]
  return isFiniteNumber(createdMs) && recordedAtMs !== undefined && createdMs < Number(recordedAtMs)
}

async function restoreAvatar(session: EditorSession): Promise<void> {
  const { work, openings } = session.state
  if (!work) return
  const { avatar, avatarRegions } = readAvatar(work.sourcePath)
  if (!avatar.sourcePath) return
  const answer = await pageObjects.appApi?.avatarClipCreatedAt(avatar.sourcePath).catch(() => null)
  if (session.state.openings !== openings) return
  if (isAvatarClipStale(answer?.createdMs, work.sourcePath)) return forget(work.sourcePath)
  session.store.setState(({ voices }) => ({ voices: { ...voices, avatar }, avatarRegions }))
}

function keepAvatar(recordingPath: string, overlay: AvatarOverlay, regions: readonly AvatarSpotlightRegion[]): void {
  // Without room the new clip is still known by itself.
  if (writePageSetting(overlayKey(recordingPath), JSON.stringify({ overlay, regions }))) removePageSetting(clipKey(recordingPath))
}

/** A clip is ready. It goes to the recording that it was made for, which may not be the open one any more. */
export function takeReadyAvatar(session: EditorSession, { recordingPath, clipPath, shape, previewUrl }: ReadyAvatar): void {
  const ready = { enabled: true, sourcePath: clipPath, shape, ...(previewUrl && { previewUrl }) }
  if (session.state.work?.sourcePath === recordingPath) return session.setAvatar(ready)
  const { avatar, avatarRegions } = readAvatar(recordingPath)
  keepAvatar(recordingPath, { ...avatar, ...ready }, avatarRegions)
}

/** Brings back the avatar of each recording that is opened, and keeps what becomes of it. Answers how to end it. */
export function followAvatar(session: EditorSession): () => void {
  let waiting: ReturnType<typeof setTimeout> | undefined
  const stop = session.store.subscribe((state, before) => {
    const { voices: { avatar }, avatarRegions, work, openings } = state
    if (openings !== before.openings) {
      clearTimeout(waiting)
      return void restoreAvatar(session)
    }
    if (avatar === before.voices.avatar && avatarRegions === before.avatarRegions) return
    clearTimeout(waiting)
    const isWorthKeeping = avatar.sourcePath !== null || avatar.previewUrl !== null || avatarRegions.length > 0
    if (!work || !isWorthKeeping) return
    waiting = setTimeout(() => keepAvatar(work.sourcePath, avatar, avatarRegions), WRITE_AFTER_MS)
  })
  return () => {
    clearTimeout(waiting)
    stop()
  }
}
