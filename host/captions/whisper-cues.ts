// Reads what whisper.cpp's command-line tool writes.

import type { HeardCue, HeardWord } from '../../bridge/caption-records'
import { timedWordsOf } from '../../pages/model/words'
import { isJsonObject, parseJsonText } from '../storage/json-file'

interface Offsets {
  startMs: number
  endMs: number
}

const wholeOrNull = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : null)

/**
 * Gives null unless both ends are finite numbers, so a segment or token with half a timing counts
 * as untimed. Whether the end lies after the start is left to parseWhisperJson.
 */
function readOffsets(record: Record<string, unknown>): Offsets | null {
  const offsets = isJsonObject(record.offsets) ? record.offsets : {}
  const [startMs, endMs] = [wholeOrNull(offsets.from), wholeOrNull(offsets.to)]
  return startMs === null || endMs === null ? null : { startMs, endMs }
}

/** Times and other signs of the model among the words: "[_TT_550]" ends every segment. */
const isMark = (text: string) => /^\s*(\[_[^\]]*\]|<\|[^|]*\|>)\s*$/.test(text)

/**
 * Joins tokens until a blank comes: " Hel", "lo", " you" become the runs "Hello", timed by two
 * parts, and "you" with leadingSpace. The result is all or nothing: one untimed piece of text
 * gives an empty list.
 */
export function parseWhisperTokens(tokens: unknown): HeardWord[] {
  /** What stands between two blanks, in the pieces that were timed. */
  const runs: { parts: (Offsets & { text: string })[]; leadingSpace: boolean }[] = []
  // Outlives its token, since a blank may end one token and the word that it parts may begin in
  // the next.
  let isSpacePending = false
  for (const token of Array.isArray(tokens) ? tokens : []) {
    if (!isJsonObject(token) || typeof token.text !== 'string' || isMark(token.text)) continue
    const offsets = readOffsets(token)
    for (const run of token.text.match(/\s+|\S+/g) ?? []) {
      if (/^\s/.test(run)) {
        // Blanks before the first word are dropped, so that word has no leadingSpace.
        isSpacePending = runs.length > 0
        continue
      }
      // Words that cannot be timed are shown by their sentence.
      if (!offsets) return []
      if (isSpacePending || runs.length === 0) runs.push({ parts: [], leadingSpace: isSpacePending })
      runs.at(-1)!.parts.push({ text: run, ...offsets })
      isSpacePending = false
    }
  }
  // Where a run yields several words, only the first carries the space; joinCaptionWords then puts
  // none inside the run.
  return runs.flatMap(({ parts, leadingSpace }) =>
    timedWordsOf(parts).map((word, index) => ({ ...word, ...(index === 0 && leadingSpace && { leadingSpace: true as const }) })))
}

/**
 * Undoes the latin1 reading in parseWhisperJson: the two characters with codes C3 and A9 become
 * "é". What is not a string gives an empty text.
 */
const asText = (bytes: unknown) => Buffer.from(typeof bytes === 'string' ? bytes : '', 'latin1').toString()

/** The model's tokens cut through letters of several bytes: each letter goes to the token that ends it. */
function wholeLetters(tokens: unknown): unknown[] {
  // One decoder for all tokens of a segment, as it holds the bytes of an unfinished letter until
  // the next call. The tokens must therefore pass in their order.
  const decoder = new TextDecoder()
  let begunWith: unknown
  return (Array.isArray(tokens) ? tokens : []).map((token: unknown) => {
    if (!isJsonObject(token) || typeof token.text !== 'string' || !isJsonObject(token.offsets)) return token
    const text = decoder.decode(Buffer.from(token.text, 'latin1'), { stream: true })
    const from = begunWith ?? token.offsets.from
    // With C3 timed 100 to 200 and A9 timed 200 to 300, the first token becomes empty and the
    // second becomes "é" from 100 to 300.
    begunWith = text === '' ? from : undefined
    return { ...token, text, offsets: { ...token.offsets, from } }
  })
}

/**
 * Trimmed because joinTalks also passes words from the middle of a sentence, whose first one may
 * have a leadingSpace.
 */
export const joinCaptionWords = (words: readonly HeardWord[]) => words.map(({ text, leadingSpace }) => (leadingSpace ? ` ${text}` : text)).join('').trim()

/**
 * Unreadable output gives no cues and a warning instead of an error.
 */
export function parseWhisperJson(json: Buffer): HeardCue[] {
  let output: unknown
  try {
    // Byte by byte: half a letter is no text yet.
    output = parseJsonText(json.toString('latin1'))
  } catch (error) {
    console.warn('[auto-captions] Failed to parse Whisper JSON output:', error)
    return []
  }
  const segments: unknown = isJsonObject(output) ? output.transcription : null
  return (Array.isArray(segments) ? segments : []).flatMap((segment: unknown, index) => {
    const offsets = isJsonObject(segment) ? readOffsets(segment) : null
    if (!isJsonObject(segment) || !offsets || offsets.endMs <= offsets.startMs) return []
    const heard = parseWhisperTokens(wholeLetters(segment.tokens))
    // A replacement character means that bytes were lost between tokens. Then the segment gives up
    // all its word times and takes its own text instead.
    const words = heard.some((word) => word.text.includes('\ufffd')) ? [] : heard
    const text = words.length > 0 ? joinCaptionWords(words) : asText(segment.text).trim()
    // The number is the segment's place in the output, so skipped segments leave gaps among the
    // ids.
    return text ? [{ id: `caption-${index + 1}`, ...offsets, text, ...(words.length > 0 && { words }) }] : []
  })
}

function parseSrtTimestamp(text: string): number | null {
  const parts = /^(\d{2}):(\d{2}):(\d{2}),(\d{3})$/.exec(text.trim())?.slice(1).map(Number)
  // "01:02:03,450" gives 62 minutes, 3723 seconds and so 3723450 ms.
  return parts ? ((parts[0] * 60 + parts[1]) * 60 + parts[2]) * 1000 + parts[3] : null
}

/**
 * These cues have no words, so joinTalks can only keep or drop each of them whole.
 */
export function parseSrtCues(subtitles: string): HeardCue[] {
  return subtitles.split(/\r?\n\s*\r?\n/).flatMap((block, index) => {
    const lines = block.split(/\r?\n/).map((line) => line.trim())
    // Searched for, as a counter may stand above the times; a block without an arrow is dropped.
    const timing = lines.findIndex((line) => line.includes('-->'))
    if (timing < 0) return []
    const [startMs, endMs] = lines[timing].split('-->').map(parseSrtTimestamp)
    const text = lines.slice(timing + 1).filter(Boolean).join('\n')
    return startMs === null || endMs === null || endMs <= startMs || !text ? [] : [{ id: `caption-${index + 1}`, startMs, endMs, text }]
  })
}
