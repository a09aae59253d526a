// Accounts by OAuth: clients register themselves, the user allows them in the browser, and a code is good for one set of tokens.

import { createHash, randomUUID } from 'node:crypto'
import type { Answer, Routes, ServiceRequest } from '../stand-in-service'

const json = (record: unknown): Answer => ({ content: JSON.stringify(record), headers: { 'content-type': 'application/json' } })

/**
 * The steps build on each other: registering stores the redirect addresses, the page checks them
 * and hands out a code, and the code with its proof becomes a token that `isSignedIn` accepts.
 */
export class SignIns {
  /** Taking one away ends that sign-in. */
  readonly tokens = new Set<string>()
  /**
   * The redirect addresses that each client registered, by client id.
   */
  private readonly clients = new Map<string, string[]>()
  /**
   * The challenge that belongs to each code not yet exchanged.
   */
  private readonly challenges = new Map<string, string>()

  constructor(private readonly address: () => string) {}

  isSignedIn({ headers }: ServiceRequest): boolean {
    return this.tokens.has(headers.authorization?.replace(/^Bearer /, '') ?? '')
  }

  readonly routes: Routes = {
    'GET /.well-known/oauth-authorization-server': () => json({
      issuer: this.address(),
      authorization_endpoint: `${this.address()}/oauth/authorize`,
      token_endpoint: `${this.address()}/oauth/token`,
      registration_endpoint: `${this.address()}/oauth/register`,
      response_types_supported: ['code'],
      code_challenge_methods_supported: ['S256'],
      token_endpoint_auth_methods_supported: ['none'],
    }),
    'POST /oauth/register': ({ body }) => {
      const client = { client_id: randomUUID(), ...(body as { redirect_uris: string[] }) }
      this.clients.set(client.client_id, client.redirect_uris)
      return json(client)
    },
    // The page that the user sees in the browser.
    'GET /oauth/authorize': ({ query }) => {
      const redirect = query.get('redirect_uri') ?? ''
      // The address must equal a registered one exactly, so a code goes only where the client said
      // it would.
      if (!this.clients.get(query.get('client_id') ?? '')?.includes(redirect)) return { status: 400, error: 'Unknown client' }
      const code = randomUUID()
      this.challenges.set(code, query.get('code_challenge') ?? '')
      // `state` goes back unchanged, so that the client can match the answer to its request.
      const link = `${redirect}?${new URLSearchParams({ code, state: query.get('state') ?? '' })}`
      return {
        content: `<!doctype html><meta charset="utf-8"><title>Sign in</title><p>This stands in for the avatar service.</p><p><a href="${link.replaceAll('&', '&amp;')}">Let Tavrix use your credits</a></p>`,
        headers: { 'content-type': 'text/html' },
      }
    },
    'POST /oauth/token': ({ body }) => {
      const form = new URLSearchParams(String(body))
      const code = form.get('code') ?? ''
      // PKCE with S256: the client sent this hash as the challenge earlier and now shows the
      // verifier it was made from.
      const proof = createHash('sha256').update(form.get('code_verifier') ?? '').digest('base64url')
      // An unknown code has no challenge, and undefined never equals a hash, so it is refused by
      // the same comparison.
      if (form.get('grant_type') !== 'authorization_code' || this.challenges.get(code) !== proof) return { status: 400, error: 'invalid_grant' }
      // Comes after the check, so a wrong verifier does not use the code up, while a second
      // exchange finds nothing.
      this.challenges.delete(code)
      const token = randomUUID()
      this.tokens.add(token)
      return json({ access_token: token, token_type: 'Bearer' })
    },
  }
}
