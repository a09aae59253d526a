// The assistant's messages come in a small part of markdown. Whatever is none of it stays as it was written.

import { parseInline, type Inline } from './inline'

/**
 * An item of one line has its text in `first` and nothing in `rest`. One of several lines is the
 * other way round, so that its opening line is a block among blocks. A task is the exception: its
 * opening line stays in `first`, beside the box, and what follows goes into `rest`.
 */
export interface ListItem {
  task?: 'open' | 'done'
  first: Inline[]
  rest: Block[]
}

export type Alignment = 'left' | 'center' | 'right'

export type Block =
  | { kind: 'code'; text: string }
  | { kind: 'heading'; level: number; content: Inline[] }
  | { kind: 'rule' }
  | { kind: 'quote'; blocks: Block[] }
  | { kind: 'table'; alignments: Alignment[]; header: Inline[][]; rows: Inline[][][] }
  /** Numbered from `start`, which is null for bullets. */
  | { kind: 'list'; start: number | null; items: ListItem[] }
  | { kind: 'paragraph'; lines: Inline[][] }

/**
 * `read` may be called only where `begins` said yes, as it takes the mark for granted. The `next`
 * it answers has to be greater than `at`, or parseBlocks would never leave the line.
 */
interface BlockRule {
  begins(lines: readonly string[], at: number): boolean
  /** Answers the first line after the block, too. */
  read(lines: readonly string[], at: number, depth: number): [block: Block, next: number]
}

/** So deep go quotes and lists inside each other. Deeper ones stay text. */
const DEEPEST = 10
/** A table's rows are all as long as its header, however little stands in them. */
const MOST_CELLS = 2000

export const parseMarkdown = (text: string): Block[] => parseBlocks(text.split(/\r\n|\r|\n/), 0)

function parseBlocks(lines: readonly string[], depth: number): Block[] {
  // Quotes and items come back here with `depth + 1`. The message itself is 0 and 10 is still
  // parsed; at 11 the lines become one paragraph with their marks in it, which bounds the
  // recursion however many `>` a line holds.
  if (depth > DEEPEST) return [paragraph(lines)]
  const blocks: Block[] = []
  let at = 0
  while (at < lines.length) {
    if (isBlank(lines[at])) {
      at++
      continue
    }
    const [block, next] = (ruleAt(lines, at) ?? paragraphRule).read(lines, at, depth)
    blocks.push(block)
    at = next
  }
  return blocks
}

const ruleAt = (lines: readonly string[], at: number) => rules.find((rule) => rule.begins(lines, at))

const isBlank = (line: string | undefined) => !line?.trim()
const indentOf = (line: string) => line.length - line.trimStart().length
const paragraph = (lines: readonly string[]): Block =>
  ({ kind: 'paragraph', lines: lines.filter((line) => !isBlank(line)).map((line) => parseInline(line.trim())) })

/** The place of the first line from `from` on that does not belong. */
function endOf(lines: readonly string[], from: number, belongs: (line: string, at: number) => boolean): number {
  let at = from
  while (at < lines.length && belongs(lines[at], at)) at++
  return at
}

const paragraphRule: BlockRule = {
  begins: () => true,
  read: (lines, at) => {
    // The search begins after `at`, so a paragraph takes at least one line and the loop moves on.
    // Whatever another rule would begin ends it, even without a blank line between.
    const next = endOf(lines, at + 1, (line, place) => !isBlank(line) && !ruleAt(lines, place))
    return [paragraph(lines.slice(at, next)), next]
  },
}

const fence = /^ {0,3}(`{3,}|~{3,})/

const codeRule: BlockRule = {
  begins: (lines, at) => fence.test(lines[at]),
  read: (lines, at) => {
    const opening = fence.exec(lines[at])![1]
    const closes = (line: string) => line.startsWith(opening) && line === opening[0].repeat(line.length)
    const end = endOf(lines, at + 1, (line) => !closes(line.trim()))
    // The opening line is dropped, and with it the name of a language. Without a closing fence the
    // code runs to the last line and `next` is one past the end, which the loop in parseBlocks
    // allows for.
    return [{ kind: 'code', text: lines.slice(at + 1, end).join('\n') }, end + 1]
  },
}

const headingMark = /^ {0,3}(#{1,6})\s+(?=\S)/

const headingRule: BlockRule = {
  begins: (lines, at) => headingMark.test(lines[at]),
  read: (lines, at) => {
    const [mark, signs] = headingMark.exec(lines[at])!
    const content = withoutClosingSigns(lines[at].slice(mark.length).trimEnd())
    return [{ kind: 'heading', level: signs.length, content: parseInline(content) }, at + 1]
  },
}

function withoutClosingSigns(heading: string): string {
  let end = heading.length
  while (heading[end - 1] === '#') end--
  // `Title ##` has a blank before its last signs and becomes `Title`; `a#` has a letter there and
  // stays whole. Where there is nothing but signs the cut would leave an empty heading, so they
  // are kept.
  return isBlank(heading[end - 1]) ? heading.slice(0, end).trimEnd() || heading : heading
}

/**
 * Blanks between the signs do not count, so `- - -` is a rule. It looks like a bullet too, which
 * is why this is asked before the list and listMark refuses it as well.
 */
const isSeparator = (line: string) => /^ {0,3}[-*_]/.test(line) && /^([-*_])\1{2,}$/.test(line.replace(/\s/g, ''))

const separatorRule: BlockRule = {
  begins: (lines, at) => isSeparator(lines[at]),
  read: (_lines, at) => [{ kind: 'rule' }, at + 1],
}

const quoteMark = /^ {0,3}> ?/

const quoteRule: BlockRule = {
  begins: (lines, at) => quoteMark.test(lines[at]),
  read: (lines, at, depth) => {
    const next = endOf(lines, at, (line) => quoteMark.test(line))
    const inner = lines.slice(at, next).map((line) => line.replace(quoteMark, ''))
    return [{ kind: 'quote', blocks: parseBlocks(inner, depth + 1) }, next]
  },
}

function cellsOf(row: string): string[] {
  const inner = row.trim().replace(/^\|/, '').replace(/(?<!\\)\|$/, '')
  return inner.split(/(?<!\\)\|/).map((cell) => cell.replaceAll('\\|', '|').trim())
}

const alignmentOf = (delimiter: string): Alignment => (!delimiter.endsWith(':') ? 'left' : delimiter.startsWith(':') ? 'center' : 'right')

const tableRule: BlockRule = {
  begins: (lines, at) => {
    if (!lines[at].includes('|') || !lines[at + 1]?.includes('|')) return false
    const delimiters = cellsOf(lines[at + 1])
    return delimiters.every((cell) => /^:?-+:?$/.test(cell)) && delimiters.length === cellsOf(lines[at]).length
  },
  read: (lines, at) => {
    const next = endOf(lines, at + 2, (line) => line.includes('|'))
    const [header, delimiters, ...rows] = lines.slice(at, next).map(cellsOf)
    // Short rows are filled up to the header's width, so a wide header over many nearly empty rows
    // would grow far beyond the text. Ten columns and 200 rows make 2000 cells and pass; with one
    // row more it all stays text.
    if (header.length * rows.length > MOST_CELLS) return [paragraph(lines.slice(at, next)), next]
    return [{
      kind: 'table',
      alignments: delimiters.map(alignmentOf),
      header: header.map((cell) => parseInline(cell)),
      rows: rows.map((row) => header.map((_, column) => parseInline(row[column] ?? ''))),
    }, next]
  },
}

function listMark(line: string): { indent: number; length: number; number: number | null } | null {
  const mark = isSeparator(line) ? null : /^(\s*)(?:[-*+]|(\d{1,9})[.)])\s+/.exec(line)
  return mark && { indent: mark[1].length, length: mark[0].length, number: mark[2] === undefined ? null : Number(mark[2]) }
}

const listRule: BlockRule = {
  begins: (lines, at) => listMark(lines[at]) !== null,
  read: (lines, at, depth) => {
    const { indent, number: start } = listMark(lines[at])!
    const items: string[][] = []
    let next = at
    for (; next < lines.length; next++) {
      const line = lines[next]
      const mark = listMark(line)
      if (mark && mark.indent <= indent + 1) {
        // Bullets and numbers do not mix: the list ends here and parseBlocks begins another at
        // this line. `2.` and `3)` do share one, and only the first number is kept.
        if ((mark.number === null) !== (start === null)) break
        items.push([line.slice(mark.length)])
      } else if (isBlank(line)) {
        // A blank line stays in the list only if the next one has text and is either indented far
        // enough or a mark. It is kept as an empty line, since it parts the paragraphs inside an
        // item.
        const following = lines[next + 1]
        if (isBlank(following) || (indentOf(following) <= indent + 1 && !listMark(following))) break
        items.at(-1)!.push('')
      } else if (indentOf(line) > indent + 1) items.at(-1)!.push(line.slice(indent + 2))
      else break
    }
    return [{ kind: 'list', start, items: items.map((item) => readItem(item, depth)) }, next]
  },
}

function readItem(lines: readonly string[], depth: number): ListItem {
  const box = /^\[([ xX])\]\s+/.exec(lines[0])
  if (box) {
    const rest = lines.slice(1)
    return { task: box[1] === ' ' ? 'open' : 'done', first: parseInline(lines[0].slice(box[0].length)), rest: parseBlocks(rest, depth + 1) }
  }
  const [only, ...more] = lines.filter((line) => !isBlank(line))
  return more.length ? { first: [], rest: parseBlocks(lines, depth + 1) } : { first: parseInline(only?.trim() ?? ''), rest: [] }
}

/** The first that fits decides. */
const rules = [codeRule, headingRule, separatorRule, quoteRule, tableRule, listRule]
