// The runs of text inside a block. The text comes from outside: no run takes longer than its length, however it is written.

export type Inline =
  | string
  | { kind: 'code'; text: string }
  | { kind: 'link'; address: string; label: Inline[] }
  | { kind: 'struck' | 'strong' | 'emphasis'; content: Inline[] }

/** What begins at a place, and where it ends. `after`: plain text that belongs to it. */
interface Found { run: Inline; end: number; after?: string }

const escapable = new Set('\\`*_{}[]()#+-.!|~>')
const cutFromAddresses = '.,;:!?\'")]*_~'
const letterOrDigit = /[A-Za-z0-9]/
const blank = /\s/

function isHttpUrl(text: string): boolean {
  return URL.canParse(text) && /^https?:$/.test(new URL(text).protocol)
}

export function parseInline(text: string, { isLinked = false } = {}): Inline[] {
  const runs: Inline[] = []
  const places = new Places(text)
  let plain = ''
  let at = 0
  while (at < text.length) {
    const found = findAt(text, at, places, isLinked)
    if (!found) {
      plain += text[at++]
      continue
    }
    if (typeof found.run === 'string') plain += found.run
    else {
      if (plain) runs.push(plain)
      runs.push(found.run)
      plain = found.after ?? ''
    }
    at = found.end
  }
  return plain ? [...runs, plain] : runs
}

function findAt(text: string, at: number, places: Places, isLinked: boolean): Found | null {
  const sign = text[at]
  if (sign === '\\') return escapable.has(text[at + 1]) ? { run: text[at + 1], end: at + 2 } : null
  if (sign === '`') return findCode(text, at, places)
  if (sign === '[') return findLink(text, at + 1, places)
  if (sign === '!') return text[at + 1] === '[' ? findLink(text, at + 2, places) : null
  if (sign === '~') return text[at + 1] === '~' ? findMarked(text, at, '~~', 'struck', places, isLinked) : null
  const before = text[at - 1] ?? ''
  if (sign === '*' || sign === '_') {
    if (letterOrDigit.test(before)) return null
    return text[at + 1] === sign
      ? findMarked(text, at, sign + sign, 'strong', places, isLinked)
      : findMarked(text, at, sign, 'emphasis', places, isLinked)
  }
  return isLinked || /[A-Za-z0-9@./-]/.test(before) ? null : findAddress(text, at, places)
}

function findCode(text: string, at: number, places: Places): Found | null {
  const end = places.next('`', at + 1)
  return end > at + 1 ? { run: { kind: 'code', text: text.slice(at + 1, end) }, end: end + 1 } : null
}

/** `start`: of the label. A picture becomes a link to it. */
function findLink(text: string, start: number, places: Places): Found | null {
  const labelEnd = places.next(']', start)
  if (labelEnd < 0 || text[labelEnd + 1] !== '(') return null
  const end = places.next(/[\s)]/g, labelEnd + 2)
  if (text[end] !== ')') return null
  const address = text.slice(labelEnd + 2, end)
  if (!hasHost(address)) return null
  const label = labelEnd > start ? parseInline(text.slice(start, labelEnd), { isLinked: true }) : [address]
  return { run: { kind: 'link', address, label }, end: end + 1 }
}

function findMarked(text: string, at: number, marker: string, kind: 'struck' | 'strong' | 'emphasis', places: Places, isLinked: boolean): Found | null {
  const start = at + marker.length
  if (start >= text.length || blank.test(text[start])) return null
  const end = marker.length === 2 ? places.nextClosing(marker, start + 1) : places.next(marker, start)
  if (end <= start || blank.test(text[end - 1])) return null
  // Inside words these signs are letters.
  if (kind !== 'struck' && letterOrDigit.test(text[end + marker.length] ?? '')) return null
  return { run: { kind, content: parseInline(text.slice(start, end), { isLinked }) }, end: end + marker.length }
}

/** An address that stands in the text by itself. */
function findAddress(text: string, at: number, places: Places): Found | null {
  const scheme = matchAt(/https?:\/\//y, text, at)
  const domain = scheme ? '' : matchAt(/[a-z0-9][a-z0-9.-]*(?=\/)/y, text, at)
  if (!scheme && !/^(?:[a-z0-9-]+\.)+[a-z]{2,24}$/.test(domain)) return null
  const [end, runEnd] = places.addressEnd(at)
  const label = text.slice(at, end)
  if (!hasHost(scheme ? label : `https://${domain}`)) return null
  return { run: { kind: 'link', address: scheme ? label : `https://${label}`, label: [label] }, end: runEnd, after: text.slice(end, runEnd) }
}

/** Whether it is an address at all: what follows the host cannot make it wrong, and may be long. */
function hasHost(address: string): boolean {
  const start = /^https?:\/\/[^/\\?#]{1,1000}(?=[/\\?#]|$)/.exec(address)
  return start !== null && isHttpUrl(start[0])
}

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

/** Where signs stand in a text. Asked from left to right, it passes each place once, however often it is asked. */
class Places {
  private readonly known = new Map<string, number>()
  private run: [end: number, runEnd: number] = [0, 0]

  constructor(private readonly text: string) {}

  /** The first one at or after `from`, or -1. */
  next(sign: string | RegExp, from: number): number {
    return this.remember(String(sign), from, () => {
      if (typeof sign === 'string') return this.text.indexOf(sign, from)
      sign.lastIndex = from
      return sign.exec(this.text)?.index ?? -1
    })
  }

  /** The first one with something right before it. */
  nextClosing(marker: string, from: number): number {
    return this.remember(marker, from, () => {
      let place = this.text.indexOf(marker, from)
      while (place > 0 && blank.test(this.text[place - 1])) place = this.text.indexOf(marker, place + 1)
      return place
    })
  }

  private remember(name: string, from: number, find: () => number): number {
    const known = this.known.get(name)
    if (known !== undefined && (known < 0 || known >= from)) return known
    const place = find()
    this.known.set(name, place)
    return place
  }

  /** The end of the address that stands at a place, and that of the signs after it which belong to the sentence. */
  addressEnd(at: number): [end: number, runEnd: number] {
    if (this.run[1] <= at) {
      const runEnd = at + matchAt(/[^\s<>]+/y, this.text, at).length
      let end = runEnd
      while (end > at && cutFromAddresses.includes(this.text[end - 1])) end--
      this.run = [end, runEnd]
    }
    return this.run
  }
}
