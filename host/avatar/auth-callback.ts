// Where the browser comes back to after the sign-in to the avatar service. Listens only as long as one is under way.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { whyOutside } from '../local-door'

const AVATAR_AUTH_CALLBACK_PORT = Number(process.env.TAVRIX_AVATAR_AUTH_PORT) || 7339
export const AVATAR_AUTH_CALLBACK_URL = `http://127.0.0.1:${AVATAR_AUTH_CALLBACK_PORT}/callback`

const LONGEST_WAIT_MS = 5 * 60_000

const page = (heading: string) => `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>Tavrix</title>
<style>body { font: 16px system-ui, sans-serif; margin: 20vh auto; text-align: center; color-scheme: light dark }</style>
<h1>${heading}</h1><p>You can close this tab and return to Tavrix.</p></html>`

/** The code for the sign-in that carries `state`, which `open` begins as soon as the browser can come back. Rejects when the user refuses, takes too long, or `signal` ends the wait. */
export function waitForAvatarAuthCode(state: string, open: () => void, signal: AbortSignal): Promise<string> {
  return new Promise<string>((resolve, reject) => {
    const answer = async (request: IncomingMessage, response: ServerResponse) => {
      const { pathname, searchParams: query } = new URL(request.url ?? '/', AVATAR_AUTH_CALLBACK_URL)
      // Any web page can send the browser here, and other users see `state` in the address that the browser is started with.
      if (pathname !== '/callback' || query.get('state') !== state || await whyOutside(request)) return void response.writeHead(404).end()
      const code = query.get('code')
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', connection: 'close' })
      response.end(page(code ? 'HeyGen connected ✓' : 'Authorization failed'), () => {
        if (code) end(() => resolve(code))
        else end(() => reject(new Error(query.get('error') || 'No authorization code in callback')))
      })
    }
    const server = createServer((request, response) => void answer(request, response).catch(() => response.destroy()))
    const end = (settle: () => void) => {
      clearTimeout(limit)
      signal.removeEventListener('abort', stop)
      server.close()
      server.closeIdleConnections()
      settle()
    }
    const stop = () => end(() => reject(signal.reason))
    const limit = setTimeout(() => end(() => reject(new Error('Nobody signed in to HeyGen within five minutes. Connect again when you are ready.'))), LONGEST_WAIT_MS)
    signal.addEventListener('abort', stop)
    server.on('error', (error: NodeJS.ErrnoException) => end(() => reject(
      error.code === 'EADDRINUSE' ? new Error(`Another program uses port ${AVATAR_AUTH_CALLBACK_PORT}, which the sign-in needs. Close it, then connect again.`) : error,
    )))
    server.listen(AVATAR_AUTH_CALLBACK_PORT, '127.0.0.1', open)
  })
}
