// A small server on this machine in place of a remote service: it answers by a table of routes. Tests steer it and see what it
// was sent.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

export interface ServiceRequest {
  method: string
  /** Without the query. */
  path: string
  query: URLSearchParams
  headers: IncomingMessage['headers']
  /** Parsed when it came as JSON; undefined without one. */
  body: unknown
}

/** What a route answers: data in the service's envelope, or something of its own. */
export type Answer = { data: unknown } | { status: number; error?: string; retryable?: boolean } | { content: string | Buffer; headers: Record<string, string> }

/** The route's ids, in order, come after the request. */
export type Route = (request: ServiceRequest, ...ids: string[]) => Answer
/** "GET /api/v1/things/:id" to what answers there. */
export type Routes = Record<string, Route>

/** How tests make the service behave: slow, and with an answer of their own. */
export interface Steering {
  delayMs?: number
  /** Answers only then. */
  after?: Promise<unknown>
  /** In place of the route's own answer. `'cut'` breaks the connection. */
  answer?: Answer | 'cut' | ((...request: Parameters<Route>) => Answer | 'cut')
}

export interface StandIn {
  url: string
  received: ServiceRequest[]
  /** Requests to a route, such as "POST /api/v1/capture-sessions/:id", oldest first. */
  to(route: string): ServiceRequest[]
  /** Holds for a route until it is steered anew; without `steering` the route answers by itself again. */
  steer(route: string, steering?: Steering): void
  close(): Promise<void>
}

interface Found { name: string; route: Route; ids: string[] }

/** @param routesAt gets the service's address, once it is known */
export async function startStandIn(routesAt: (address: () => string) => Routes, { port = 0 } = {}): Promise<StandIn> {
  const received: ServiceRequest[] = []
  const steered = new Map<string, Steering>()
  const addressOf = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const routes = routesAt(addressOf)

  const find = (method: string, path: string): Found | null => {
    for (const [name, route] of Object.entries(routes)) {
      const ids = matchRoute(name, method, path)
      if (ids) return { name, route, ids }
    }
    return null
  }

  async function answer(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await readRequest(message)
    received.push(request)
    const found = find(request.method, request.path)
    const { delayMs = 0, after, answer: wanted } = (found && steered.get(found.name)) ?? {}
    if (delayMs) await new Promise((done) => setTimeout(done, delayMs))
    await after
    if (!found) return write(response, { status: 404, error: 'Not found' })
    const given = wanted ?? found.route
    const content = typeof given === 'function' ? given(request, ...found.ids) : given
    if (content === 'cut') return void response.destroy()
    write(response, content)
  }

  const server = createServer((message, response) => {
    // A kept connection runs out while a test holds the process up, and the next request would meet its end.
    response.setHeader('connection', 'close')
    answer(message, response).catch((error) => write(response, { status: 500, error: String(error) }))
  })
  await new Promise<void>((done, fail) => server.once('error', fail).listen(port, '127.0.0.1', done))

  return {
    url: addressOf(),
    received,
    to: (route) => received.filter(({ method, path }) => matchRoute(route, method, path)),
    steer: (route, steering) => {
      if (!routes[route]) throw new Error(`The service has no ${route}`)
      if (steering) steered.set(route, steering)
      else steered.delete(route)
    },
    close: () => new Promise((done) => {
      server.close(() => done())
      server.closeAllConnections()
    }),
  }
}

/** The ids in the path, or null when it is another route's. */
function matchRoute(route: string, method: string, path: string): string[] | null {
  const [routeMethod, routePath] = route.split(' ')
  const [wanted, given] = [routePath.split('/'), path.split('/')]
  if (method !== routeMethod || wanted.length !== given.length) return null
  const fits = wanted.every((part, index) => part.startsWith(':') || part === given[index])
  return fits ? given.filter((_, index) => wanted[index].startsWith(':')).map(decodeURIComponent) : null
}

async function readRequest(message: IncomingMessage): Promise<ServiceRequest> {
  const chunks: Buffer[] = []
  for await (const chunk of message) chunks.push(chunk)
  const bytes = Buffer.concat(chunks)
  const { pathname, searchParams } = new URL(message.url!, 'http://service')
  const isJson = message.headers['content-type']?.startsWith('application/json')
  const body = isJson ? JSON.parse(bytes.toString()) : bytes.length ? bytes : undefined
  return { method: message.method!, path: pathname, query: searchParams, headers: message.headers, body }
}

function write(response: ServerResponse, answer: Answer): void {
  if ('content' in answer) return void response.writeHead(200, answer.headers).end(answer.content)
  const [status, body] = 'data' in answer ? [200, { success: true, data: answer.data }] : [answer.status, { ...answer, status: undefined, success: false }]
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
}
