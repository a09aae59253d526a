/** A word with the blank before it, if there is one, and what stands right behind it. */
export interface SpokenWord {
  text: string
  startMs: number
  endMs: number
}

export interface Sentence {
  text: string
  startMs: number
  endMs: number
  words: SpokenWord[]
}

/** Who pauses this long begins anew. */
const PAUSE_MS = 700
/** Some speakers, and some models, never come to a full stop. */
const MOST_WORDS = 40

export function sentencesOf(words: readonly SpokenWord[]): Sentence[] {
  const sentences: SpokenWord[][] = []
  let current: SpokenWord[] = []
  for (const word of words) {
    const before = current.at(-1)
    if (!before || /[.!?。！？…।॥؟۔]["'”’)]*$/.test(before.text) || word.startMs - before.endMs >= PAUSE_MS || current.length >= MOST_WORDS) {
      current = []
      sentences.push(current)
    }
    current.push(word)
  }
  return sentences.map((each) => ({
    text: each.map(({ text }) => text).join(''),
    startMs: each[0].startMs,
    endMs: Math.max(each[0].startMs + 1, ...each.map(({ endMs }) => endMs)),
    words: each,
  }))
}
