// Streams approved local media to the pages over a loopback server of its own, as pages served over HTTP cannot load files by
// themselves: a file with byte ranges ("/video"), or how loud it is over its length ("/sound-levels").

import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { FileHandle } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import { isMissingFile } from '../storage/json-file'
import { answerText, whyOutside } from '../local-door'
import { resolvePath } from '../storage/paths'
import { openRegularFile } from '../storage/regular-file'
import { getMediaMimeType, isServableMediaPath } from './approved-media'
import { realPathOrNull } from './recording-files'
import { answerSoundLevels } from './sound-levels'

/**
 * A browser opens six connections to a port, and a long file that plays keeps one: with more of them at one port, the
 * picture or an export would wait for the sounds of a project.
 */
const PORTS = 8

const servers: Server[] = []
let baseUrls: string[] = []
let starting: Promise<string> | null = null

/** In every address, so that other programs and other users of this machine cannot make one up. Good for this run only. */
const key = randomBytes(24).toString('base64url')

/** Where this file is served: always at the same port. */
export const getMediaServerUrl = (path: string) => baseUrls[createHash('sha256').update(path).digest()[0]! % PORTS] ?? null

export const buildMediaServerUrl = (base: string, path: string) => `${base}/video?key=${key}&path=${encodeURIComponent(resolvePath(path))}`

function hasKey(url: URL): boolean {
  const given = Buffer.from(url.searchParams.get('key') ?? '')
  return given.length === key.length && timingSafeEqual(given, Buffer.from(key))
}

function openPort(pageOrigin: string): Promise<string> {
  return new Promise((listening, failed) => {
    const server = createServer((request, response) => void handleMediaRequest(request, response, pageOrigin))
    servers.push(server)
    server.on('error', failed)
    server.listen(0, '127.0.0.1', () => {
      const address = server.address()
      if (address && typeof address !== 'string') return listening(`http://127.0.0.1:${address.port}`)
      server.close()
      failed(new Error('Media server did not expose a TCP address'))
    })
  })
}

/** Starts the server once. Only pages of the given origin may read what it answers. */
export function startMediaServer(pageOrigin: string): Promise<string> {
  starting ??= Promise.all(Array.from({ length: PORTS }, () => openPort(pageOrigin))).then((urls) => {
    baseUrls = urls
    console.log('[media-server] Listening at', urls.join(' '))
    return urls[0]!
  })
  return starting
}

/** Ends the server together with the transfers that still run. */
export function stopMediaServer(): void {
  for (const server of servers.splice(0)) {
    server.close()
    server.closeAllConnections()
  }
  baseUrls = []
  starting = null
}

export interface ByteRange { start: number; end: number }

/** One range of a file, both ends included. Null for everything that cannot be served. */
export function parseByteRange(header: string, size: number): ByteRange | null {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header.trim())
  if (!match || size === 0 || (!match[1] && !match[2])) return null
  if (!match[1]) {
    const length = Number(match[2])
    return length > 0 ? { start: Math.max(0, size - length), end: size - 1 } : null
  }
  const start = Number(match[1])
  const end = match[2] ? Math.min(Number(match[2]), size - 1) : size - 1
  return start < size && end >= start ? { start, end } : null
}

async function handleMediaRequest(request: IncomingMessage, response: ServerResponse, pageOrigin: string): Promise<void> {
  let file: FileHandle | null = null
  try {
    const outside = await whyOutside(request, (origin) => origin === pageOrigin)
    if (outside || request.headers['sec-fetch-site'] === 'cross-site') return answerText(response, 403, 'Forbidden')
    const url = new URL(request.url ?? '/', 'http://127.0.0.1')
    if (url.pathname !== '/video' && url.pathname !== '/sound-levels') return answerText(response, 404, 'Not Found')
    const asked = url.searchParams.get('path')
    if (!asked) return answerText(response, 400, 'Missing path parameter')
    if (!hasKey(url)) return answerText(response, 403, 'Forbidden')

    const path = await realPathOrNull(resolvePath(asked))
    if (!path || !(await isServableMediaPath(path))) {
      console.warn('[media-server] Blocked access to unapproved path:', asked)
      return answerText(response, 403, 'Forbidden')
    }
    allowReading(response, pageOrigin)
    if (url.pathname === '/sound-levels') return await answerSoundLevels(response, path)
    file = await openRegularFile(path)
    const status = await file.stat()
    if (!status.isFile()) return answerText(response, 404, 'Not Found')
    await answerFile(request, response, { file, path, size: status.size })
  } catch (error) {
    // A player that seeks drops the request before; that is no failure.
    if (response.headersSent || response.destroyed) return void response.destroy()
    if (isMissingFile(error)) return answerText(response, 404, 'Not Found')
    console.error('[media-server] Error handling request:', error)
    answerText(response, 500, 'Internal Server Error')
  } finally {
    await file?.close().catch(() => {})
  }
}

interface ServedFile { file: FileHandle; path: string; size: number }

function allowReading(response: ServerResponse, pageOrigin: string): void {
  response.setHeader('Access-Control-Allow-Origin', pageOrigin)
  response.setHeader('Access-Control-Allow-Credentials', 'false')
  response.setHeader('Access-Control-Expose-Headers', 'Content-Range, Content-Length, Accept-Ranges, Levels-Per-Second')
  response.setHeader('Cross-Origin-Resource-Policy', 'same-site')
}

async function answerFile(request: IncomingMessage, response: ServerResponse, { file, path, size }: ServedFile): Promise<void> {
  if (request.method === 'OPTIONS') {
    response.writeHead(204, { 'Access-Control-Allow-Methods': 'GET, HEAD, OPTIONS', 'Access-Control-Allow-Headers': 'Range' }).end()
    return
  }

  const asked = request.headers.range
  const range = asked === undefined ? { start: 0, end: size - 1 } : parseByteRange(asked, size)
  if (!range) {
    response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end()
    return
  }
  if (asked !== undefined) response.setHeader('Content-Range', `bytes ${range.start}-${range.end}/${size}`)
  const length = range.end - range.start + 1
  response.writeHead(asked === undefined ? 200 : 206, {
    'Accept-Ranges': 'bytes',
    'Content-Length': length,
    'Content-Type': getMediaMimeType(path),
    'Cache-Control': 'no-cache',
  })
  if (request.method === 'HEAD' || length === 0) {
    response.end()
    return
  }
  await pipeline(file.createReadStream({ ...range, autoClose: false, highWaterMark: 256 * 1024 }), response)
}
