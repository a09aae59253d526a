// The avatar belongs to its recording and is kept beside it: no project file holds it.

import type { ReadyAvatar } from '../../narration/avatar/avatars'
import { showAvatarClip, withNewClip } from '../../model/avatar-edits'
import { normalizeAvatarOverlay, type AvatarClip, type AvatarOverlay, type AvatarSpotlightRegion } from '../../model/bubble'
import { normalizeRegions } from '../../model/region'
import { isFiniteNumber, recordOrEmpty } from '../../model/values'
import { pathBaseName } from '../../model/wording'
import { pageObjects } from '../../shell/page-objects'
import { readRecordingNote, writeRecordingNote } from '../../shell/recording-notes'
import type { EditorSession, KeptAvatar } from './editor-session'

/** The part of an overlay that is its clip. */
const clipOf = ({ sourcePath, takePath, lookId, previewUrl, shape }: AvatarOverlay): AvatarClip | null =>
  sourcePath === null ? null : { sourcePath, takePath, lookId, previewUrl, shape }

export function readAvatar(recordingPath: string): KeptAvatar {
  const { overlay, regions, clips } = recordOrEmpty(readRecordingNote(recordingPath, 'avatar'))
  const stored = normalizeAvatarOverlay(overlay)
  const newClip = readRecordingNote(recordingPath, 'avatarClip')
  const avatar = typeof newClip === 'string' && newClip !== '' ? { ...stored, enabled: true, sourcePath: newClip, takePath: null } : stored
  const kept = (Array.isArray(clips) ? clips : [avatar]).map((clip) => clipOf(normalizeAvatarOverlay(clip)))
  return {
    avatar,
    avatarRegions: normalizeRegions<AvatarSpotlightRegion>(regions, () => ({})),
    avatarClips: kept.filter((clip) => clip !== null),
  }
}

function keepAvatar(recordingPath: string, { avatar, avatarRegions, avatarClips }: KeptAvatar): void {
  writeRecordingNote(recordingPath, 'avatar', { overlay: avatar, regions: avatarRegions, clips: avatarClips })
  if (readRecordingNote(recordingPath, 'avatarClip') !== null) writeRecordingNote(recordingPath, 'avatarClip', null)
}

/** A clip from before the recording was made for another one, whose file had the same name. */
export function isAvatarClipStale(createdMs: number | null | undefined, recordingPath: string): boolean {
  const recordedAtMs = /^recording-(\d{13})(\.[^.]*)?$/.exec(pathBaseName(recordingPath))?.[1]
  return isFiniteNumber(createdMs) && recordedAtMs !== undefined && createdMs < Number(recordedAtMs)
}

/** To be awaited before a recording opens with its avatar. */
export async function forgetStaleAvatar(recordingPath: string): Promise<void> {
  const newest = readAvatar(recordingPath).avatarClips.at(-1)
  if (!newest) return
  const answer = await pageObjects.appApi?.avatarClipCreatedAt(newest.sourcePath).catch(() => null)
  if (!isAvatarClipStale(answer?.createdMs, recordingPath)) return
  writeRecordingNote(recordingPath, 'avatar', null)
  writeRecordingNote(recordingPath, 'avatarClip', null)
}

/** A clip is ready. It goes to the recording that it was made for, which may not be the open one any more. */
export function takeReadyAvatar(session: EditorSession, { recordingPath, clip }: ReadyAvatar): void {
  const { work, isSwitching } = session.state
  if (work?.sourcePath === recordingPath) {
    session.store.setState(({ avatarClips }) => ({ avatarClips: withNewClip(avatarClips, clip) }))
    // Nobody has pressed anything just now: the clip is a step of its own.
    session.startAction()
    session.commit((document) => showAvatarClip(document, clip))
    if (!isSwitching) return
  }
  const kept = readAvatar(recordingPath)
  keepAvatar(recordingPath, { ...kept, avatar: { ...kept.avatar, ...clip, enabled: true }, avatarClips: withNewClip(kept.avatarClips, clip) })
}

/** Keeps what becomes of the open recording's avatar. Answers how to end it. */
export function followAvatar(session: EditorSession): () => void {
  return session.store.subscribe(({ document: { avatar, avatarRegions }, avatarClips, work, openings }, before) => {
    const isSame = avatar === before.document.avatar && avatarRegions === before.document.avatarRegions && avatarClips === before.avatarClips
    if (!work || isSame || openings !== before.openings) return
    // Where the next avatar will stand is nothing to keep with a recording that has none.
    const isKept = readRecordingNote(work.sourcePath, 'avatar') !== null
    if (isKept || avatar.enabled || avatarRegions.length > 0) keepAvatar(work.sourcePath, { avatar, avatarRegions, avatarClips })
  })
}
