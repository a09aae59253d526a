// How values travel between host and pages: JSON for the structure, buffers behind it as they are.
// Whatever JSON cannot say (buffers, dates, "undefined" in a list, numbers without an end) is noted with its place.

type BufferKind = 'buffer' | 'Uint8Array' | 'Int8Array' | 'Uint8ClampedArray' | 'Uint16Array' | 'Int16Array' | 'Uint32Array'
  | 'Int32Array' | 'Float32Array' | 'Float64Array' | 'BigInt64Array' | 'BigUint64Array' | 'DataView'
type Place = (string | number)[]
/** Place, what stands there, and for buffers their length in bytes. */
type Note = [place: Place, kind: BufferKind | 'undefined' | 'date' | 'number' | 'text', detail?: number | string]

const viewTypes = {
  Uint8Array, Int8Array, Uint8ClampedArray, Uint16Array, Int16Array, Uint32Array, Int32Array, Float32Array, Float64Array,
  BigInt64Array, BigUint64Array, DataView,
}

interface Plain { value: unknown; notes: Note[]; buffers: Uint8Array[] }

const align = (length: number) => (length + 7) & ~7
const encoder = new TextEncoder()
const decoder = new TextDecoder()

/** An uploaded picture stands in its project as text, and each save of the project has it again. */
const LONG_TEXT = 100_000
const MOST_LONG_TEXTS = 4

/** Where a long text stands among those that have travelled before, or -1. Both ends remember the same ones. */
function recall(longTexts: string[], text: string): number {
  const known = longTexts.indexOf(text)
  if (known >= 0) return known
  longTexts.push(text)
  if (longTexts.length > MOST_LONG_TEXTS) longTexts.shift()
  return known
}

/** [length of the header][header][padding][buffers, each padded to 8 bytes] */
export function pack(value: unknown, longTexts?: string[]): Uint8Array<ArrayBuffer> {
  const { value: plain, notes, buffers } = flatten(value, longTexts)
  const header = encoder.encode(JSON.stringify(notes.length ? [plain, notes] : [plain]))
  const total = buffers.reduce((sum, buffer) => sum + align(buffer.byteLength), align(4 + header.length))
  const packed = new Uint8Array(total)
  new DataView(packed.buffer).setUint32(0, header.length, true)
  packed.set(header, 4)
  let at = align(4 + header.length)
  for (const buffer of buffers) {
    packed.set(buffer, at)
    at += align(buffer.byteLength)
  }
  return packed
}

/** Buffers come out as copies of their own, so that nobody holds a whole message by one of its parts. */
export function unpack(packed: Uint8Array, longTexts?: string[]): unknown {
  const length = new DataView(packed.buffer, packed.byteOffset, packed.byteLength).getUint32(0, true)
  let at = align(4 + length)
  return restore(JSON.parse(decoder.decode(packed.subarray(4, 4 + length))), (bytes) => {
    if (at + bytes > packed.byteLength) throw new Error('A message between page and host is cut short')
    const start = packed.byteOffset + at
    at += align(bytes)
    return packed.buffer.slice(start, start + bytes) as ArrayBuffer
  }, longTexts)
}

/** The form without buffers, for the synchronous road. */
export function packText(value: unknown): string {
  const { value: plain, notes, buffers } = flatten(value)
  if (buffers.length) throw new TypeError('Buffers cannot travel in a synchronous call')
  return JSON.stringify([plain, notes])
}

export function unpackText(text: string): unknown {
  return restore(JSON.parse(text), () => { throw new Error('Buffers cannot travel in a synchronous call') })
}

function flatten(root: unknown, longTexts?: string[]): Plain {
  const notes: Note[] = []
  const buffers: Uint8Array[] = []
  const place: Place = []
  const note = (kind: Note[1], detail?: Note[2]) => {
    notes.push(detail === undefined ? [[...place], kind] : [[...place], kind, detail])
    return null
  }
  const noteBuffer = (kind: BufferKind, bytes: Uint8Array) => {
    buffers.push(bytes)
    return note(kind, bytes.byteLength)
  }
  const visit = (value: unknown): unknown => {
    if (value === undefined) return note('undefined')
    if (typeof value === 'number' && (!Number.isFinite(value) || Object.is(value, -0))) return note('number', Object.is(value, -0) ? '-0' : String(value))
    if (typeof value === 'function' || typeof value === 'symbol' || typeof value === 'bigint') {
      throw new TypeError(`A ${typeof value} cannot travel between page and host (${place.join('.') || 'the value itself'})`)
    }
    if (longTexts && typeof value === 'string' && value.length >= LONG_TEXT) {
      const known = recall(longTexts, value)
      note('text', known)
      return known < 0 ? value : null
    }
    if (typeof value !== 'object' || value === null) return value
    // By name, not by class: buffers may come from another frame of the page.
    const name = Object.prototype.toString.call(value).slice(8, -1)
    if (name === 'ArrayBuffer' || name === 'SharedArrayBuffer') return noteBuffer('buffer', new Uint8Array(value as ArrayBuffer))
    if (ArrayBuffer.isView(value)) {
      return noteBuffer(name as BufferKind, new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
    }
    if (name === 'Date') return note('date', (value as Date).getTime())
    if (Array.isArray(value)) {
      return Array.from(value, (item, index) => {
        place.push(index)
        const plain = visit(item)
        place.pop()
        return plain
      })
    }
    if (name === 'Error') return { name: (value as Error).name, message: (value as Error).message }
    const record: Record<string, unknown> = Object.create(null)
    for (const key of Object.keys(value)) {
      const item = (value as Record<string, unknown>)[key]
      // An absent entry and one without a value read the same.
      if (item === undefined) continue
      place.push(key)
      record[key] = visit(item)
      place.pop()
    }
    return record
  }
  return { value: visit(root), notes, buffers }
}

function restore(content: unknown, nextBuffer: (bytes: number) => ArrayBuffer, longTexts: string[] = []): unknown {
  const [value, notes = []] = content as [unknown, Note[]?]
  const holder = { value }
  for (const [place, kind, detail] of notes) {
    let target: Record<string | number, unknown> = holder
    let key: string | number = 'value'
    for (const step of place) {
      target = target[key] as Record<string | number, unknown>
      key = step
    }
    if (kind !== 'text') target[key] = restoreOne(kind, detail, nextBuffer)
    else if (detail === -1) recall(longTexts, target[key] as string)
    else target[key] = longTexts[detail as number]
  }
  return holder.value
}

function restoreOne(kind: Exclude<Note[1], 'text'>, detail: Note[2], nextBuffer: (bytes: number) => ArrayBuffer): unknown {
  if (kind === 'undefined') return undefined
  if (kind === 'number') return Number(detail)
  if (kind === 'date') return new Date((detail ?? NaN) as number)
  const buffer = nextBuffer(detail as number)
  if (kind === 'buffer') return buffer
  const View = viewTypes[kind] as new (buffer: ArrayBuffer) => ArrayBufferView
  return new View(buffer)
}
