/*
 * Carries calls and events between the host and its pages by way of one HTTP server. An admitted
 * window gets a secret, which its page shows when it opens a socket or posts a synchronous call.
 * The first message on a socket decides whether the page goes on with its line or gets a new one;
 * after that, packets go by their kind to registered handlers or to the window's wishes. A server
 * must be in use before arrival addresses are made or pages are recognised.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { errorText } from '../../bridge/error-text'
import { Line } from '../../bridge/line'
import { secretHeader, socketPath, socketProtocol, syncPath, type Hello, type HostPacket, type PagePacket } from '../../bridge/protocol'
import { packText, unpackText } from '../../bridge/wire'
import type { DesktopWindow, OutlineShape, PageChannels, Point, Release } from '../desktop'

type Handler = (page: DesktopWindow, ...args: unknown[]) => unknown

/** What a page says to the desktop layer itself. */
export interface PageWishes {
  drag(phase: 'start' | 'move' | 'end', x: number, y: number): void
  leave(url: string): void
  offerEditing(at: Point, hasSelection: boolean): void
  setOutline(shapes: OutlineShape[] | null): void
}

interface OpenPage {
  window: DesktopWindow
  wishes: PageWishes
  secret: string
  /**
   * The page load that the line belongs to; a greeting that names another one gets a new line.
   */
  load: string | null
  /**
   * Outlives its socket, so that the same load can go on with it after a lost connection.
   */
  line: Line | null
  socket: WebSocket | null
  /** Events for the page while no socket is there. */
  events: [channel: string, values: unknown[]][]
}

const arrivalPath = '/~page/window/'

/** The host's end of the channels: a socket for each page and one address for synchronous calls, both on the page server. */
export class HostChannels implements PageChannels {
  private readonly answers = new Map<string, Handler>()
  private readonly syncAnswers = new Map<string, Handler>()
  private readonly listeners = new Map<string, Set<Handler>>()
  private readonly pages = new Map<DesktopWindow, OpenPage>()
  private readonly arrivals = new Map<string, (response: ServerResponse) => void>()
  private readonly sockets = new WebSocketServer({
    noServer: true,
    perMessageDeflate: false,
    maxPayload: 0,
    // The page offers the protocol's name and its secret in one header. Only the name is chosen,
    // so the secret is not sent back.
    handleProtocols: () => socketProtocol,
  })
  private server: { origin: string; release: Release } | null = null

  answer(channel: string, handler: Handler): Release {
    return register(this.answers, channel, handler)
  }

  answerSync(channel: string, handler: Handler): Release {
    return register(this.syncAnswers, channel, handler)
  }

  listen(channel: string, listener: Handler): Release {
    const known = this.listeners.get(channel) ?? new Set()
    // Wrapped anew each time, so a function that is registered twice has two entries in the set
    // and each release takes away just its own.
    const entry: Handler = (...values) => listener(...values)
    this.listeners.set(channel, known.add(entry))
    return () => { known.delete(entry) }
  }

  get origin(): string {
    if (!this.server) throw new Error('The desktop has no page server yet')
    return this.server.origin
  }

  useServer(server: Server, origin: string): void {
    // The earlier server gets its own handlers back before another one is taken over.
    this.server?.release()
    // The server's own handlers go on serving everything but the channels' few addresses.
    const own = server.listeners('request') as ((request: IncomingMessage, response: ServerResponse) => void)[]
    // Taken off so that a request for the channels is not answered a second time by them;
    // onRequest calls them for the rest.
    server.removeAllListeners('request')
    const onRequest = (request: IncomingMessage, response: ServerResponse) => {
      if (this.serve(request, response)) return
      for (const listener of own) listener.call(server, request, response)
    }
    const onUpgrade = (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      if (request.url === socketPath) this.openSocket(request, socket, head)
      else socket.destroy()
    }
    server.on('request', onRequest)
    server.on('upgrade', onUpgrade)
    this.server = {
      origin,
      release: () => {
        server.off('request', onRequest)
        server.off('upgrade', onUpgrade)
        for (const listener of own) server.on('request', listener)
      },
    }
  }

  /**
   * An address for one window. The engine names the window after it, which is how it is found, and may ask for it again
   * when it loads the page once more.
   */
  expectArrival(serve: (response: ServerResponse) => void): { url: string; token: string; release: Release } {
    const token = randomBytes(16).toString('hex')
    this.arrivals.set(token, serve)
    return { url: this.origin + arrivalPath + token, token, release: () => { this.arrivals.delete(token) } }
  }

  /** Lets a window's page in. */
  admit(window: DesktopWindow, wishes: PageWishes): { secret: string; release: Release } {
    const page: OpenPage = {
      window, wishes, secret: randomBytes(32).toString('hex'), load: null, line: null, socket: null, events: [],
    }
    this.pages.set(window, page)
    return {
      secret: page.secret,
      release: () => {
        // Secrets are looked up among these pages, so from here on this one opens nothing, and
        // events sent to the window are dropped.
        this.pages.delete(window)
        page.line?.disconnect()
        page.socket?.terminate()
      },
    }
  }

  send(window: DesktopWindow, channel: string, values: unknown[]): void {
    const page = this.pages.get(window)
    if (!page) return
    // After a lost connection the line is still there but the socket is null; events then wait
    // with the page until the next greeting.
    if (page.line && page.socket) page.line.send(['event', channel, values] satisfies HostPacket)
    else page.events.push([channel, values])
  }

  /**
   * Registered handlers, listeners and arrival addresses stay; the server, the pages and their
   * sockets go.
   */
  close(): void {
    this.server?.release()
    this.server = null
    for (const { line, socket } of this.pages.values()) {
      line?.disconnect()
      socket?.terminate()
    }
    this.pages.clear()
    this.sockets.close()
  }

  /**
   * Tells whether the request was for the channels; with false the server's own handlers get it.
   */
  private serve(request: IncomingMessage, response: ServerResponse): boolean {
    const path = request.url ?? ''
    if (path === syncPath) {
      this.answerNow(request, response)
      return true
    }
    if (!path.startsWith(arrivalPath)) return false
    // The whole rest of the address is the key, so a token followed by a query is not found and
    // gives 404.
    const arrival = this.arrivals.get(path.slice(arrivalPath.length))
    if (arrival) arrival(response)
    else response.writeHead(404).end()
    return true
  }

  /** Only the page that was given the secret, and only from the page server's own origin. */
  private pageOf(request: IncomingMessage, secret: string | undefined): OpenPage | null {
    // A request without an Origin header is refused as well. The host is compared together with
    // its port, where the origin names one.
    if (!this.server || request.headers.origin !== this.server.origin || request.headers.host !== new URL(this.server.origin).host) return null
    const given = Buffer.from(secret ?? '')
    for (const page of this.pages.values()) {
      const own = Buffer.from(page.secret)
      // The lengths are compared first because timingSafeEqual throws when they differ. A missing
      // secret becomes an empty buffer and so matches no page.
      if (given.length === own.length && timingSafeEqual(given, own)) return page
    }
    return null
  }

  private openSocket(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    // The header reads "name, secret". It carries the secret because a page cannot set headers of
    // its own on a WebSocket.
    const [protocol, secret] = (request.headers['sec-websocket-protocol'] ?? '').split(',').map((text) => text.trim())
    const page = protocol === socketProtocol ? this.pageOf(request, secret) : null
    if (!page) {
      // Written by hand, since an upgrade comes with the bare connection and no response object.
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
      return
    }
    this.sockets.handleUpgrade(request, socket, head, (webSocket) => this.greet(page, webSocket))
  }

  /**
   * The page's earlier socket stays in use until the new one has sent its first message.
   */
  private greet(page: OpenPage, socket: WebSocket): void {
    // Without a listener an error event would be thrown and could end the host. What has to be
    // done follows in the close handler.
    socket.on('error', () => {})
    socket.once('message', (data) => {
      const hello = JSON.parse(String(data)) as Hello
      page.socket?.terminate()
      page.line?.disconnect()
      // A first greeting with load "a" makes a line, a second one with "a" keeps it with its
      // count, and one with "b" starts afresh.
      if (page.load !== hello.load || !page.line) {
        page.load = hello.load
        // Answers go back on the line that asked, so a late one is not sent on the line of a page
        // that has loaded anew meanwhile.
        const line: Line = new Line((packet) => this.handle(page, line, packet as PagePacket))
        page.line = line
      }
      const { line } = page
      page.socket = socket
      // Sent before the line is connected, so that the page gets the greeting ahead of the line's
      // packets. Each side thus learns the other's count.
      socket.send(JSON.stringify({ load: hello.load, count: line.count } satisfies Hello))
      line.connect(socket, hello.count)
      socket.on('message', (message, isBinary) => line.take(isBinary ? message as Buffer : String(message)))
      socket.on('close', () => {
        // A replaced socket closes after its successor is in place, and must not disconnect the
        // line that the successor uses.
        if (page.socket !== socket) return
        page.socket = null
        line.disconnect()
      })
      // The queue is emptied before sending. Should an event be queued again, it waits for the
      // next greeting instead of prolonging this loop.
      for (const [channel, values] of page.events.splice(0)) this.send(page.window, channel, values)
    })
  }

  private handle(page: OpenPage, line: Line, packet: PagePacket): void {
    switch (packet[0]) {
      case 'ask': {
        const [, id, channel, args] = packet
        // The catch comes after the then, so an error thrown while the answer is being sent also
        // becomes a refusal.
        void this.respond(page, channel, args).then(
          (value) => line.send(['answer', id, value] satisfies HostPacket),
        ).catch((error) => line.send(['refuse', id, errorText(error)] satisfies HostPacket))
        return
      }
      case 'tell': {
        const [, channel, args] = packet
        for (const listener of [...(this.listeners.get(channel) ?? [])]) {
          // Nobody waits for an answer to "tell", so an error is logged here and the remaining
          // listeners still get their turn.
          try {
            listener(page.window, ...args)
          } catch (error) {
            console.error(`[pages] "${channel}":`, error)
          }
        }
        return
      }
      case 'drag': return page.wishes.drag(packet[1], packet[2], packet[3])
      // An empty list of shapes stands for no outline and is passed on as null.
      case 'outline': return page.wishes.setOutline(packet[1].length > 0 ? packet[1] : null)
      case 'leave': return page.wishes.leave(packet[1])
      case 'edit-menu': return page.wishes.offerEditing({ x: packet[1], y: packet[2] }, packet[3])
    }
  }

  /**
   * Being async, it turns a missing handler or one that throws into a rejection, which the caller
   * sends as a refusal.
   */
  private async respond(page: OpenPage, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.answers.get(channel)
    if (!handler) throw new Error(`The host does not answer "${channel}"`)
    return handler(page.window, ...args)
  }

  private answerNow(request: IncomingMessage, response: ServerResponse): void {
    const page = this.pageOf(request, request.headers[secretHeader] as string | undefined)
    if (request.method !== 'POST' || !page) {
      response.writeHead(403).end()
      return
    }
    const pieces: Buffer[] = []
    request.on('data', (piece: Buffer) => pieces.push(piece))
    request.on('end', () => {
      let status = 200
      let text: string
      try {
        const [channel, ...args] = unpackText(Buffer.concat(pieces).toString('utf8')) as [string, ...unknown[]]
        const handler = this.syncAnswers.get(channel)
        if (!handler) throw new Error(`The host does not answer "${channel}"`)
        // The value is packed at once without awaiting it, so a handler for these calls has to
        // return its result directly, not a promise.
        text = packText(handler(page.window, ...args))
      } catch (error) {
        // Covers an unreadable body, an unknown channel, a failing handler and a value that cannot
        // be packed. The head is written only afterwards, when the status is settled.
        status = 500
        text = errorText(error)
      }
      response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }).end(text)
    })
  }
}

function register(handlers: Map<string, Handler>, channel: string, handler: Handler): Release {
  // One handler for each channel: a second is refused until the first has been released.
  if (handlers.has(channel)) throw new Error(`"${channel}" is answered already`)
  handlers.set(channel, handler)
  // Compares first, so that a late release does not remove the handler that has since taken the
  // channel.
  return () => { if (handlers.get(channel) === handler) handlers.delete(channel) }
}
