import { CustomSource } from 'mediabunny'

/** Read at once: little enough for quick jumps, enough for slow disks and network shares to keep up. */
const BLOCK_BYTES = 512 * 1024
/** Picture and sound are read in places of their own, each with a block ahead of it. */
const MOST_BLOCKS = 6

/** In seconds. A local server that does not answer will not answer later: fail soon instead of waiting for it. */
export const retryDelaySec = (failures: number) => (failures < 3 ? 0.2 * failures : null)

/** A file of the media server for reading here and there. An export has many of them open, so that each keeps little in memory. */
export function servedFileSource(url: string): CustomSource {
  const file = new ServedFile(url)
  return new CustomSource({
    getSize: () => file.getSize(),
    read: (start, end) => file.read(start, end),
    dispose: () => file.close(),
    prefetchProfile: 'fileSystem',
    maxCacheSize: BLOCK_BYTES,
  })
}

export class ServedFile {
  private readonly url: string
  /** By their number in the file, the one used last at the end. */
  private readonly blocks = new Map<number, Promise<Uint8Array<ArrayBuffer>>>()
  private readonly closing = new AbortController()
  private size = Infinity

  constructor(url: string) {
    this.url = url
  }

  async getSize(): Promise<number> {
    await this.block(0)
    return this.size
  }

  /** @param end not included */
  async read(start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
    const first = Math.floor(start / BLOCK_BYTES)
    const last = Math.floor((end - 1) / BLOCK_BYTES)
    // The index of a long recording: needed once, and in one piece.
    if (last - first > 1) return this.load(start, end)
    const isReadingOn = this.blocks.has(first - 1)
    const [head, tail] = await Promise.all([this.block(first), last > first ? this.block(last) : null])
    if (isReadingOn && (last + 1) * BLOCK_BYTES < this.size) this.block(last + 1).catch(() => {})
    const from = start - first * BLOCK_BYTES
    if (!tail) return head.subarray(from, from + end - start)
    const bytes = new Uint8Array(end - start)
    bytes.set(head.subarray(from))
    bytes.set(tail.subarray(0, end - last * BLOCK_BYTES), head.length - from)
    return bytes
  }

  close(): void {
    this.closing.abort()
    this.blocks.clear()
  }

  private block(index: number): Promise<Uint8Array<ArrayBuffer>> {
    const block = this.blocks.get(index) ?? this.load(index * BLOCK_BYTES, Math.min(this.size, (index + 1) * BLOCK_BYTES))
    this.blocks.delete(index)
    this.blocks.set(index, block)
    // Asked for again, it gets another chance.
    block.catch(() => this.blocks.delete(index))
    for (const oldest of this.blocks.keys()) {
      if (this.blocks.size <= MOST_BLOCKS) break
      this.blocks.delete(oldest)
    }
    return block
  }

  private async load(start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
    for (let failures = 1; ; failures += 1) {
      try {
        return await this.request(start, end)
      } catch (error) {
        const delaySec = error instanceof RefusedError || this.closing.signal.aborted ? null : retryDelaySec(failures)
        if (delaySec === null) throw error
        await new Promise((resolve) => setTimeout(resolve, 1000 * delaySec))
      }
    }
  }

  private async request(start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
    const response = await fetch(this.url, { headers: { Range: `bytes=${start}-${end - 1}` }, signal: this.closing.signal })
    const size = Number(/\/(\d+)$/.exec(response.headers.get('Content-Range') ?? '')?.[1] ?? NaN)
    if (size === 0) this.size = 0
    else if (response.status !== 206 || Number.isNaN(size)) {
      void response.body?.cancel()
      throw new RefusedError(`Error fetching ${this.url}: ${response.status} ${response.statusText}`)
    }
    this.size = size
    const bytes = new Uint8Array(await response.arrayBuffer())
    if (size > 0 && bytes.length < Math.min(end, size) - start) throw new Error(`${this.url} ended before everything was read`)
    return bytes
  }
}

/** An answer, and not one that will change. */
class RefusedError extends Error {}
