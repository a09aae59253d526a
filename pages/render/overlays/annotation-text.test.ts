import { expect, test } from 'vitest'
import { wrapText } from './annotation-text'

/** Ten units for each letter. */
const measure = (text: string) => [...text].length * 10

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
