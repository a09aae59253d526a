import type { HeardCue } from '../../bridge/caption-records'
import { joinCaptionWords } from './whisper-cues'

interface Span {
  startMs: number
  endMs: number
}

const overlapMs = (one: Span, other: Span) => Math.min(one.endMs, other.endMs) - Math.max(one.startMs, other.startMs)

/** Speech programs name what they hear beside voices: "[Music]", "(keyboard clicking)", "♪". */
const isNoSpeech = ({ text }: HeardCue) => /^[\s.]*$/.test(text.replace(/\[[^\]]*\]|\([^)]*\)|\*[^*]*\*|♪/g, ''))

/**
 * Adds what was said on another track, by time. Where two speak at once the first has the word, as a caption holds one voice. A
 * sentence that goes on behind the other's words is a caption of its own from there on.
 */
export function joinTalks(said: readonly HeardCue[], talk: readonly HeardCue[]): readonly HeardCue[] {
  if (said.length === 0) return talk
  const added = talk.filter((cue) => !isNoSpeech(cue)).flatMap((cue) => besides(cue, said))
  return [...said, ...added].sort((one, other) => one.startMs - other.startMs).map((cue, index) => ({ ...cue, id: `caption-${index + 1}` }))
}

/** What is left of a sentence beside what others say meanwhile. */
function besides(cue: HeardCue, said: readonly HeardCue[]): HeardCue[] {
  const meanwhile = said.filter((other) => overlapMs(cue, other) > 0)
  if (meanwhile.length === 0) return [cue]
  if (!cue.words) return meanwhile.some((other) => overlapMs(cue, other) * 2 > cue.endMs - cue.startMs) ? [] : [cue]
  const pieces = new Map<number, NonNullable<HeardCue['words']>>()
  for (const word of cue.words) {
    if (meanwhile.some((other) => overlapMs(word, other) > 0)) continue
    const place = meanwhile.filter((other) => other.startMs < word.startMs).length
    pieces.set(place, [...(pieces.get(place) ?? []), word])
  }
  return [...pieces.values()].map((words) => ({ id: cue.id, startMs: words[0].startMs, endMs: words.at(-1)!.endMs, text: joinCaptionWords(words), words }))
}
