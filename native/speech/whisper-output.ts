// The files of whisper.cpp's command-line tool.

import type { Sentence, SpokenWord } from './sentences'

/**
 * 3661005 ms give `01:01:01,005`. Hours are not wrapped at a day, and parts of a millisecond are
 * cut off.
 */
function timestamp(timeMs: number): string {
  const part = (value: number, digits = 2) => String(Math.floor(value)).padStart(digits, '0')
  return `${part(timeMs / 3_600_000)}:${part((timeMs / 60_000) % 60)}:${part((timeMs / 1000) % 60)},${part(timeMs % 1000, 3)}`
}

/**
 * Serves sentences as well as words, as both have these three fields; a sentence's `words` are
 * left out here. Offsets are in milliseconds.
 */
const timed = ({ text, startMs, endMs }: SpokenWord) => ({
  timestamps: { from: timestamp(startMs), to: timestamp(endMs) },
  offsets: { from: startMs, to: endMs },
  text,
})

/**
 * The words of a sentence become its `tokens`, in the same form as the sentence itself. Texts keep
 * their leading blanks.
 */
export const transcriptionOf = (sentences: readonly Sentence[]) => ({
  transcription: sentences.map((sentence) => ({ ...timed(sentence), tokens: sentence.words.map(timed) })),
})

/**
 * Numbers start at 1, and an empty line closes each entry. The blank before a sentence's first
 * word is trimmed here; no sentences give an empty text.
 */
export const subtitlesOf = (sentences: readonly Sentence[]) =>
  sentences.map(({ text, startMs, endMs }, index) => `${index + 1}\n${timestamp(startMs)} --> ${timestamp(endMs)}\n${text.trim()}\n\n`).join('')
