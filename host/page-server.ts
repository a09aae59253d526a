// Serves the built page bundle on the loopback address. Every window's page comes from here, and what pages keep
// in their own storage belongs to this address, so the port is kept from one start to the next.

import { createServer, request as sendRequest, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { readFile } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { extname, posix, resolve, sep } from 'node:path'
import { isMissingFile, readRecord, writeJsonFile } from './storage/json-file'
import { answerText, whyOutside } from './local-door'

const MIME_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/**
 * What pages may load. Scripts come from here or from the page itself: extensions run in these pages, and none brings code
 * from elsewhere. Pictures, films, styles and fonts may come from the web, and media from the host's own server.
 */
const CONTENT_POLICY = [
  "default-src 'self'",
  "script-src 'self' blob: 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline' https:",
  "font-src 'self' data: https:",
  ...['img-src', 'media-src', 'connect-src'].map((kind) => `${kind} 'self' data: blob: http: https:`),
  ...['object-src', 'frame-src', 'base-uri', 'form-action', 'frame-ancestors'].map((kind) => `${kind} 'none'`),
].join('; ')

const rendererMimeType = (path: string) => MIME_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'

/** The file that a request's path names; null when it would lie outside the folder. */
export function resolveRendererFilePath(root: string, requestPath: string): string | null {
  const wanted = decodeURIComponent(requestPath === '/' ? '/index.html' : requestPath)
  const inside = posix.normalize(wanted).replace(/^\/+/, '')
  if (!inside) return null
  const folder = resolve(root)
  const file = resolve(folder, inside)
  return file.startsWith(folder + sep) ? file : null
}

/** A name that begins with a dot: there lie keys and the like. */
const namesHidden = (requestPath: string) => /(^|[\\/])\.(?!\.?([\\/]|$))/.test(decodeURIComponent(requestPath))

type FindFile = (requestPath: string) => string | null | Promise<string | null>

async function serveFile(find: FindFile, request: IncomingMessage, response: ServerResponse): Promise<void> {
  try {
    const { pathname } = new URL(request.url ?? '/', 'http://127.0.0.1')
    const file = namesHidden(pathname) ? null : await find(pathname)
    if (!file) return answerText(response, 403, 'Forbidden')
    const content = await readFile(file)
    response.writeHead(200, { 'Cache-Control': 'no-cache', 'Content-Type': rendererMimeType(file), 'Content-Security-Policy': CONTENT_POLICY })
    response.end(request.method === 'HEAD' ? undefined : content)
  } catch (error) {
    if (isMissingFile(error)) answerText(response, 404, 'Not Found')
    else answerText(response, 500, 'Internal Server Error')
  }
}

/** Pages under development come from their own server, through this one: it alone has the channels to the host. */
function forward(developmentServer: string, request: IncomingMessage, response: ServerResponse): void {
  const { hostname, port, host } = new URL(developmentServer)
  const onward = sendRequest({ hostname, port, path: request.url, method: request.method, headers: { ...request.headers, host } }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers)
    answer.pipe(response)
  })
  onward.on('error', () => {
    if (!response.headersSent) response.writeHead(502, { 'Content-Type': 'text/plain; charset=utf-8' })
    response.end(`No page server at ${developmentServer}`)
  })
  request.pipe(onward)
}

export interface PageServer {
  server: Server
  /** Scheme, host and port, without a path. */
  origin: string
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((done, fail) => {
    server.once('error', fail)
    server.listen(port, '127.0.0.1', () => {
      server.off('error', fail)
      done((server.address() as AddressInfo).port)
    })
  })
}

async function readKeptPorts(path: string): Promise<number[]> {
  const { ports } = await readRecord(path)
  return (Array.isArray(ports) ? ports : []).filter((port): port is number => Number.isInteger(port) && port > 1023 && port < 65536)
}

/** Below the range from which systems take the ports of outgoing connections, so that it is free at the next start. */
const newPort = () => 20_000 + Math.floor(Math.random() * 12_000)

/**
 * Starts the server on the first port of the earlier starts that is free. Ports that were taken stay in the list:
 * the next start returns to the address under which most is stored. Of `otherFolders` each path begins with the folder's name.
 */
export async function startPageServer(
  root: string, portsPath: string, developmentServer: string | null = null, otherFolders: Readonly<Record<string, FindFile>> = {},
): Promise<PageServer> {
  const findElsewhere = (path: string) => Object.entries(otherFolders).find(([folder]) => path.startsWith(`${folder}/`))?.[1]
  const find: FindFile = (path) => (findElsewhere(path) ?? ((path) => resolveRendererFilePath(root, path)))(path)
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    if (await whyOutside(request, (origin) => origin === `http://${request.headers.host}`)) answerText(response, 403, 'Forbidden')
    else if (developmentServer && !findElsewhere(request.url ?? '')) forward(developmentServer, request, response)
    else await serveFile(find, request, response)
  }
  const server = createServer((request, response) => void answer(request, response))
  const kept = await readKeptPorts(portsPath)
  const candidates = [...kept, newPort(), newPort(), newPort(), 0]
  for (const candidate of candidates) {
    try {
      const port = await listen(server, candidate)
      if (!kept.includes(port)) {
        await writeJsonFile(portsPath, { ports: [...kept, port].slice(0, 4) })
          .catch((error) => console.warn('[renderer-server] Could not keep the port:', error))
      }
      return { server, origin: `http://127.0.0.1:${port}` }
    } catch (error) {
      const taken = ['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (!taken || candidate === 0) throw error
    }
  }
  throw new Error('No free port on the loopback address')
}
