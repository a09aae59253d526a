// Stands in for the maker's download server: what it offers is a table of paths, and archives are signed on request.

import { generateKeyPairSync, sign } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { crc32 } from 'node:zlib'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')

/** As packaging puts it into a release. */
export const makersKey = publicKey.export({ type: 'spki', format: 'pem' })
export const signByMaker = (content: Buffer) => sign(null, content, privateKey)

export interface DownloadServer {
  url: string
  /** Path to content; anything else is not found. */
  files: Map<string, string | Buffer>
  /** Offers an archive with its signature. */
  publish(path: string, archive: Buffer): void
  close(): void
}

export async function startDownloadServer(): Promise<DownloadServer> {
  const files: DownloadServer['files'] = new Map()
  const server = createServer((request, response) => {
    const content = files.get(request.url!)
    // A kept connection runs out while a test holds the process up, and the next request would meet its end.
    response.writeHead(content === undefined ? 404 : 200, { connection: 'close' }).end(content)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    files,
    publish: (path, archive) => void files.set(path, archive).set(`${path}.sig`, signByMaker(archive)),
    close: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}

/** A zip of short texts, not compressed. */
export function makeZip(texts: Record<string, string>): Buffer {
  const parts: Buffer[] = []
  const list: Buffer[] = []
  let offset = 0
  for (const [name, text] of Object.entries(texts)) {
    const content = Buffer.from(text)
    // Versions, flags and times stay 0.
    const facts = Buffer.alloc(26)
    facts.writeUInt16LE(10, 0)
    facts.writeUInt32LE(crc32(content), 10)
    facts.writeUInt32LE(content.length, 14)
    facts.writeUInt32LE(content.length, 18)
    facts.writeUInt16LE(Buffer.byteLength(name), 22)
    const place = Buffer.alloc(14)
    place.writeUInt32LE(offset, 10)
    const part = Buffer.concat([Buffer.from('PK\x03\x04'), facts, Buffer.from(name), content])
    list.push(Buffer.from('PK\x01\x02\x0a\x00'), facts, place, Buffer.from(name))
    parts.push(part)
    offset += part.length
  }
  const directory = Buffer.concat(list)
  const end = Buffer.alloc(18)
  end.writeUInt16LE(parts.length, 4)
  end.writeUInt16LE(parts.length, 6)
  end.writeUInt32LE(directory.length, 8)
  end.writeUInt32LE(offset, 12)
  return Buffer.concat([...parts, directory, Buffer.from('PK\x05\x06'), end])
}
