/*
 * Builds the object through which the narration reads the editor and changes it. Its getters look
 * up the session's current state or the transport at each read, so one object can be held for long
 * and still answer with present values. Edits of the document go through session.commit as
 * functions from the old document to the new one, while seeking and playing go to the transport.
 * Listeners given to subscribe hang on the session's store, not on the transport.
 */
import { applyAutoPacePlan, canBePaced, isAutoPaced, resetClipsToOriginal } from '../../model/auto-pace'
import { addNarrationRegion, setNarrationVolume } from '../../model/audio-edits'
import { addSpotlight, removeSpotlight, showAvatarClip, showAvatarLook } from '../../model/avatar-edits'
import { isUneditedClipList } from '../../model/clip-list'
import { mapClipSegments, timelineEndMs } from '../../model/clip-map'
import { speaksEarlierTake } from '../../model/heard-sounds'
import { heardSpokenTrack, muteSpokenTrack } from '../../model/source-audio-edits'
import { timelineMs } from '../../model/time'
import type { NarrationEditor } from '../../narration/narration-editor'
import type { EditorSession } from '../session/editor-session'
import type { Transport } from '../transport/transport'
import { captureFrame } from './capture-frame'

/** What the narration sees of the editor and does with it, whatever is open. */
export function narrationEditor(session: EditorSession, transport: Transport): NarrationEditor {
  // The session keeps seconds and the model's functions take milliseconds: 12.5 becomes 12500. It
  // is a function so that a length learned later is still picked up.
  const durationMs = () => session.state.durationSec * 1000
  // Takes the first region marked as narration, or null when the timeline has none.
  const narration = () => session.state.document.audioRegions.find(({ isNarration }) => isNarration) ?? null
  return {
    subscribe: (listener) => session.store.subscribe(listener),
    get playheadSec() { return transport.timelineMs / 1000 },
    get isPlaying() { return transport.plays },
    // The first segment may start later than the timeline does: a start of 1500 ms gives 1.5.
    // Without segments it is 0.
    get firstPictureSec() { return (mapClipSegments(session.state.document.clipRegions)[0]?.timelineStartMs ?? 0) / 1000 },
    get timelineDurationSec() { return timelineEndMs(session.state.document.clipRegions, durationMs()) / 1000 },
    get videoDurationSec() { return session.state.durationSec },
    // Nothing can be told of it before the recording's length is known.
    get isCutOrPaced() { return durationMs() > 0 && !isUneditedClipList(session.state.document.clipRegions, durationMs()) },
    get canBePaced() { return canBePaced(session.state.document.clipRegions, durationMs()) },
    get isPaced() { return isAutoPaced(session.state.document.clipRegions) },
    get zoomRegions() { return session.state.document.zoomRegions },
    get narrationOnTimeline() { return narration() },
    get isNarrationMuted() { return session.state.isNarrationMuted },
    // Without a narration the volume reads as 1. A volume of 0 is kept, as ?? replaces only null
    // and undefined.
    get narrationVolume() { return narration()?.volume ?? 1 },
    get heardSpokenTrack() { return heardSpokenTrack(session.state.document) },
    get avatar() { return session.state.document.avatar },
    get avatarRegions() { return session.state.document.avatarRegions },
    get avatarClips() { return session.state.avatarClips },
    get isAvatarOutdated() { return speaksEarlierTake(session.state.document.avatar, session.state.document) },

    // Callers speak in seconds, the transport in timeline milliseconds: 2.5 becomes 2500.
    seek: (seconds) => transport.seek(timelineMs(seconds * 1000)),
    togglePlay: () => transport.toggle(),
    // The moment is counted in the recording, not on the timeline, so cuts and pacing do not shift
    // it.
    captureFrame: (sourceMs) => captureFrame(session.state.videoUrl, sourceMs),
    muteRecording: (narrationPreviewMuted) => session.store.setState({ narrationPreviewMuted }),
    muteSpokenTrack: () => session.commit(muteSpokenTrack),
    startAction: () => session.startAction(),
    addNarration: (path, startSec, lengthSec) => session.commit((document) => addNarrationRegion(document, path, startSec, lengthSec)),
    applyAutoPace(plan) {
      // Refused before a plan is worked out or an action is started, so the call leaves no trace
      // while the session is switching.
      if (session.state.isSwitching) return { ok: false }
      const result = applyAutoPacePlan(session.state.document, plan, durationMs())
      // The voice comes when it is ready: no part of what the user did last, but one step with the take that is added next.
      session.startAction()
      // The new document is already worked out, so the function given to commit ignores its
      // argument. A plan that failed is not committed, and the caller learns of it from the
      // returned result.
      if (result.ok) session.commit(() => result)
      return result
    },
    resetToOriginal: () => session.commit((document) => resetClipsToOriginal(document, durationMs())),
    muteNarration: (isMuted) => session.setNarrationMuted(isMuted),
    setNarrationVolume: (volume) => session.commit((document) => setNarrationVolume(document, volume)),
    showAvatarClip: (clip) => session.commit((document) => showAvatarClip(document, clip)),
    // The clips are handed over separately because they lie in the session's state, outside the
    // document that the edit receives.
    showAvatarLook: (look) => session.commit((document) => showAvatarLook(document, look, session.state.avatarClips)),
    openAvatarPanel: () => session.show('avatar'),
    placeAvatar: (placing) => session.placeAvatar(placing),
    addSpotlight: (atMs) => session.commit((document) => addSpotlight(document, atMs)),
    removeSpotlight: (id) => session.commit((document) => removeSpotlight(document, id)),
  }
}
