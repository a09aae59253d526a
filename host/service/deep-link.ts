// Links of the application's own scheme. Each brings a sign-in, and any web page can open one: only the answer to a sign-in that
// the user has just begun here is taken without a question.

import { wrenlowOperations } from '../../bridge/operations'
import type { ServiceAnswer } from '../../bridge/service-records'
import type { DesktopWindow, MessageBox } from '../../desktop/desktop'
import { errorText } from '../../bridge/error-text'
import { send } from '../bridge'
import { appendDebugLog } from '../debug-log'
import { SERVICE_API_URL } from '../release'
import { getDesktop } from '../running-desktop'
import { getEditorWindow, getHomeWindow } from '../windows/window-registry'
import { revealWindow } from '../windows/windows'
import { NO_SERVICE } from './service-call'
import { checkServiceToken, fetchServiceUser, fetchTesterSessionInfo, isTesterSessionEnded } from './service-client'
import { signOwnerIn, signTesterIn } from './sign-in'
import { loadServiceAuth } from './stored-sign-ins'

export const LINK_SCHEME = 'tavrix'

/** The first link of the application's own scheme among a start's arguments. */
export const findLink = (args: string[]) => args.find((arg) => arg.startsWith(`${LINK_SCHEME}://`)) ?? null

/** As long as signing in by a web page may take. */
const SIGN_IN_OPEN_MS = 5 * 60_000
let signInOpenUntil = 0
let signInAskedFrom: DesktopWindow | null = null

/** Links may come without end: of their boxes one is open at a time. */
let isBoxOpen = false

/** Whether a link has nothing to wait for: it would bring another box, and no sign-in that was begun here is under way. */
export const isLinkDropped = () => isBoxOpen && Date.now() >= signInOpenUntil

/** Null for a box that stays away because another is open. */
async function oneAtATime<Answer>(showBox: () => Promise<Answer>): Promise<Answer | null> {
  if (isBoxOpen) return null
  isBoxOpen = true
  try {
    return await showBox()
  } finally {
    isBoxOpen = false
  }
}

/** The service's page answers with a link. What goes wrong is shown over the window that asked. */
export function openSignInPage(parent: DesktopWindow): ServiceAnswer {
  if (!SERVICE_API_URL) {
    void tell({ parent, message: 'Tavrix cannot sign in to Wrenlow.', detail: NO_SERVICE })
    return { ok: false, error: NO_SERVICE }
  }
  const address = `${SERVICE_API_URL}/api/auth/tavrix?redirect=${encodeURIComponent(`${LINK_SCHEME}://auth`)}`
  signInOpenUntil = Date.now() + SIGN_IN_OPEN_MS
  signInAskedFrom = parent
  getDesktop().system.openUrl(address).catch((error) =>
    tell({ parent, message: 'Your browser could not be opened.', detail: `${errorText(error)}\n\nTo sign in, open this page yourself:\n${address}` }))
  return { ok: true }
}

export async function handleDeepLink(link: string): Promise<void> {
  if (isLinkDropped()) return
  // Never its query: that holds secrets.
  appendDebugLog('rec', `Link received: ${link.split(/[?#]/)[0]}`)
  let url: URL
  try {
    url = new URL(link)
  } catch (error) {
    console.error('[Corvane] Deep link parse failed:', errorText(error))
    return
  }
  const query = url.searchParams
  if (url.hostname === 'tester-auth') {
    const sessionId = query.get('sessionId')
    if (sessionId) await takeTesterLink(sessionId)
    return
  }
  const [token, userId] = [query.get('token'), query.get('userId')]
  if (token && userId) await takeOwnerLink(token, userId)
}

async function takeOwnerLink(token: string, userId: string): Promise<void> {
  const isAwaited = Date.now() < signInOpenUntil
  if (!SERVICE_API_URL) return tellOfLink({ message: 'Tavrix cannot sign in to Wrenlow.', detail: NO_SERVICE })
  const user = await fetchServiceUser(token)
  if (!user && await checkServiceToken(token) === 'expired') {
    appendDebugLog('rec', 'auth: sign-in link rejected (the service does not take its token)')
    return tellOfLink({ message: 'That sign-in link is no longer valid.', detail: 'Sign in to Wrenlow again.' })
  }
  const name = user?.name || 'Wrenlow User'
  if (!isAwaited && !await isWanted(name, await describeOwnerLink())) {
    appendDebugLog('rec', 'auth: sign-in link declined by user')
    return
  }
  signInOpenUntil = 0
  await signOwnerIn({ token, userId, name })
  // The link has brought Home to the front; what the user wanted to sign in for may wait in the editor.
  if (isAwaited) revealWindow(signInAskedFrom)
  console.log('[Corvane] Logged in:', name)
}

async function describeOwnerLink(): Promise<string> {
  const present = await loadServiceAuth()
  const instead = present ? `You are signed in as ${present.name} now.\n\n` : ''
  return `${instead}The steps of your recordings will be sent to this account.\n\nOnly continue if you just signed in to Wrenlow yourself.`
}

async function takeTesterLink(sessionId: string): Promise<void> {
  if (!SERVICE_API_URL) return tellOfLink({ message: 'Tavrix cannot sign in to Wrenlow.', detail: NO_SERVICE })
  const session = await fetchTesterSessionInfo(sessionId)
  if (!session) {
    if (!await isTesterSessionEnded(sessionId)) {
      return tellOfLink({ message: 'Wrenlow cannot be reached.', detail: 'Check your connection, then open your QA link again.' })
    }
    appendDebugLog('rec', 'report: tester-auth link rejected (unknown/ended session)')
    return tellOfLink({ message: 'That sign-in link is no longer valid.', detail: 'Reopen your QA link and press “Open in Tavrix” again.' })
  }
  const { testerName: name, testerEmail: email, repos } = session
  const places = repos.map(({ fullName }) => fullName).join('\n') || '(none yet)'
  const detail = `${email && `${email}\n\n`}Bug reports you file from Tavrix — with a screenshot of the Tavrix window — will be sent under this name, to:\n${places}\n\n`
    + 'Only continue if you just pressed “Open in Tavrix” yourself.'
  if (!await isWanted(name, detail)) {
    appendDebugLog('rec', 'report: tester-auth link declined by user')
    return
  }
  await signTesterIn({ sessionId, name, email })
  appendDebugLog('rec', `report: tester signed in (${name})`)
  const window = getHomeWindow() ?? getDesktop().windows()[0] ?? null
  revealWindow(window)
  send(window, wrenlowOperations.onReporterChanged, { name, isTester: true })
}

const frontWindow = () => getHomeWindow() ?? getEditorWindow()

async function isWanted(name: string, detail: string): Promise<boolean> {
  const answer = await oneAtATime(() => getDesktop().dialogs.message({
    parent: frontWindow(), kind: 'question', message: `Sign in to Tavrix as ${name}?`, detail, buttons: ['Cancel', `Sign in as ${name}`], defaultButton: 0, cancelButton: 0,
  }))
  return answer === 1
}

async function tell(box: Pick<MessageBox, 'parent' | 'message' | 'detail'>): Promise<void> {
  await getDesktop().dialogs.message({ parent: frontWindow(), kind: 'error', buttons: ['OK'], ...box })
}

async function tellOfLink(box: Pick<MessageBox, 'message' | 'detail'>): Promise<void> {
  await oneAtATime(() => tell(box))
}
