/*
 * Pins down the assistant's small decisions by example: which message asks for a confirmation,
 * which reply counts as a yes, and which attachments are passed on. All of these are plain
 * functions, so no chat is needed here.
 */
import { expect, test } from 'vitest'
import { isAffirmative, isConfirmationPrompt } from './confirmation'
import { keepRecentScreenshots, selectReadableFiles } from './readable-attachments'

test.each([
  ["So you're saying it crashes.", true],
  ['so, you’re saying it crashes', true],
  ['So youre sayings', false],
  ['It crashes on save. Did I get that right ? ', true],
  ['It crashes on save; is that correct', true],
  ['Is that right after a save?', false],
])('%j asks for a confirmation: %s', (content, asks) => {
  // The user's "wait" comes last, so the verdict has to come from the assistant's message before
  // it.
  expect(isConfirmationPrompt([{ role: 'assistant', content }, { role: 'user', content: 'wait' }], [])).toBe(asks)
  // A draft is no question, whatever its words.
  expect(isConfirmationPrompt([{ role: 'assistant', content, kind: 'report' }], [])).toBe(false)
  // An offered yes is enough, even when the wording asks for nothing.
  expect(isConfirmationPrompt([{ role: 'assistant', content: 'Well?' }], ["Yes, that's it"])).toBe(true)
})

test('only a whole yes is one', () => {
  const yes = ['yep!', ' Y ', 'that’s right!!', 'Yes, thats it.', 'hmm yes', '👍👍', 'OK 👍']
  const no = ['yes please', 'yes but', 'no', 'right after saving', '', '!', 'yes?']
  // Comparing the whole filtered list catches both a missed yes and a no that slips through.
  expect([...yes, ...no].filter(isAffirmative)).toEqual(yes)
})

test('the newest attachments that one message can carry are read', () => {
  // Sizes are in millions of characters; the index tells afterwards which ones were kept.
  const pictures = (...millions: number[]) => millions.map((length, index) => ({ index, dataUrl: 'x'.repeat(length * 1_000_000) }))
  const kept = (...millions: number[]) => keepRecentScreenshots(pictures(...millions)).map(({ index }) => index)
  // Three at most, the newest ones.
  expect(kept(1, 1, 1, 1, 1)).toEqual([2, 3, 4])
  // Together these hold four million characters, too many, so the oldest goes.
  expect(kept(2, 1, 1)).toEqual([1, 2])
  // The picture of three million doesn't fit beside the newer two, but the search goes on and
  // still takes the older small one.
  expect(kept(1, 3, 1, 1)).toEqual([0, 2, 3])

  const file = (name: string, text: string) => ({ name, size: text.length, dataUrl: `data:text/plain;base64,${Buffer.from(text).toString('base64')}` })
  const read = (...files: ReturnType<typeof file>[]) => selectReadableFiles(files).map(({ file: { name }, content }) => [name, content.length])
  // Newer files are served first: c.log is whole, b.log is cut to 200,000 characters and a.log
  // gets no place. The euro sign takes three bytes in UTF-8, so the cut is seen to count
  // characters.
  expect(read(file('a.log', 'a'.repeat(210_000)), file('b.log', '€'.repeat(210_000)), file('c.log', 'c'.repeat(90_000)))).toEqual([['b.log', 200_000], ['c.log', 90_000]])
  // The ending is matched in either case; a PDF and a file of blanks only are left out.
  expect(read(file('trace.HAR', '{}'), file('notes.pdf', 'text'), file('blank.txt', ' \n'))).toEqual([['trace.HAR', 2]])
})
