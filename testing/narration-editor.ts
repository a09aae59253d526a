/*
 * Stands in for the editor that the narration's code talks to: plain values for its state, and
 * mock functions that record their calls. A test alters the state through `change`, which writes
 * to the same object and then calls the subscribers. The mocks leave the state alone, so a test
 * that expects an effect has to bring it about with `change`.
 */
import { vi } from 'vitest'
import { defaultAvatarOverlay } from '../pages/model/bubble'
import type { NarrationEditor } from '../pages/narration/narration-editor'

/** An editor for the narration: it has what it is given and notes what it is asked. */
export function standInEditor(given: Partial<NarrationEditor> = {}) {
  const listeners = new Set<() => void>()
  const editor = {
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    playheadSec: 0, isPlaying: false, firstPictureSec: 0, timelineDurationSec: 40, videoDurationSec: 40, isCutOrPaced: false, canBePaced: true, isPaced: false, zoomRegions: [],
    narrationOnTimeline: null, isNarrationMuted: false, narrationVolume: 1, heardSpokenTrack: null, avatar: defaultAvatarOverlay, avatarRegions: [], avatarClips: [], isAvatarOutdated: false,
    seek: vi.fn(), togglePlay: vi.fn(), captureFrame: vi.fn<NarrationEditor['captureFrame']>(async () => null), muteRecording: vi.fn(),
    muteSpokenTrack: vi.fn(), startAction: vi.fn(), addNarration: vi.fn(), applyAutoPace: vi.fn<NarrationEditor['applyAutoPace']>(() => ({ ok: true })), resetToOriginal: vi.fn(),
    muteNarration: vi.fn(), setNarrationVolume: vi.fn(), showAvatarClip: vi.fn(), showAvatarLook: vi.fn(), openAvatarPanel: vi.fn(), placeAvatar: vi.fn(), addSpotlight: vi.fn(), removeSpotlight: vi.fn(),
  }
  const change = (changes: Partial<NarrationEditor>) => {
    Object.assign(editor, changes)
    // Goes over a copy, so that listeners who subscribe or leave during the calls don't alter this
    // round.
    for (const listener of [...listeners]) listener()
  }
  // Nobody has subscribed yet: this only lays the given values over the defaults.
  change(given)
  return { editor, change }
}
