/*
 * Pins the exact text of a step's line: padded time and type, quoted labels, a duration rounded
 * from 1500 ms to 2s, and a zero duration left out.
 */
import { expect, test } from 'vitest'
import { formatEventLine } from './event-line'

test.each([
  [{ t: 12_300, type: 'click', label: 'Export', tag: 'button' }, '  12.3s click    "Export" <button>'],
  [{ t: 0, type: 'navigate', url: 'https://example.com/', durationMs: 0 }, '   0.0s navigate https://example.com/'],
  [
    { t: 1_234_560, type: 'input', label: 'Say "hi"', url: 'https://example.com/', meta: { section: 'Sign in' }, preview: 'a\nb', note: 'slow', durationMs: 1500 },
    '1234.6s input    "Say \\"hi\\"" in "Sign in" typed "a\\nb" note: "slow" (2s)',
  ],
])('%o is one line in columns', (event, line) => {
  expect(formatEventLine(event)).toBe(line)
})
