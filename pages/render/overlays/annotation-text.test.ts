/*
 * Checks where `wrapText` breaks lines, and that long texts cost no more than the lines asked for.
 * A made-up measure replaces the canvas, so widths don't depend on fonts.
 */
import { expect, test } from 'vitest'
import { wrapText } from './annotation-text'

/** Ten units for each letter. */
const measure = (text: string) => [...text].length * 10

// A width of 80 holds eight code points. The astronaut has three and measures 30, yet stays whole
// on a line of 10.
test.each([
  ['words fill a line, and the space at its end goes', 'one two three', 80, ['one two', 'three']],
  ['an empty paragraph is an empty line', 'one\n\ntwo', 80, ['one', '', 'two']],
  ['spaces that do not fit begin no line, all others stay', ' one two ', 40, [' one', 'two ']],
  ['a word that no line holds is broken', 'a mountaineer', 50, ['a', 'mount', 'ainee', 'r']],
  ['what is left of it shares its line', 'mountain top', 50, ['mount', 'ain', 'top']],
  ['a letter of several code points stays whole', '👩‍🚀👩‍🚀', 10, ['👩‍🚀', '👩‍🚀']],
  ['no line begins with a sign that closes', '今天我们。打开文件', 40, ['今天', '我们。', '打开文件']],
  ['a box without room gets a letter a line', 'abc', -4, ['a', 'b', 'c']],
])('%s', (_, text, width, lines) => {
  expect(wrapText(text, width, measure)).toEqual(lines)
})

test.each([
  ['a long word', 'x'.repeat(1_000_000)],
  ['many words', 'word and '.repeat(100_000)],
  ['many lines', 'word\n'.repeat(200_000)],
])('%s of a pasted text takes no longer than the lines that a box can show', (_, text) => {
  // Counts the characters measured instead of the time, so the result is the same on every
  // machine.
  let measured = 0
  const lines = wrapText(text, 80, (piece) => {
    measured += piece.length
    return measure(piece)
  }, 100)
  // The first 2000 characters suffice: 100 lines of eight letters and a space take 900.
  expect(lines).toEqual(wrapText(text.slice(0, 2000), 80, measure).slice(0, 100))
  expect(measured).toBeLessThan(200_000)
})
