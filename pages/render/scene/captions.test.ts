/*
 * Checks which caption words are shown when, how they are broken into lines and pages, and how a
 * page fades. Most cases go through the layout helper, whose fixed letter width lets line widths
 * be worked out by hand. Cut footage is tested by passing the cues through keptCaptions first.
 */
import { expect, test } from 'vitest'
import type { CaptionCue } from '../../model/captions'
import type { SourceMs } from '../../model/time'
import { captionBoxRadiusPx, captionFontSizePx, layoutCaptionBlock, type CaptionBlockLayout, type CaptionLayoutInput } from './caption-layout'
import { keptCaptions } from './captions'

/**
 * Words are given as text, start and end. All but the first have a space before them; without
 * words the cue has only its text.
 */
const cue = (id: string, startMs: number, endMs: number, text: string, words?: readonly (readonly [string, number, number])[]): CaptionCue => ({
  id, text, startMs: startMs as SourceMs, endMs: endMs as SourceMs,
  words: words?.map(([text, start, end], index) => ({ text, startMs: start as SourceMs, endMs: end as SourceMs, leadingSpace: index > 0 ? true : undefined })),
})

/** Ten units for each letter. */
const measureText = (text: string) => 10 * text.length
/**
 * Settings and layout inputs are given in one object. By default there is one row, ample width and
 * no animation, so a test names only what it is about.
 */
const layout = (cues: CaptionCue[], timeMs: number, { maxWidthPx = 1000, ...settings }: Partial<CaptionLayoutInput & CaptionLayoutInput['settings']> = {}) =>
  layoutCaptionBlock({ cues, timeMs, maxWidthPx, measureText, settings: { maxRows: 1, animationStyle: 'none', ...settings } })
const lines = (block: CaptionBlockLayout | null) => block?.visibleLines.map(({ words }) => words.map(({ text, leadingSpace }) => (leadingSpace ? ' ' : '') + text).join('')) ?? null

test('words light up as they are said, and a page stays until the next one', () => {
  const cues = [cue('a', 1000, 2000, 'one two', [['one', 1000, 1300], ['two', 1600, 2000]]), cue('b', 5000, 6000, 'three', [['three', 5000, 6000]])]
  const at = (timeMs: number) => {
    const block = layout(cues, timeMs)
    return block && [lines(block)!.join('|'), block.visibleLines.flatMap(({ words }) => words.map(({ state }) => state)).join(' ')]
  }
  expect(at(999)).toBeNull()
  expect(at(1100)).toEqual(['one two', 'active upcoming'])
  // Between the two words the one said last stays active.
  expect(at(1500)).toEqual(['one two', 'active upcoming'])
  expect(at(1600)).toEqual(['one two', 'spoken active'])
  // The first page's words end at 2000, but it is held until the next page starts at 5000.
  expect(at(4999)).toEqual(['one two', 'spoken active'])
  expect(at(5001)).toEqual(['three', 'active'])
  expect(at(6001)).toBeNull()
  // A text of blanks gives no words, and so no page to show.
  expect(layout([cue('c', 0, 100, ' \n ')], 50)).toBeNull()
})

test('words that were cut out are not shown over the footage behind the cut', () => {
  const cues = [cue('a', 1000, 2000, 'one two', [['one', 1000, 1300], ['two', 1600, 2000]]), cue('b', 5000, 6000, 'three', [['three', 5000, 6000]]), cue('c', 7000, 7900, 'four'), cue('d', 9500, 9900, 'five')]
  const removed = [[1500, 2100], [4900, 8000]].map(([startMs, endMs], index) => ({ id: `trim-${index}`, startMs: startMs as SourceMs, endMs: endMs as SourceMs }))
  // The first cut takes "two", the second takes "three" and "four". "one" therefore stays at 3000
  // and still at 9000, until "five" starts at 9500.
  expect([3000, 9000, 9600].map((timeMs) => lines(layout([...keptCaptions(cues, removed)], timeMs)))).toEqual([['one'], ['one'], ['five']])
  const pause = [{ id: 'trim-1', startMs: 1400 as SourceMs, endMs: 1700 as SourceMs }]
  // A cue without word times stays when the cut takes only its middle.
  expect(keptCaptions([cue('a', 1000, 2000, 'a sentence')], pause)).toHaveLength(1)
})

// Each row holds a name, the cues, the line width, the number of rows and the lines expected on
// the first page. At ten units a letter, "aaaaa bbbbb" takes 110 of 130, while a third word would
// make it 170.
test.each([
  ['sentences run on after a short pause', [cue('a', 0, 1000, 'one'), cue('b', 1400, 2000, 'two')], 1000, 1, ['one two']],
  ['a pause of half a second ends a line', [cue('a', 0, 1000, 'one'), cue('b', 1500, 2000, 'two')], 1000, 4, ['one', 'two']],
  ['lines of a cue stay lines', [cue('a', 0, 1000, 'one two\r\nthree four')], 1000, 2, ['one two', 'three four']],
  ['the last line is the short one', [cue('a', 0, 900, 'aaaaa bbbbb ccccc')], 130, 4, ['aaaaa bbbbb', 'ccccc']],
  ['a word that no line holds has one of its own', [cue('a', 0, 900, 'a mountaineer b')], 40, 4, ['a', 'mountaineer', 'b']],
  ['where no blanks are written, a line ends between two words', [cue('a', 0, 900, '今天我们录制屏幕')], 40, 4, ['今天我们', '录制屏幕']],
  ['a whole sentence that was timed as one word is broken like any other', [cue('a', 0, 900, '', [['今天我们打开文件。', 0, 900]])], 50, 4, ['今天我们', '打开文件。']],
  ['letters that were timed one by one are words again', [{ ...cue('a', 0, 900, ''), words: [...'เราเปิดไฟล์'].map((text, index) => ({ text, startMs: index * 50, endMs: index * 50 + 50 })) } as never], 75, 4, ['เราเปิด', 'ไฟล์']],
  ['lines spread evenly over the pages', [cue('a', 0, 900, 'a\nb\nc\nd')], 100, 3, ['a', 'b']],
])('%s', (_, cues, maxWidthPx, maxRows, expected) => {
  // Time 0 shows the first page only. In the last case four lines at three rows make two pages of
  // two, hence just "a" and "b".
  expect(lines(layout(cues, 0, { maxWidthPx, maxRows }))).toEqual(expected)
})

test('without times for each word they share those of the sentence, and none stands out', () => {
  // The NaN end of the second word discards the times of all three, so each gets 900 / 3 = 300 ms.
  const block = layout([cue('a', 0, 900, 'one two three', [['one', 0, 100], ['two', 100, NaN], ['three', 300, 900]])], 0)!
  expect(block.hasWordTimings).toBe(false)
  expect(block.visibleLines[0].words.map(({ startMs, endMs }) => [startMs, endMs])).toEqual([[0, 300], [300, 600], [600, 900]])
})

test('a page comes and goes in its own way', () => {
  const cues = [cue('a', 0, 1000, 'one')]
  const at = (timeMs: number, animationStyle: 'fade' | 'rise' | 'pop') => {
    const { opacity, translateY, scale } = layout(cues, timeMs, { animationStyle })!
    return [opacity, translateY, scale].map((value) => Number(value.toFixed(3)))
  }
  // 90 is half of the 180 ms for coming and 930 is half way through the last 140 ms, so both give
  // 0.3 + 0.7 * 0.5 = 0.65.
  expect([0, 90, 500, 930].map((timeMs) => at(timeMs, 'fade')[0])).toEqual([0.3, 0.65, 1, 0.65])
  expect(at(0, 'rise')).toEqual([0.25, 18, 0.985])
  expect(at(0, 'pop')).toEqual([0.35, 8, 0.94])
  // The second box is only 320 px wide, which would shrink the letters below the least size of 14.
  expect([captionFontSizePx(30, 1920, 62), captionFontSizePx(16, 800, 40), captionBoxRadiusPx(17.5, 60)]).toEqual([30, 14, 35])
})

test('an hour of speech is laid out once: a frame of it costs as little as one of a minute', () => {
  let measured = 0
  const count = (text: string) => (measured++, 10 * text.length)
  // The pauses of 100 ms are too short to end a line, so all 18,000 words are broken as one run.
  const cues = Array.from({ length: 3600 }, (_, second) => cue(`c${second}`, second * 1000, second * 1000 + 900, 'some words that are said'))
  // The same cues and the same count function are passed each time, as a new one of either would
  // have everything laid out again.
  const at = (timeMs: number) => layoutCaptionBlock({ cues, timeMs, maxWidthPx: 800, measureText: count, settings: { maxRows: 2, animationStyle: 'fade' } })
  expect(at(0)).not.toBeNull()
  const once = measured
  for (let second = 0; second < 3600; second += 10) expect(at(second * 1000 + 400)).not.toBeNull()
  // The 360 later frames must not have measured a single word more than the first.
  expect(measured).toBe(once)
})
