// Which words of the captions stand where, and how the box that holds them comes and goes.

import type { AutoCaptionSettings, CaptionCue, CaptionWord } from '../../model/captions'
import { defaultAutoCaptionSettings } from '../../model/captions'
import { countWhile } from '../../model/count-while'
import { clampRange, clampUnit } from '../../model/values'
import { isUnspaced, timedWordsOf, wordsOf } from '../../model/words'
import { spanIndex } from './span-index'

export type MeasureText = (text: string) => number

export interface CaptionLayoutInput {
  /** A list that is never changed in place. */
  cues: readonly CaptionCue[]
  timeMs: number
  settings: Pick<AutoCaptionSettings, 'maxRows' | 'animationStyle'>
  maxWidthPx: number
  /** The same function for the same font, as it tells whether the lines still hold. */
  measureText: MeasureText
}

/** A word of a cue; without times the whole cue's are shared out. */
interface CueWord {
  text: string
  leadingSpace: boolean
  forcedBreakBefore: boolean
  startMs?: number
  endMs?: number
}

interface TimedCaptionWord extends Required<CueWord> {
  /** Its place among all words. */
  index: number
  /**
   * True only if every word of its cue has finite times and ends after it starts. Otherwise the
   * times here are even shares of the cue.
   */
  hasRealTiming: boolean
}

export interface CaptionLayoutWord extends TimedCaptionWord {
  state: 'spoken' | 'active' | 'upcoming'
}

export interface CaptionLine<Word = CaptionLayoutWord> {
  words: readonly Word[]
  width: number
}

interface CaptionPage {
  lines: CaptionLine<TimedCaptionWord>[]
  startMs: number
  endMs: number
}

export interface CaptionBlockLayout {
  /** Stays while the page does. */
  blockKey: string
  visibleLines: readonly CaptionLine[]
  hasWordTimings: boolean
  /**
   * Counts through the words of the whole list, not of the page, and is 0 while no word has begun.
   */
  activeWordIndex: number
  visiblePageIndex: number
  opacity: number
  translateY: number
  scale: number
}

/** Who is silent for this long begins a new line. */
const GAP_MS = 500

export const captionFontWeight = 400
export const captionLineHeightFactor = 1.32
/**
 * The default box on a frame 1920 wide. In a box of this width fontSize is taken as pixels
 * unchanged, and letters grow or shrink in proportion to other widths.
 */
const captionReferenceWidthPx = (1920 * defaultAutoCaptionSettings.maxWidth) / 100

const captionBoxWidthPx = (frameWidth: number, maxWidth: number) => Math.max(1, (frameWidth * maxWidth) / 100)
/** A wider box has larger letters. */
export const captionFontSizePx = (fontSize: number, frameWidth: number, maxWidth: number) =>
  Math.max(14, fontSize * (captionBoxWidthPx(frameWidth, maxWidth) / captionReferenceWidthPx))
export const captionBoxPadding = (fontPx: number) => ({ x: 1.1 * fontPx, y: 0.78 * fontPx })
/**
 * Both side paddings come off the box: with 30 px letters a 1000 px box leaves 1000 - 66 = 934 px.
 * However narrow the box, lines keep room for four font sizes.
 */
export const captionMaxLineWidthPx = (frameWidth: number, maxWidth: number, fontPx: number) =>
  Math.max(4 * fontPx, captionBoxWidthPx(frameWidth, maxWidth) - 2 * captionBoxPadding(fontPx).x)
export const captionBoxRadiusPx = (boxRadius: number, fontPx: number) => Math.max(0, (boxRadius * fontPx) / defaultAutoCaptionSettings.fontSize)

/**
 * Without real word times no word may stand out, so all of them look active.
 */
export function captionWordLook(hasWordTimings: boolean, state: CaptionLayoutWord['state']): { isInactive: boolean; opacity: number } {
  if (!hasWordTimings || state === 'active') return { isInactive: false, opacity: 1 }
  return state === 'upcoming' ? { isInactive: true, opacity: 0.82 } : { isInactive: false, opacity: 0.72 }
}

function captionCueWords({ words, text }: Pick<CaptionCue, 'words' | 'text'>): CueWord[] {
  if (words?.length) {
    return words
      .filter((word) => word?.text?.trim())
      // Where no blanks are written, a recogniser may take a whole sentence for one word, or each letter.
      .reduce<CaptionWord[][]>((runs, word) => {
        const last = runs.at(-1)
        // A word joins the run before it only if no space precedes it and both neighbours are of
        // unspaced writing. The run is then split anew by timedWordsOf, and only its first word
        // can keep a leading space.
        if (last && !word.leadingSpace && [last.at(-1)!, word].every(({ text }) => isUnspaced(text))) last.push(word)
        else runs.push([word])
        return runs
      }, [])
      .flatMap((run) => timedWordsOf(run.map(({ text, startMs, endMs }) => ({ text: text.trim(), startMs, endMs })))
        .map((word, index) => ({ ...word, leadingSpace: index === 0 && run[0].leadingSpace === true, forcedBreakBefore: false })))
  }
  const lines = text.split(/\r?\n/).map((line) => line.trim()).filter(Boolean)
  return lines
    .flatMap((line, lineIndex) => line.split(/\s+/).flatMap((run, runIndex) => wordsOf(run).map((word, index) => {
      // Only the first word of a later line is forced onto a new one. Further words that wordsOf
      // finds within a run without blanks get no space, so the text joins up as it was written.
      const forcedBreakBefore = lineIndex > 0 && runIndex === 0 && index === 0
      return { text: word, forcedBreakBefore, leadingSpace: index === 0 && !forcedBreakBefore }
    })))
}

/**
 * Puts the words of all cues into one list, so that lines can run on from cue to cue. The index
 * given here is the place in that list, which the active word is later compared by.
 */
function timedWords(cues: readonly CaptionCue[]): TimedCaptionWord[] {
  const all: TimedCaptionWord[] = []
  cues.forEach((cue, cueIndex) => {
    const words = captionCueWords(cue)
    // One word with a missing or backward time makes the whole cue fall back to even shares, as
    // mixing both could put words out of order.
    const hasRealTiming = words.every(({ startMs, endMs }) => Number.isFinite(startMs) && Number.isFinite(endMs) && endMs! > startMs!)
    const share = Math.max(1, cue.endMs - cue.startMs) / words.length
    const followsGap = cueIndex > 0 && cue.startMs - cues[cueIndex - 1].endMs >= GAP_MS
    words.forEach((word, k) => {
      // Three words in a cue from 0 to 900 get 0-300, 300-600 and 600-900. The last one takes the
      // cue's own end, so no rounding is left over.
      const evenStart = cue.startMs + share * k
      const evenEnd = k === words.length - 1 ? cue.endMs : cue.startMs + share * (k + 1)
      // A cue's first word breaks the line after a long enough pause: from an end at 1000, a start
      // at 1500 does and one at 1400 doesn't. Without a break it gets a space, since the cues'
      // texts bring none between them.
      const forcedBreakBefore = word.forcedBreakBefore || (k === 0 && followsGap)
      all.push({
        ...word,
        index: all.length,
        hasRealTiming,
        forcedBreakBefore,
        leadingSpace: k === 0 ? all.length > 0 && !forcedBreakBefore : word.leadingSpace,
        startMs: hasRealTiming ? word.startMs! : evenStart,
        endMs: hasRealTiming ? word.endMs! : Math.max(evenStart + 1, evenEnd),
      })
    })
  })
  return all
}

const joined = ({ leadingSpace, text }: TimedCaptionWord) => (leadingSpace ? ` ${text}` : text)

/** Lines that are filled evenly cost least; only the last may be short. */
function lineCost(width: number, maxWidthPx: number, isLast: boolean): number {
  const slack = Math.max(0, maxWidthPx - width) ** 2
  // Below 72% a line costs extra. At 500 of 1000 px that is 250,000 for the slack plus 26,000 *
  // 0.22 = 5,720; as the last line it would cost just 45,000.
  const fill = maxWidthPx > 0 ? width / maxWidthPx : 1
  return isLast ? slack * 0.18 : slack + (fill < 0.72 ? 26_000 * (0.72 - fill) : 0)
}

/**
 * Works from the last word back: least[i] is the lowest cost of setting the words from i on, and
 * next[i] is where the line after the one at i begins. The entry past the end stays 0. With words
 * 50 wide, 60 with their space, and room for 130, two words and then one cost 400 + 1,152, while
 * one and then two cost over 15,000.
 */
function breakLines(words: readonly TimedCaptionWord[], maxWidthPx: number, measureText: MeasureText): CaptionLine<TimedCaptionWord>[] {
  const bareWidths = words.map(({ text }) => measureText(text))
  const joinedWidths = words.map((word, index) => (index === 0 ? bareWidths[0] : measureText(joined(word))))
  const least = new Float64Array(words.length + 1)
  const next = new Int32Array(words.length)
  for (let first = words.length - 1; first >= 0; first--) {
    least[first] = Infinity
    let width = 0
    for (let last = first; last < words.length; last++) {
      if (last > first && words[last].forcedBreakBefore) break
      width += last === first ? bareWidths[last] : joinedWidths[last]
      // A first word is let through even if it is too wide. Otherwise next would stay 0 for it,
      // and the loop that collects the lines would never end.
      if (last > first && width > maxWidthPx) break
      const cost = lineCost(width, maxWidthPx, last === words.length - 1) + least[last + 1]
      if (cost >= least[first]) continue
      least[first] = cost
      next[first] = last + 1
    }
  }
  const lines: CaptionLine<TimedCaptionWord>[] = []
  for (let first = 0; first < words.length; first = next[first]) {
    // A word that opens a line loses its space, and its bare width is counted to match. It is
    // copied because the words are kept and broken again for other widths.
    const line = words.slice(first, next[first]).map((word, index) => (index === 0 ? { ...word, leadingSpace: false } : word))
    const width = line.reduce((sum, _word, index) => sum + (index === 0 ? bareWidths : joinedWidths)[first + index], 0)
    lines.push({ words: line, width })
  }
  return lines
}

function turnPages(lines: CaptionLine<TimedCaptionWord>[], maxRows: number): CaptionPage[] {
  // Zero or NaN rows count as one.
  const rows = clampRange(Math.round(maxRows || 1), 1, 4)
  const count = Math.ceil(lines.length / rows)
  const pages: CaptionPage[] = []
  for (let page = 0, first = 0; page < count; page++) {
    // Shares the lines that are left among the pages that are left: four lines at three rows
    // become 2 and 2, not 3 and 1.
    const last = first + Math.min(rows, Math.ceil((lines.length - first) / (count - page)))
    const own = lines.slice(first, last)
    pages.push({ lines: own, startMs: own[0].words[0].startMs, endMs: own.at(-1)!.words.at(-1)!.endMs })
    first = last
  }
  // Each stays until the next one.
  pages.forEach((page, index) => (page.endMs = Math.max(page.startMs + 1, pages[index + 1]?.startMs ?? page.endMs)))
  return pages
}

interface LaidOutCaptions {
  pages: CaptionPage[]
  words: TimedCaptionWord[]
  /** For each word the latest start up to and including it. */
  latestStart: Float64Array
}

function listWords(cues: readonly CaptionCue[]): Pick<LaidOutCaptions, 'words' | 'latestStart'> {
  const words = timedWords(cues)
  const latestStart = new Float64Array(words.length)
  // Starts can go back where cues overlap. Starts of 0, 500 and 300 are stored as 0, 500 and 500,
  // so the entries never fall and those up to a time can be counted from the front.
  words.forEach(({ startMs }, index) => (latestStart[index] = Math.max(startMs, index > 0 ? latestStart[index - 1] : -Infinity)))
  return { words, latestStart }
}

/**
 * Holds one result for each list, that of the last settings asked for. The list itself is the key,
 * so a change inside it would go unnoticed, and the entry can be collected along with it.
 */
const laidOut = new WeakMap<readonly CaptionCue[], { for: readonly unknown[]; captions: LaidOutCaptions }>()

/** The lines of a whole list, which every frame asks for, are broken once. */
function layOut({ cues, settings: { maxRows }, maxWidthPx, measureText }: CaptionLayoutInput): LaidOutCaptions {
  const wanted = [maxRows, maxWidthPx, measureText]
  const known = laidOut.get(cues)
  // Compared by identity: a measureText made anew for each frame would have all lines broken again
  // each time.
  if (known?.for.every((value, index) => value === wanted[index])) return known.captions
  // Only the lines change with a slider.
  const { words, latestStart } = known?.captions ?? listWords(cues)
  const captions = { words, latestStart, pages: turnPages(breakLines(words, maxWidthPx, measureText), maxRows) }
  laidOut.set(cues, { for: wanted, captions })
  return captions
}

/** The word that is being said, or was last. */
function activeWordAt({ words, latestStart }: LaidOutCaptions, timeMs: number): number {
  const said = spanIndex(words).at(timeMs)
  if (said) return said.index
  // In a pause the word that began last stays active. With words at 1000-1300 and 1600-2000, one
  // has begun by 1500, which gives index 0.
  return Math.max(0, countWhile(words.length, (index) => latestStart[index] <= timeMs) - 1)
}

function animated(style: AutoCaptionSettings['animationStyle'], { startMs, endMs }: CaptionPage, timeMs: number) {
  // Rises over the first 180 ms and falls over the last 140; the smaller wins, so a short page may
  // never reach 1. On a page from 0 to 1000 it is 0.5 at 90 and at 930.
  const shown = Math.min(clampUnit((timeMs - startMs) / 180), clampUnit((endMs - timeMs) / 140))
  if (style === 'none') return { opacity: 1, translateY: 0, scale: 1 }
  if (style === 'fade') return { opacity: 0.3 + 0.7 * shown, translateY: 0, scale: 1 }
  if (style === 'rise') return { opacity: 0.25 + 0.75 * shown, translateY: 18 * (1 - shown), scale: 0.985 + 0.015 * shown }
  return { opacity: 0.35 + 0.65 * shown, translateY: 8 * (1 - shown), scale: 0.94 + 0.06 * shown }
}

/** What the captions show at a time; null before the first and after the last. */
export function layoutCaptionBlock(input: CaptionLayoutInput): CaptionBlockLayout | null {
  const { timeMs, settings } = input
  const captions = layOut(input)
  const index = spanIndex(captions.pages)
  let visiblePageIndex = Infinity
  // If several pages are found for the moment, the earliest in the list is shown. Infinity is left
  // when there is none.
  index.around(timeMs, timeMs, (page) => (visiblePageIndex = Math.min(visiblePageIndex, index.placeInList(page))))
  if (visiblePageIndex === Infinity) return null

  const page = captions.pages[visiblePageIndex]
  const activeWordIndex = activeWordAt(captions, timeMs)
  // Goes by place, not by the word's own times, so no more than one word is active even where
  // times overlap.
  const stateOf = ({ index }: TimedCaptionWord) => (index === activeWordIndex ? 'active' : index < activeWordIndex ? 'spoken' : 'upcoming')
  return {
    blockKey: `${Math.round(page.startMs)}-${Math.round(page.endMs)}`,
    visibleLines: page.lines.map((line) => ({ ...line, words: line.words.map((word) => ({ ...word, state: stateOf(word) })) })),
    hasWordTimings: page.lines.every(({ words }) => words.every(({ hasRealTiming }) => hasRealTiming)),
    activeWordIndex,
    visiblePageIndex,
    ...animated(settings.animationStyle, page, timeMs),
  }
}
