// Boxes, the parts that an MP4 file is made of: four bytes of length, four letters of type, then the content.

export function u16(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 2)
  values.forEach((value, index) => bytes.writeUInt16BE(value, index * 2))
  return bytes
}

export const u32 = (...values: number[]) => u32List(values)

/** For lists too long to be arguments. */
export function u32List(values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  values.forEach((value, index) => bytes.writeUInt32BE(value >>> 0, index * 4))
  return bytes
}

export const u64 = (...values: number[]) => u64List(values)

export function u64List(values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 8)
  values.forEach((value, index) => bytes.writeBigUInt64BE(BigInt(value), index * 8))
  return bytes
}

export function box(type: string, ...content: Buffer[]): Buffer {
  const size = content.reduce((sum, part) => sum + part.length, 8)
  return Buffer.concat([u32(size), Buffer.from(type, 'latin1'), ...content])
}

/** A box whose content begins with a version and flags. */
export const fullBox = (type: string, version: number, flags: number, ...content: Buffer[]) =>
  box(type, u32(version * 0x1000000 + flags), ...content)

export interface BoxHeader {
  type: string
  /** Of the whole box; 0 when it reaches to the end of the file. */
  size: number
  headerSize: number
}

/** Null while the bytes do not hold the whole header. */
export function readBoxHeader(bytes: Buffer, offset = 0): BoxHeader | null {
  if (bytes.length < offset + 8) return null
  const size = bytes.readUInt32BE(offset)
  const type = bytes.toString('latin1', offset + 4, offset + 8)
  if (size !== 1) return { type, size, headerSize: 8 }
  if (bytes.length < offset + 16) return null
  return { type, size: Number(bytes.readBigUInt64BE(offset + 8)), headerSize: 16 }
}

/** The contents of all boxes of that type. */
export function findBoxes(content: Buffer, type: string): Buffer[] {
  const found: Buffer[] = []
  for (let offset = 0; ;) {
    const header = readBoxHeader(content, offset)
    if (!header || header.size < header.headerSize) return found
    if (header.type === type) found.push(content.subarray(offset + header.headerSize, offset + header.size))
    offset += header.size
  }
}

/** The content of the box that the path leads to, each step being the first child of that type. */
export const findBox = (content: Buffer, ...path: string[]) =>
  path.reduce<Buffer | null>((inner, type) => (inner && findBoxes(inner, type)[0]) ?? null, content)
