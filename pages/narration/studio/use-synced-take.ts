import { useEffect, type RefObject } from 'react'
import type { Narration } from '../narration'
import type { NarrationWork } from '../narration-work'

/** Smaller differences from the video nobody hears; mending them, everybody does. */
const DRIFT_SEC = 0.3

/** While armed, the take speaks along with the preview from its start on, and the recording is silent. */
export function useSyncedTake(audio: RefObject<HTMLAudioElement | null>, isArmed: boolean, narration: Narration, work: NarrationWork): void {
  useEffect(() => {
    const editor = narration.editorOf(work)
    if (!isArmed || !editor) return
    editor.onSetRecordingMuted?.(true)
    editor.onSeekTimeline?.(work.state.startSec)
    let frame = requestAnimationFrame(function follow() {
      if (audio.current && editor.playbackRef) followPlayback(audio.current, editor.playbackRef, work.state.startSec)
      frame = requestAnimationFrame(follow)
    })
    const player = audio.current
    return () => {
      cancelAnimationFrame(frame)
      editor.onSetRecordingMuted?.(false)
      player?.pause()
    }
  }, [audio, isArmed, narration, work])
}

function followPlayback(audio: HTMLAudioElement, { timelineTime, isPlaying }: { timelineTime: number; isPlaying: boolean }, startSec: number): void {
  const offset = timelineTime - startSec
  const lengthSec = Number.isFinite(audio.duration) ? audio.duration : Infinity
  if (!isPlaying || offset < 0 || offset > lengthSec) return audio.pause()
  if (Math.abs(audio.currentTime - offset) > DRIFT_SEC) audio.currentTime = offset
  if (audio.paused) void audio.play().catch(() => {})
}
