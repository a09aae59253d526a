// Owners, the testers whom they invite, and the sessions under which both report.

import { randomUUID } from 'node:crypto'
import type { Answer, Routes, ServiceRequest } from '../stand-in-service'

export interface Repo { id: string; fullName: string; aiAssistEnabled?: boolean }
export interface Owner { id: string; name: string; repos: Repo[] }
export interface Tester { testerName: string; testerEmail: string; tavrixEnabled: boolean; repos: Repo[] }

const unknownToken: Answer = { status: 401, error: 'This sign-in has expired.' }
const unknownSession: Answer = { status: 404, error: 'This session has ended.' }

const shop: Repo = { id: 'repo-shop', fullName: 'acme/shop', aiAssistEnabled: true }
/** Whoever reports may file there about Tavrix itself. */
export const tavrixRepo: Repo = { id: 'repo-tavrix', fullName: 'Wrenlow/Tavrix', aiAssistEnabled: true }
const docs: Repo = { id: 'repo-docs', fullName: 'acme/docs', aiAssistEnabled: false }

export class Accounts {
  /** By token. Taking one away ends that sign-in. */
  readonly owners = new Map<string, Owner>([['owner-token', { id: 'owner-1', name: 'Ada Park', repos: [shop, docs] }]])
  /** By the session in their link. */
  readonly testers = new Map<string, Tester>([
    ['tester-session', { testerName: 'Tom Quist', testerEmail: 'tom@example.com', tavrixEnabled: true, repos: [shop] }],
  ])
  /** Sessions of owners who report, with their owner. */
  private readonly reporting = new Map<string, Owner>()

  ownerOf({ headers }: ServiceRequest): Owner | undefined {
    return this.owners.get(headers.authorization?.replace(/^Bearer /, '') ?? '')
  }

  /** Whoever may use the AI: an owner, or a tester whose owner allows it. */
  mayUseAi(request: ServiceRequest): boolean {
    return Boolean(this.ownerOf(request) ?? this.testers.get(String(request.headers['x-extension-session']))?.tavrixEnabled)
  }

  /** Ends the sessions of owners who report, as the service does after a while. */
  endReporting(): void {
    this.reporting.clear()
  }

  /** The repositories of a session under which somebody reports. */
  reposOfSession(sessionId: string): Repo[] | undefined {
    const reporter = this.testers.get(sessionId) ?? this.reporting.get(sessionId)
    return reporter && [...reporter.repos, tavrixRepo]
  }

  readonly routes: Routes = {
    // The page that an owner sees in the browser.
    'GET /api/auth/tavrix': ({ query }) => {
      const [token, { id, name }] = [...this.owners][0]
      const link = `${query.get('redirect')}?${new URLSearchParams({ token, userId: id })}`
      return page(`<p>This stands in for Wrenlow.</p><p><a href="${escapeHtml(link)}">Sign in to Tavrix as ${escapeHtml(name)}</a></p>`)
    },

    'GET /api/v1/me': (request) => {
      const owner = this.ownerOf(request)
      return owner ? { data: { id: owner.id, name: owner.name } } : unknownToken
    },
    'GET /api/v1/repos': (request) => {
      const owner = this.ownerOf(request)
      return owner ? { data: { ownRepos: owner.repos.map(({ id, fullName }) => ({ id, fullName })) } } : unknownToken
    },
    'POST /api/v1/tavrix/session': (request) => {
      const owner = this.ownerOf(request)
      if (!owner) return unknownToken
      const sessionId = randomUUID()
      this.reporting.set(sessionId, owner)
      return { data: { sessionId, testerName: owner.name } }
    },

    'GET /api/v1/extension/session/:id': (_request, id) => {
      const tester = this.testers.get(id)
      return tester ? { data: tester } : unknownSession
    },
    'POST /api/v1/extension/session/:id/repo': (request, id) => {
      if (!this.ownerOf(request)) return unknownToken
      return this.testers.has(id) ? { data: {} } : unknownSession
    },
    'GET /api/v1/extension/repos': ({ query }) => {
      const repos = this.reposOfSession(query.get('sessionId') ?? '')
      return repos ? { data: repos } : unknownSession
    },
  }
}

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)
const page = (body: string): Answer =>
  ({ content: `<!doctype html><meta charset="utf-8"><title>Sign in</title>${body}`, headers: { 'content-type': 'text/html' } })
