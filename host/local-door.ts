// Who may come in at the ports that the host opens on this machine: every program here can reach them, those of other users too,
// and so can any web page through the browser.

import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { getDesktop } from './running-desktop'

/** With any port, as ports are forwarded. Under another name that leads here asks a web page that has given itself one. */
const ownHost = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/i

/** Looked up once for each connection: a film is read by hundreds of requests. */
const known = new WeakMap<Socket, Promise<boolean>>()

function isOfThisUser(socket: Socket): Promise<boolean> {
  const ask = async () => getDesktop().system.isOwnConnection(socket)
  const answer = known.get(socket) ?? ask().catch(() => {
    // Nobody could tell. The next request asks anew.
    known.delete(socket)
    return false
  })
  known.set(socket, answer)
  return answer
}

/** Why a request stays outside: it comes from a web page, or from another user. Null for one that may come in. */
export async function whyOutside(request: IncomingMessage, mayAsk: (origin: string) => boolean = () => false): Promise<'web page' | 'other user' | null> {
  const { host, origin } = request.headers
  if ((host !== undefined && !ownHost.test(host)) || (origin !== undefined && !mayAsk(origin))) return 'web page'
  return await isOfThisUser(request.socket) ? null : 'other user'
}

/** In place of what was asked for. */
export function answerText(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
}
