// The door for the companion extension: a socket on this machine's own address.

import type { IncomingMessage } from 'node:http'
import { WebSocketServer, type WebSocket } from 'ws'
import { appApiOperations } from '../../bridge/operations'
import type { BridgeStatus } from '../../bridge/records'
import { appendDebugLog } from '../debug-log'
import { refreshBridgeOwner, useExtensionOwner } from '../service/bridge-owner'
import { fetchServiceUser, listOwnerRepos } from '../service/service-client'
import { whyOutside } from '../local-door'
import { broadcast } from '../windows/window-registry'
import { readMessage, type FromExtension } from './bridge-message'
import { addLiveEvent, greetExtension, setBridgeTester, takeUpload } from './capture-session'
import {
  addConnection, listConnectedExtensions, removeConnection, requestExtensionReload, sendToSocket, type ExtensionConnection,
} from './browser-extension-connections'

const askedPort = Number(process.env.CORVANE_PORT)
const BRIDGE_PORT = askedPort > 0 && askedPort < 65_536 ? askedPort : 7337
const MAX_RETRIES = 5
const RETRY_MS = 1000

let server: WebSocketServer | null = null
let retryTimer: NodeJS.Timeout | undefined
let status: BridgeStatus = { listening: false, failure: null }

export const getBridgeStatus = () => status

const tellPages = () => void listConnectedExtensions().then((list) => broadcast(appApiOperations.onExtensionsChanged, list))

function changeStatus(next: BridgeStatus): void {
  status = next
  tellPages()
}

/** Without it the application does everything else. */
export function startBridgeServer(retries = 0): void {
  if (server) return
  void refreshBridgeOwner()
  const started = new WebSocketServer({
    host: '127.0.0.1',
    port: BRIDGE_PORT,
    verifyClient: ({ req }, answer) => void whyOutside(req, isExtension).then((outside) => answer(!outside, 403)),
  })
  server = started
  started.on('connection', accept)
  started.on('listening', () => {
    console.log(`[Corvane] Listening on ws://127.0.0.1:${BRIDGE_PORT}`)
    changeStatus({ listening: true, failure: null })
  })
  started.on('error', (error: NodeJS.ErrnoException) => {
    server = null
    const isBusy = error.code === 'EADDRINUSE'
    if (isBusy && retries < MAX_RETRIES) {
      console.warn(`[Corvane] Port ${BRIDGE_PORT} busy, retry ${retries + 1}/${MAX_RETRIES} in 1s...`)
      retryTimer = setTimeout(() => startBridgeServer(retries + 1), RETRY_MS)
      return
    }
    console.error('[Corvane] Error:', error)
    const failure = isBusy
      ? `Another program uses port ${BRIDGE_PORT}, where the extension connects. Close it, then start Tavrix again.`
      : `Tavrix could not open port ${BRIDGE_PORT}, where the extension connects: ${error.message}`
    changeStatus({ listening: false, failure })
  })
}

export function stopBridgeServer(): void {
  clearTimeout(retryTimer)
  for (const socket of server?.clients ?? []) socket.terminate()
  server?.close()
  server = null
}

const isExtension = (origin: string) => /^[a-z-]+-extension:\/\//.test(origin)

function accept(socket: WebSocket, { url = '' }: IncomingMessage): void {
  const role = new URLSearchParams(url.split('?')[1]).get('role') ?? 'unknown'
  const connection: ExtensionConnection = { socket, extensionId: null, buildId: null, profileEmail: null, tester: null }
  appendDebugLog('rec', `WS client connected: ${role}`)
  console.log(`[Corvane] Connected: ${role}`)
  // What breaks a connection closes it too.
  socket.on('error', () => {})
  socket.on('close', () => {
    removeConnection(connection)
    console.log(`[Corvane] Disconnected: ${role}`)
    tellPages()
  })
  socket.on('message', (data, isBinary) => {
    const message = isBinary ? null : readMessage(String(data))
    if (message) receive(connection, message)
  })
  if (role !== 'chrome') return
  addConnection(connection)
  tellPages()
  const greeting = greetExtension()
  if (greeting) sendToSocket(socket, greeting)
}

function receive(connection: ExtensionConnection, message: FromExtension): void {
  const { socket } = connection
  switch (message.type) {
    case 'log':
      return appendDebugLog('ext', message.text)
    case 'event:live':
      return addLiveEvent(message.event)
    case 'events:upload': {
      const answer = takeUpload(message)
      if (answer) sendToSocket(socket, answer)
      return
    }
    case 'extension:hello':
      Object.assign(connection, { extensionId: message.extensionId, buildId: message.buildId ?? null, profileEmail: message.profileEmail ?? null })
      appendDebugLog('rec', `extension:hello ${message.extensionId} build ${message.buildId ?? 'unknown'}`)
      void requestExtensionReload(connection)
      return tellPages()
    case 'tester:identity':
      connection.tester = message.name
      setBridgeTester({ name: message.name, email: message.email, sessionId: message.sessionId })
      appendDebugLog('rec', `tester:identity — ${message.name}`)
      return tellPages()
    case 'tester:logout':
      connection.tester = null
      setBridgeTester(null)
      appendDebugLog('rec', 'tester:logout')
      return tellPages()
    case 'auth':
      return void signExtensionIn(socket, message.token)
  }
}

/** Whoever has signed in to the extension is the owner here too, until somebody signs in or out in the application. */
async function signExtensionIn(socket: WebSocket, token: string): Promise<void> {
  const user = await fetchServiceUser(token)
  if (!user) return sendToSocket(socket, { type: 'auth:fail', reason: 'Invalid token' })
  useExtensionOwner({ ...user, token })
  sendToSocket(socket, { type: 'auth:ok', userId: user.id, name: user.name })
  sendToSocket(socket, { type: 'repos', repos: await listOwnerRepos(token) })
}
