import { createHash } from 'node:crypto'
import { gzipSync } from 'node:zlib'
import { type DownloadServer, signByMaker } from './download-server'

interface ArchiveEntry {
  name: string
  content?: string | Buffer
  /** As tar writes it: "0" a file, "2" a link, "5" a folder. */
  type?: string
  mode?: number
}

/** A compressed tar, with whatever names and kinds a test wants in it. */
export function makeArchive(entries: ArchiveEntry[]): Buffer {
  const blocks = entries.flatMap(({ name, content = '', type = '0', mode = 0o644 }) => {
    const bytes = Buffer.from(content as string)
    const header = Buffer.alloc(512)
    header.write(name, 0)
    header.write(mode.toString(8).padStart(7, '0'), 100)
    header.write((type === '0' ? bytes.length : 0).toString(8).padStart(11, '0'), 124)
    header.write(type, 156)
    if (type === '2') header.write(bytes.toString(), 157)
    header.write('ustar\x0000', 257)
    header.write(' '.repeat(8), 148)
    header.write(header.reduce((sum, byte) => sum + byte, 0).toString(8).padStart(6, '0') + '\0 ', 148)
    return type === '0' ? [header, bytes, Buffer.alloc((512 - bytes.length % 512) % 512)] : [header]
  })
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]))
}

/** What a release is asked with whether it can start on this machine. It can. */
const node = { name: 'node', content: '#!/bin/sh', mode: 0o755 }

/** A release with the files that a test gives it. */
export const makeRelease = (version: string, entries: ArchiveEntry[] = []): Buffer => makeArchive([
  { name: 'Tavrix/current', type: '2', content: `versions/${version}` },
  { name: `Tavrix/versions/${version}/release.json`, content: JSON.stringify({ version }) },
  ...(entries.some(({ name }) => name === 'node') ? entries : [node, ...entries]).map((entry) => ({ ...entry, name: `Tavrix/versions/${version}/${entry.name}` })),
])

/** Offers an archive as packaging does. */
export function publishRelease(server: DownloadServer, version: string, archive: Buffer, changes: { size?: number; signature?: string } = {}): void {
  const signature = signByMaker(createHash('sha512').update(archive).digest()).toString('base64')
  server.files.set('/archive.tar.gz', archive)
  server.files.set(`/latest-${process.platform}-${process.arch}.json`, JSON.stringify({
    version, archive: 'archive.tar.gz', size: archive.length, signature, ...changes,
  }))
}
