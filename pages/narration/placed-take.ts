import type { NarrationEditor } from './narration-editor'
import type { NarrationWorkState } from './narration-work'
import { formatMinSec } from './wording'

export interface TakePlace {
  readonly isPlaced: boolean
  /** The timeline has another take. */
  readonly isOlderPlaced: boolean
  /** Where the take begins, or is to begin, on the timeline. */
  readonly startSec: number
}

export function placeOfTake({ draft, startSec }: NarrationWorkState, narrationOnTimeline: NarrationEditor['narrationOnTimeline']): TakePlace {
  const isPlaced = draft.audioPath !== null && narrationOnTimeline?.audioPath === draft.audioPath
  return {
    isPlaced,
    isOlderPlaced: !isPlaced && draft.audioPath !== null && narrationOnTimeline !== null,
    startSec: isPlaced ? narrationOnTimeline!.startMs / 1000 : startSec,
  }
}

/** A film holds its last picture for as long as the voice goes on: what the warning of that says, or null. */
export const overhangOf = (voiceEndSec: number, videoEndSec: number) =>
  videoEndSec === 0 || voiceEndSec - videoEndSec < 1
    ? null
    : { voiceEnd: formatMinSec(voiceEndSec), videoEnd: formatMinSec(videoEndSec), seconds: Math.round(voiceEndSec - videoEndSec) }
