/*
 * Gives the narration its inputs as one object made of commands and values. The commands read the
 * session and the transport when they are called, so they need not be rebuilt as the state
 * changes. The values are picked from the session's state by selectors and renew the object when
 * one of them changes. One RecordingFrames belongs to the component that uses the hook and is
 * ended with it.
 */
import { useEffect, useMemo, useState } from 'react'
import { applyAutoPacePlan, resetClipsToOriginal } from '../../model/auto-pace'
import { addNarrationRegion, setNarrationVolume } from '../../model/audio-edits'
import { addSpotlight } from '../../model/bubble'
import { isUneditedClipList } from '../../model/clip-list'
import { timelineEndMs } from '../../model/clip-map'
import { timelineMs } from '../../model/time'
import type { NarrationInputs } from '../../narration/narration-inputs'
import type { Editor } from '../editor'
import { useEditor, useSession } from '../editor'
import { RecordingFrames } from './recording-frames'

/** What the narration can do with the editor, whatever is open. */
function narrationCommands({ session, transport }: Editor, frames: RecordingFrames) {
  // Seconds in the session, milliseconds in the model: 12.5 becomes 12500.
  const durationMs = () => session.state.durationSec * 1000
  return {
    playbackRef: {
      // As a getter it gives the moment of the read, so the playhead can be followed without a new
      // object or a render.
      get timelineTime() {
        return transport.timelineMs / 1000
      },
      get isPlaying() {
        return transport.plays
      },
    },
    onSeekTimeline: (seconds) => transport.seek(timelineMs(seconds * 1000)),
    onTogglePlay: () => transport.toggle(),
    // These pictures share one video element, so a caller has to await one before asking for the
    // next.
    onCaptureFrame: (sourceMs) => frames.captureFrameAt(session.state.videoUrl, sourceMs),
    onSetRecordingMuted: (narrationPreviewMuted) => session.store.setState({ narrationPreviewMuted }),
    onAddNarrationToTimeline: (path, startSec, lengthSec) => session.commit((document) => addNarrationRegion(document, path, startSec, lengthSec)),
    onApplyAutoPace(plan) {
      // Comes first, so that a refused plan neither starts an action nor touches the document.
      if (session.state.isSwitching) return { ok: false }
      const result = applyAutoPacePlan(session.state.document, plan, durationMs())
      // The voice comes when it is ready: no part of what the user did last, but one step with the take that is added next.
      session.startAction()
      // The outcome was worked out above from the current document, so commit is only handed it. A
      // failed plan goes back to the caller uncommitted.
      if (result.ok) session.commit(() => result)
      return result
    },
    onNarrationMutedChange: (isMuted) => session.setNarrationMuted(isMuted),
    onAvatarSettings: (settings) => session.setAvatar(settings),
    onAvatarPreview({ previewUrl, shape, clearClip = false }) {
      // The clip in use stays unless the caller asks to clear it, so a new picture alone does not
      // lose it.
      const sourcePath = clearClip ? null : session.state.voices.avatar.sourcePath
      // The avatar is on while it has a picture or a clip. With no picture and clearClip set, both
      // are null and it goes off.
      session.setAvatar({ enabled: previewUrl !== null || sourcePath !== null, previewUrl, shape, sourcePath })
    },
    onAddAvatarSpotlight: (timelineMs) => session.setAvatarRegions((regions) => addSpotlight(regions, timelineMs)),
    onRemoveAvatarSpotlight: (id) => session.setAvatarRegions((regions) => regions.filter((region) => region.id !== id)),
    onNarrationVolumeChange: (volume) => session.commit((document) => setNarrationVolume(document, volume)),
  } satisfies Partial<NarrationInputs>
}

export function useNarrationInputs(): NarrationInputs {
  const editor = useEditor()
  const { session } = editor
  // The function form makes one instance at the first render and not a spare one at each later
  // render.
  const [frames] = useState(() => new RecordingFrames())
  // Lets go of the video when the component leaves. The same instance can be used again
  // afterwards, as its load makes a new element when none is held.
  useEffect(() => () => frames.end(), [frames])
  const commands = useMemo(() => narrationCommands(editor, frames), [editor, frames])
  const clips = useSession((state) => state.document.clipRegions)
  const zoomRegions = useSession((state) => state.document.zoomRegions)
  // Picks the region object itself rather than building a new one, so the memo below holds for as
  // long as that region is not replaced.
  const narration = useSession((state) => state.document.audioRegions.find(({ isNarration }) => isNarration))
  const videoDurationSec = useSession((state) => state.durationSec)
  const narrationMuted = useSession((state) => state.voices.isNarrationMuted)
  const avatar = useSession((state) => state.voices.avatar)
  const avatarRegions = useSession((state) => state.avatarRegions)
  // onResetToOriginal is undefined while the clips are unedited, which tells the narration that
  // there is nothing to reset. When it is called, it reads the recording's length afresh rather
  // than using the one from this render. Only the path and start of the narration are passed on,
  // with null when there is none.
  return useMemo(() => ({
    ...commands,
    timelineDurationSec: timelineEndMs(clips, videoDurationSec * 1000) / 1000,
    videoDurationSec,
    zoomRegions,
    onResetToOriginal: isUneditedClipList(clips, videoDurationSec * 1000)
      ? undefined
      : () => session.commit((document) => resetClipsToOriginal(document, session.state.durationSec * 1000)),
    narrationOnTimeline: narration ? { audioPath: narration.audioPath, startMs: narration.startMs } : null,
    narrationVolume: narration?.volume ?? 1,
    narrationMuted,
    avatar,
    avatarRegions,
  }), [commands, session, clips, zoomRegions, narration, videoDurationSec, narrationMuted, avatar, avatarRegions])
}
