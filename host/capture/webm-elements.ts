// Elements, the parts that a WebM file is made of: an id, a size, then the content. Both numbers tell their own length
// by their leading zero bits.

export const id = {
  segment: 0x18538067,
  seekHead: 0x114d9b74,
  seek: 0x4dbb,
  seekId: 0x53ab,
  seekPosition: 0x53ac,
  info: 0x1549a966,
  timecodeScale: 0x2ad7b1,
  duration: 0x4489,
  tracks: 0x1654ae6b,
  track: 0xae,
  trackNumber: 0xd7,
  trackType: 0x83,
  cluster: 0x1f43b675,
  clusterTime: 0xe7,
  simpleBlock: 0xa3,
  blockGroup: 0xa0,
  block: 0xa1,
  referenceBlock: 0xfb,
  cues: 0x1c53bb6b,
  cuePoint: 0xbb,
  cueTime: 0xb3,
  cueTrackPositions: 0xb7,
  cueTrack: 0xf7,
  cueClusterPosition: 0xf1,
  void: 0xec,
} as const

export interface ElementHead {
  id: number
  /** Of the content; null when only the next element of the same level ends it. */
  size: number | null
  /** Of id and size together. */
  headSize: number
}

/** Null while the bytes do not hold the whole head. */
export function readHead(bytes: Buffer, offset = 0): ElementHead | null {
  if (offset >= bytes.length) return null
  const idLength = Math.clz32(bytes[offset]) - 23
  if (idLength > 4) throw new Error('The recording is not WebM')
  const sizeAt = offset + idLength
  if (sizeAt >= bytes.length) return null
  const sizeLength = Math.clz32(bytes[sizeAt]) - 23
  if (sizeLength > 8) throw new Error('The recording is not WebM')
  if (sizeAt + sizeLength > bytes.length) return null
  let size = BigInt(bytes[sizeAt] & (0xff >> sizeLength))
  for (let index = 1; index < sizeLength; index++) size = size * 256n + BigInt(bytes[sizeAt + index])
  const isUnknown = size === (1n << BigInt(7 * sizeLength)) - 1n
  return { id: bytes.readUIntBE(offset, idLength), size: isUnknown ? null : Number(size), headSize: idLength + sizeLength }
}

export interface WholeElement {
  id: number
  offset: number
  bytes: Buffer
  content: Buffer
}

/** The elements that are there whole, up to the first that is not. */
export function readElements(bytes: Buffer, start = 0): WholeElement[] {
  const elements: WholeElement[] = []
  for (let offset = start; ;) {
    const head = readHead(bytes, offset)
    if (!head || head.size === null || offset + head.headSize + head.size > bytes.length) return elements
    const end = offset + head.headSize + head.size
    elements.push({ id: head.id, offset, bytes: bytes.subarray(offset, end), content: bytes.subarray(offset + head.headSize, end) })
    offset = end
  }
}

export const readNumber = (content: Buffer) => content.reduce((value, byte) => value * 256 + byte, 0)

export function idBytes(elementId: number): Buffer {
  const length = elementId > 0xffffff ? 4 : elementId > 0xffff ? 3 : elementId > 0xff ? 2 : 1
  const bytes = Buffer.alloc(length)
  bytes.writeUIntBE(elementId, 0, length)
  return bytes
}

/** A size of eight bytes or as many as given, so that it can be written over another. Null when it takes more. */
export function sizeBytes(size: number, length: number): Buffer | null {
  if (size >= 2 ** (7 * length) - 1) return null
  const bytes = Buffer.alloc(8)
  bytes.writeBigUInt64BE((1n << BigInt(7 * length)) | BigInt(size))
  return bytes.subarray(8 - length)
}

export const longSize = (size: number) => sizeBytes(size, 8)!
/** Of an element that lasts until the next one of its level. */
export const openSize = Buffer.of(1, 255, 255, 255, 255, 255, 255, 255)

export function element(elementId: number, ...content: Buffer[]): Buffer {
  const size = content.reduce((sum, part) => sum + part.length, 0)
  return Buffer.concat([idBytes(elementId), size < 0x7f ? Buffer.from([0x80 | size]) : longSize(size), ...content])
}

export function numberElement(elementId: number, value: number): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeBigUInt64BE(BigInt(Math.round(value)))
  return element(elementId, bytes)
}

export function floatElement(elementId: number, value: number): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeDoubleBE(value)
  return element(elementId, bytes)
}

/** Room of at least two bytes that players skip. */
export const room = (length: number) => element(id.void, Buffer.alloc(length - 2))
