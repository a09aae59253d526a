import { useEffect, type RefObject } from 'react'
import type { Narration } from '../narration'
import type { NarrationEditor } from '../narration-editor'
import type { NarrationWork } from '../narration-work'

/** Smaller differences from the video nobody hears; mending them, everybody does. */
const DRIFT_SEC = 0.3

/** While armed, the take speaks along with the preview from its start on, and the recording is silent. */
export function useSyncedTake(audio: RefObject<HTMLAudioElement | null>, isArmed: boolean, narration: Narration, work: NarrationWork): void {
  useEffect(() => {
    const editor = narration.editorOf(work)
    if (!isArmed || !editor) return
    editor.muteRecording(true)
    editor.seek(work.state.startSec)
    let frame = requestAnimationFrame(function follow() {
      if (audio.current) followPlayback(audio.current, editor, Math.max(work.state.startSec, editor.firstPictureSec))
      frame = requestAnimationFrame(follow)
    })
    const player = audio.current
    return () => {
      cancelAnimationFrame(frame)
      editor.muteRecording(false)
      player?.pause()
    }
  }, [audio, isArmed, narration, work])
}

function followPlayback(audio: HTMLAudioElement, { playheadSec, isPlaying }: NarrationEditor, startSec: number): void {
  const offset = playheadSec - startSec
  const lengthSec = Number.isFinite(audio.duration) ? audio.duration : Infinity
  if (!isPlaying || offset < 0 || offset > lengthSec) return audio.pause()
  if (Math.abs(audio.currentTime - offset) > DRIFT_SEC) audio.currentTime = offset
  if (audio.paused) void audio.play().catch(() => {})
}
