/*
 * Turns the narration's take into an avatar clip through the host, and takes up jobs that were
 * ordered earlier. Both paths report progress and errors with the work's setAvatar, and both hand
 * a finished clip to narration.onAvatarReady with the recording path they read at the start. The
 * second path is driven by the narration store and runs at most one time for each work object.
 */
import type { FinishedAvatar } from '../../../bridge/avatar-records'
import { errorText } from '../../../bridge/error-text'
import type { AvatarClip } from '../../model/bubble'
import { recordEditorAction } from '../../shell/action-log'
import { pageObjects } from '../../shell/page-objects'
import type { Narration, NarrationState } from '../narration'
import type { NarrationWork } from '../narration-work'
import type { AvatarsState } from './avatars'

/**
 * Checked in order, so only the first gap is named: without a take the answer is 'take', even when
 * the photo or the look is missing too.
 */
export function missingForAvatar({ choices, photoPath }: Pick<AvatarsState, 'choices' | 'photoPath'>, takePath: string | null): 'take' | 'photo' | 'look' | null {
  if (takePath === null) return 'take'
  if (choices.source === 'photo') return photoPath ? null : 'photo'
  return choices.lookId ? null : 'look'
}

/** Has an avatar speak the take. That takes minutes: the clip goes to the recording that it was asked for, whatever is open by then. */
export async function generateAvatar(narration: Narration, work: NarrationWork, shape: AvatarClip['shape']): Promise<void> {
  const { avatars } = narration
  // Read before the first await, so choices that change during the run don't reach this job.
  const { choices: { source, lookId, tier }, photoPath, account } = avatars.state
  const { recordingPath, state: { draft: { audioPath } } } = work
  const host = pageObjects.appApi
  if (!host?.generateAvatar || recordingPath === null || audioPath === null) return

  const isLibrary = source === 'library'
  // Looked up now, because another look may be chosen by the time the clip is done.
  const previewUrl = isLibrary ? avatars.look?.previewUrl ?? null : null
  const fail = (error: string) => {
    recordEditorAction('avatar-failed', { error })
    work.setAvatar({ error: error || 'Avatar generation failed' })
    // It may have been the sign-in.
    if (account) void avatars.refreshAccount()
  }
  work.setAvatar({ isGenerating: true, error: null, progress: 'Starting…' })
  const stopListening = host.onAvatarProgress?.((progress) => work.setAvatar({ progress }))
  try {
    const answer = await host.generateAvatar({
      ...(isLibrary ? { talkingPhotoId: lookId!, useMcp: account !== null } : { photoPath: photoPath! }),
      audioPath, recordingPath, tier, transparent: shape === 'circle',
    })
    // The finally block still runs after this return, so a refusal also ends the listening and the
    // busy state.
    if (!answer.ok) return fail(answer.error)
    recordEditorAction('avatar-generated', { tier, shape })
    narration.onAvatarReady?.({ recordingPath, clip: clipOf(answer, shape, previewUrl) })
  } catch (error) {
    fail(errorText(error))
  } finally {
    stopListening?.()
    work.setAvatar({ isGenerating: false, progress: null })
  }
}

const clipOf = ({ path, takePath, lookId }: FinishedAvatar, shape: AvatarClip['shape'], previewUrl: string | null): AvatarClip =>
  ({ sourcePath: path, takePath: takePath ?? null, lookId: lookId ?? null, previewUrl, shape })

/** Asks for each recording once it is open. Answers how to stop. */
export function followOrderedAvatars(narration: Narration): () => void {
  const asked = new WeakSet<NarrationWork>()
  const ask = ({ work }: Pick<NarrationState, 'work'>) => {
    // The store reports each of its changes, not just a new work. Without this set, each change
    // would ask the host again.
    if (asked.has(work)) return
    asked.add(work)
    void resumeAvatar(narration, work)
  }
  // Subscribing tells only of later changes, so the work that is open already is asked for here.
  ask(narration.state)
  return narration.store.subscribe(ask)
}

/** Takes up what a window that has closed since had asked for. */
async function resumeAvatar(narration: Narration, work: NarrationWork): Promise<void> {
  const { recordingPath } = work
  const host = pageObjects.appApi
  if (!host?.resumeAvatar || recordingPath === null) return
  // The work counts as generating only from the first progress message on, so asking alone shows
  // nothing.
  const stopListening = host.onAvatarProgress?.((progress) => work.setAvatar({ isGenerating: true, progress }))
  const answer = await host.resumeAvatar(recordingPath).catch((error) => ({ ok: false as const, error: errorText(error) }))
  stopListening?.()
  work.setAvatar({ isGenerating: false, progress: null })
  if (!answer) return
  // The shape is derived from the format: 'webm' gives 'circle', any other gives 'box'.
  if (answer.ok) narration.onAvatarReady?.({ recordingPath, clip: clipOf(answer, answer.format === 'webm' ? 'circle' : 'box', null) })
  else work.setAvatar({ error: answer.error })
}
