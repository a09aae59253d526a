/*
 * Checks how text without blanks is cut into words, and how those words get times from parts that
 * were timed differently. The first tests look only at the text; the last one feeds timed parts
 * through `timedWordsOf`, which cuts with `wordsOf` as well.
 */
import { expect, test } from 'vitest'
import { timedWordsOf, wordsOf } from './words'

test.each([
  ['signs that close stay at the word before them, those that open at the next', '設定を開いて、「保存」します。', /^[。、」]|「$/],
  ['marks stay at their letter in Thai', 'น้ำดื่มรวดเร็ว', /^\p{M}|^ำ/u],
  ['signs that join letters stay between them in Khmer', 'ខ្មែរខ្មែរ', /^\p{M}|្$/u],
  ['signs that join letters stay between them in Burmese', 'သင်္ကြန်သင်္ကြန်', /^\p{M}|္$/u],
])('%s', (_, text, broken) => {
  const words = wordsOf(text)
  // Nothing may be lost or added by the cutting. The bounds below rule out both a text left whole
  // and one cut into single letters.
  expect(words.join('')).toBe(text)
  expect(words.length).toBeGreaterThan(1)
  expect(words.length).toBeLessThan([...text].length / 1.5)
  expect(words.filter((word) => broken.test(word))).toEqual([])
})

test('a word of a script with blanks is one, whatever stands in it', () => {
  for (const word of ["don't-do", 'https://example.org/a?b=c', 'हिन्दी।', 'مرحبا،']) expect(wordsOf(word)).toEqual([word])
  expect(wordsOf('导出MP4文件')).toEqual(['导出', 'MP4', '文件'])
})

test('words that were timed letter by letter, or all together, have times of their own', () => {
  // Letters start 100 ms apart and last 80, so a word of two runs from its first letter's start to
  // its last one's end: 0 to 180.
  const letters = [...'今天我们'].map((text, index) => ({ text, startMs: index * 100, endMs: index * 100 + 80 }))
  expect(timedWordsOf(letters)).toEqual([{ text: '今天', startMs: 0, endMs: 180 }, { text: '我们', startMs: 200, endMs: 380 }])
  expect(timedWordsOf([{ text: '今天我们', startMs: 0, endMs: 400 }])).toEqual([{ text: '今天', startMs: 0, endMs: 200 }, { text: '我们', startMs: 200, endMs: 400 }])
})
