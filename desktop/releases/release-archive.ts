// Reads a release's archive: a compressed tar that holds files and folders of one version. The few entries around them are
// for whoever unpacks it by hand.

import { createReadStream } from 'node:fs'
import { chmod, mkdir, open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createGunzip } from 'node:zlib'

/**
 * Headers fill one block and contents are padded to whole blocks, so reading has to advance in
 * multiples of this.
 */
const BLOCK = 512
/**
 * `Tavrix/versions/0.2.0/deep/film` yields `deep/film`, and the version's own folder an empty
 * path; entries that do not match are skipped.
 */
const ofVersion = /^Tavrix\/versions\/[^/]+\/(.*)$/
const FILE = '0'
const FOLDER = '5'

/** Writes the version's files into a new folder, and nothing anywhere else. */
export async function unpackRelease(archive: string, folder: string): Promise<void> {
  const source = createReadStream(archive)
  const unpacked = source.pipe(createGunzip())
  // `pipe` does not pass errors on; without this a failed read would leave the reader waiting for
  // bytes.
  source.on('error', (error) => unpacked.destroy(error))
  try {
    // Not recursive, so a folder that already exists is an error and is not mixed with new files.
    await mkdir(folder)
    const bytes = new ByteReader(unpacked)
    for (;;) {
      const header = await bytes.read(BLOCK)
      // A block of zeros marks the end; a stream that stops before one fails in `read`.
      if (header.every((byte) => byte === 0)) return
      await unpackEntry(readHeader(header), bytes, folder)
    }
  } finally {
    source.destroy()
    unpacked.destroy()
  }
}

interface Entry {
  name: string
  type: string
  size: number
  isProgram: boolean
}

function readHeader(header: Buffer): Entry {
  const text = (from: number, length: number) => header.toString('utf8', from, from + length).split('\0', 1)[0]
  // Numbers are octal text: `0000755` gives 493, a blank field 0, and other text NaN, which the
  // size check refuses.
  const number = (from: number, length: number) => parseInt(text(from, length).trim() || '0', 8)
  const [name, prefix] = [text(0, 100), text(345, 155)]
  const size = number(124, 12)
  if (text(257, 5) !== 'ustar' || !(size >= 0)) throw new Error('The downloaded update is damaged.')
  return { name: prefix ? `${prefix}/${name}` : name, type: text(156, 1) || FILE, size, isProgram: (number(100, 8) & 0o100) !== 0 }
}

async function unpackEntry({ name, type, size, isProgram }: Entry, bytes: ByteReader, folder: string): Promise<void> {
  const path = ofVersion.exec(name)?.[1].replace(/\/$/, '')
  // 700 bytes take up 1024; the last 324 are passed over at the end, so that the next read meets a
  // header.
  const padded = Math.ceil(size / BLOCK) * BLOCK
  if (path === undefined) return bytes.pass(padded, async () => {})
  // No part may be empty, `.` or `..`, which keeps `target` below `folder`; links are refused by
  // their type, so no later entry is written through one.
  const isSafe = path === '' ? type === FOLDER : path.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
  if (!isSafe || (type !== FILE && type !== FOLDER)) throw new Error(`The downloaded update holds something that is no part of a release: ${name}`)
  const target = join(folder, path)
  if (type === FOLDER) {
    await mkdir(target, { recursive: true })
    return
  }
  await mkdir(dirname(target), { recursive: true })
  const file = await open(target, 'wx')
  try {
    await bytes.pass(size, async (chunk) => void await file.writeFile(chunk))
  } finally {
    await file.close()
  }
  if (isProgram) await chmod(target, 0o755)
  await bytes.pass(padded - size, async () => {})
}

class ByteReader {
  private readonly chunks: AsyncIterator<Buffer>
  /**
   * Bytes received but not yet asked for; calls share them, so one must finish before the next
   * starts.
   */
  private rest: Buffer = Buffer.of()

  constructor(stream: AsyncIterable<Buffer>) {
    this.chunks = stream[Symbol.asyncIterator]()
  }

  async read(length: number): Promise<Buffer> {
    const parts: Buffer[] = []
    await this.pass(length, async (chunk) => void parts.push(chunk))
    return Buffer.concat(parts)
  }

  /** Hands over the next bytes, in pieces. */
  async pass(length: number, take: (chunk: Buffer) => Promise<void>): Promise<void> {
    let left = length
    while (left > 0) {
      if (this.rest.length === 0) {
        const { done, value } = await this.chunks.next()
        if (done) throw new Error('The downloaded update is damaged.')
        this.rest = value
        continue
      }
      const chunk = this.rest.subarray(0, left)
      this.rest = this.rest.subarray(chunk.length)
      left -= chunk.length
      await take(chunk)
    }
  }
}
