// The avatar belongs to its recording: no project file holds it.

import type { ReadyAvatar } from '../../narration/avatar/avatars'
import { defaultAvatarOverlay, normalizeAvatarOverlay, type AvatarOverlay, type AvatarSpotlightRegion } from '../../model/bubble'
import { normalizeRegions } from '../../model/region'
import { isFiniteNumber, recordOrEmpty } from '../../model/values'
import { pathBaseName } from '../../model/wording'
import { pageObjects } from '../../shell/page-objects'
import { readRecordingNote, writeRecordingNote } from '../../shell/recording-notes'
import type { EditorSession } from './editor-session'

export function forgetAvatar(session: EditorSession): void {
  const { work, voices } = session.state
  session.store.setState({ voices: { ...voices, avatar: defaultAvatarOverlay }, avatarRegions: [] })
  if (work) forget(work.sourcePath)
}

function forget(recordingPath: string): void {
  writeRecordingNote(recordingPath, 'avatar', null)
  writeRecordingNote(recordingPath, 'avatarClip', null)
}

function readAvatar(recordingPath: string): { avatar: AvatarOverlay; avatarRegions: AvatarSpotlightRegion[] } {
  const stored = recordOrEmpty(readRecordingNote(recordingPath, 'avatar'))
  const avatar = normalizeAvatarOverlay(stored.overlay)
  const newClip = readRecordingNote(recordingPath, 'avatarClip')
  return {
    avatar: typeof newClip === 'string' && newClip !== '' ? { ...avatar, enabled: true, sourcePath: newClip } : avatar,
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
  writeRecordingNote(recordingPath, 'avatar', { overlay, regions })
  if (readRecordingNote(recordingPath, 'avatarClip') !== null) writeRecordingNote(recordingPath, 'avatarClip', null)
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
  return session.store.subscribe((state, before) => {
    const { voices: { avatar }, avatarRegions, work, openings } = state
    if (openings !== before.openings) return void restoreAvatar(session)
    if (avatar === before.voices.avatar && avatarRegions === before.avatarRegions) return
    const isWorthKeeping = avatar.sourcePath !== null || avatar.previewUrl !== null || avatarRegions.length > 0
    if (work && isWorthKeeping) keepAvatar(work.sourcePath, avatar, avatarRegions)
  })
}
