// Reads what whisper.cpp's command-line tool writes.

import type { HeardCue, HeardWord } from '../../bridge/caption-records'
import { timedWordsOf } from '../../pages/model/words'
import { isJsonObject, parseJsonText } from '../json-file'

interface Offsets {
  startMs: number
  endMs: number
}

const wholeOrNull = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : null)

function readOffsets(record: Record<string, unknown>): Offsets | null {
  const offsets = isJsonObject(record.offsets) ? record.offsets : {}
  const [startMs, endMs] = [wholeOrNull(offsets.from), wholeOrNull(offsets.to)]
  return startMs === null || endMs === null ? null : { startMs, endMs }
}

/** Times and other signs of the model among the words: "[_TT_550]" ends every segment. */
const isMark = (text: string) => /^\s*(\[_[^\]]*\]|<\|[^|]*\|>)\s*$/.test(text)

export function parseWhisperTokens(tokens: unknown): HeardWord[] {
  /** What stands between two blanks, in the pieces that were timed. */
  const runs: { parts: (Offsets & { text: string })[]; leadingSpace: boolean }[] = []
  let isSpacePending = false
  for (const token of Array.isArray(tokens) ? tokens : []) {
    if (!isJsonObject(token) || typeof token.text !== 'string' || isMark(token.text)) continue
    const offsets = readOffsets(token)
    for (const run of token.text.match(/\s+|\S+/g) ?? []) {
      if (/^\s/.test(run)) {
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
  return runs.flatMap(({ parts, leadingSpace }) =>
    timedWordsOf(parts).map((word, index) => ({ ...word, ...(index === 0 && leadingSpace && { leadingSpace: true as const }) })))
}

const joinCaptionWords = (words: readonly HeardWord[]) => words.map(({ text, leadingSpace }) => (leadingSpace ? ` ${text}` : text)).join('').trim()

export function parseWhisperJson(json: string): HeardCue[] {
  let output: unknown
  try {
    output = parseJsonText(json)
  } catch (error) {
    console.warn('[auto-captions] Failed to parse Whisper JSON output:', error)
    return []
  }
  const segments: unknown = isJsonObject(output) ? output.transcription : null
  return (Array.isArray(segments) ? segments : []).flatMap((segment: unknown, index) => {
    const offsets = isJsonObject(segment) ? readOffsets(segment) : null
    if (!isJsonObject(segment) || !offsets || offsets.endMs <= offsets.startMs) return []
    const words = parseWhisperTokens(segment.tokens)
    const text = words.length > 0 ? joinCaptionWords(words) : String(segment.text ?? '').trim()
    return text ? [{ id: `caption-${index + 1}`, ...offsets, text, ...(words.length > 0 && { words }) }] : []
  })
}

function parseSrtTimestamp(text: string): number | null {
  const parts = /^(\d{2}):(\d{2}):(\d{2}),(\d{3})$/.exec(text.trim())?.slice(1).map(Number)
  return parts ? ((parts[0] * 60 + parts[1]) * 60 + parts[2]) * 1000 + parts[3] : null
}

export function parseSrtCues(subtitles: string): HeardCue[] {
  return subtitles.split(/\r?\n\s*\r?\n/).flatMap((block, index) => {
    const lines = block.split(/\r?\n/).map((line) => line.trim())
    const timing = lines.findIndex((line) => line.includes('-->'))
    if (timing < 0) return []
    const [startMs, endMs] = lines[timing].split('-->').map(parseSrtTimestamp)
    const text = lines.slice(timing + 1).filter(Boolean).join('\n')
    return startMs === null || endMs === null || endMs <= startMs || !text ? [] : [{ id: `caption-${index + 1}`, startMs, endMs, text }]
  })
}
