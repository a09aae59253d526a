/** Scripts that leave no blanks between words. */
const unspaced = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]`
const unspacedLetter = new RegExp(unspaced, 'u')
const endsUnspaced = new RegExp(String.raw`${unspaced}\p{M}*$`, 'u')
const startsUnspaced = new RegExp(`^${unspaced}`, 'u')
/** Signs such as "。" and "」" stay at the word before them, "「" and "(" at the one behind. */
const closing = /^[\p{Pe}\p{Pf}\p{Po}\p{M}ー…]/u
const opening = /[\p{Ps}\p{Pi}]$/u

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** The words of a text without blanks: between them a line may end. Only some scripts write more than one in a row. */
export function wordsOf(run: string): string[] {
  if (!unspacedLetter.test(run)) return [run]
  const words: string[] = []
  for (const { segment } of segmenter.segment(run)) {
    const last = words.at(-1)
    const isApart = last !== undefined && !closing.test(segment) && !opening.test(last) && (endsUnspaced.test(last) || startsUnspaced.test(segment) || closing.test(last.slice(-1)))
    if (last === undefined || isApart) words.push(segment)
    else words[words.length - 1] = last + segment
  }
  return words
}

/** Whether a text is written in such a script, in part at least. */
export const isUnspaced = (text: string) => unspacedLetter.test(text)

interface Timed {
  text: string
  startMs: number
  endMs: number
}

/** The same for a text whose parts were timed one by one, be they words, letters or half a letter. */
export function timedWordsOf(parts: readonly Timed[]): Timed[] {
  const ends: number[] = []
  for (const { text } of parts) ends.push((ends.at(-1) ?? 0) + text.length)
  const timeAt = (index: number) => {
    const part = ends.findIndex((end) => index < end)
    const { text, startMs, endMs } = parts[part]
    // A part of several words is shared out among them.
    const share = (at: number) => startMs + ((endMs - startMs) * (at - (ends[part] - text.length))) / text.length
    return { startMs: Math.round(share(index)), endMs: Math.round(share(index + 1)) }
  }
  let at = 0
  return wordsOf(parts.map(({ text }) => text).join('')).map((text) => {
    const { startMs } = timeAt(at)
    at += text.length
    return { text, startMs, endMs: Math.max(startMs + 1, timeAt(at - 1).endMs) }
  })
}
