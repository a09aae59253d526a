/*
 * Checks the drawing order of lines that mix Hebrew and English by joining the placed words again
 * from left to right.
 */
import { expect, test } from 'vitest'
import { wordsFromLeft } from './writing-direction'

test.each([
  ['one two three', 'one two three'],
  ['שלום עולם גדול!', 'גדול! עולם שלום'],
  ['אני אוהב New York מאוד 24', '24 מאוד New York אוהב אני'],
  ['say שלום עולם to all of them', 'say עולם שלום to all of them'],
])('the words of "%s" stand where they are read', (said, shown) => {
  const words = said.split(' ').map((text, place) => ({ text, leadingSpace: place > 0 }))
  const placed = wordsFromLeft(words).map(({ text, leadingSpace }) => (leadingSpace ? ' ' : '') + text)
  // The isolating marks go first, as the expected texts have none.
  expect(placed.join('').replace(/[\u2067\u2069]/g, '')).toBe(shown)
})
