const firstLetter = /\p{L}/u
const rightToLeftLetter = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u

/** A text runs as its first letter does; null for one without letters. */
export function writingDirection(text: string): CanvasDirection | null {
  const letter = firstLetter.exec(text)
  return letter && (rightToLeftLetter.test(letter[0]) ? 'rtl' : 'ltr')
}

interface LineWord {
  text: string
  /** A blank goes before the word. */
  leadingSpace: boolean
}

/** Keeps the signs around a word on their sides of it. */
const isolated = (text: string) => `\u2067${text}\u2069`

/**
 * The words of a line as they stand from left to right, for drawing each by itself. Most words decide which way the line
 * runs; those that run the other way stay together.
 */
export function wordsFromLeft<Word extends LineWord>(words: readonly Word[]): readonly Word[] {
  const own = words.map(({ text }) => writingDirection(text))
  const count = (direction: CanvasDirection) => own.filter((each) => each === direction).length
  if (count('rtl') === 0) return words
  const line = count('rtl') >= count('ltr') ? 'rtl' : 'ltr'
  const directions = own.map((direction) => direction ?? line)

  const runs: number[][] = []
  directions.forEach((direction, place) => {
    if (place > 0 && direction === directions[place - 1]) runs.at(-1)!.push(place)
    else runs.push([place])
  })
  const order = (line === 'rtl' ? runs.toReversed() : runs).flatMap((run) => (directions[run[0]!] === 'rtl' ? run.toReversed() : run))
  return order.map((place, index) => ({
    ...words[place]!,
    text: directions[place] === 'rtl' ? isolated(words[place]!.text) : words[place]!.text,
    leadingSpace: index > 0 && words[Math.max(place, order[index - 1]!)]!.leadingSpace,
  }))
}
