// The browser extensions that are connected now, one for each profile.

import { createHash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { resolve } from 'node:path'
import { WebSocket } from 'ws'
import type { ConnectedBrowserExtension } from '../../bridge/records'
import { appendDebugLog } from '../debug-log'
import { APP_ROOT, DEV_SERVER_MODE } from '../storage/folders'
import type { ToExtension } from './bridge-message'
import { getBrowserExtensionDir, readDiskBuildId } from './browser-extension-folder'

export interface ExtensionConnection {
  readonly socket: WebSocket
  /** Until the extension has introduced itself. */
  extensionId: string | null
  buildId: string | null
  profileEmail: string | null
  tester: string | null
}

/** Of the build in the browser's store. */
const STORE_EXTENSION_ID = 'kadbjnnoonichjncmgoboiamkppbpekb'

/** In the order in which they came. */
const connections = new Set<ExtensionConnection>()

export function addConnection(connection: ExtensionConnection): void {
  connections.add(connection)
}

export function removeConnection(connection: ExtensionConnection): void {
  connections.delete(connection)
}

const openConnections = () => [...connections].filter(({ socket }) => socket.readyState === WebSocket.OPEN)
export const countConnections = () => openConnections().length

export function sendToSocket(socket: WebSocket, message: ToExtension): void {
  // One that closes meanwhile has nothing to do with the message.
  if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message), () => {})
}

export function broadcastToExtensions(message: ToExtension): void {
  for (const { socket } of connections) sendToSocket(socket, message)
}

/** The name that the browser gives to an extension which it loads from a folder. */
export function extensionIdForPath(path: string): string {
  const digits = createHash('sha256').update(path).digest('hex').slice(0, 32)
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + parseInt(digit, 16)))
}

/** The browser may have been given the folder's own path or one through a link. */
async function idsOf(folder: string): Promise<string[]> {
  return [folder, await realpath(folder).catch(() => folder)].map(extensionIdForPath)
}

export async function listConnectedExtensions(): Promise<ConnectedBrowserExtension[]> {
  const downloaded = await idsOf(await getBrowserExtensionDir())
  const built = DEV_SERVER_MODE ? await idsOf(resolve(APP_ROOT, '..', '..', 'packages', 'extension', 'dist')) : []
  const kindOf = (id: string): ConnectedBrowserExtension['kind'] => {
    if (id === STORE_EXTENSION_ID) return 'store'
    if (downloaded.includes(id)) return 'downloads'
    return built.includes(id) ? 'dev' : 'unpacked'
  }
  return openConnections().map(({ extensionId, buildId, profileEmail, tester }) => ({
    extensionId: extensionId ?? 'unknown',
    buildId: buildId ?? 'unknown',
    profileEmail,
    kind: kindOf(extensionId ?? 'unknown'),
    tester,
  }))
}

/** An extension that runs from the downloaded folder goes on with its old code until it is told that there is newer. */
export async function requestExtensionReload({ socket, extensionId, buildId }: ExtensionConnection): Promise<void> {
  const folder = await realpath(await getBrowserExtensionDir()).catch(() => null)
  const onDisk = folder && await readDiskBuildId(folder)
  if (!onDisk || !buildId || buildId === onDisk || extensionId !== extensionIdForPath(folder)) return
  appendDebugLog('rec', `Extension runs ${buildId}, disk has ${onDisk} — asking it to reload`)
  sendToSocket(socket, { type: 'extension:reload', buildId: onDisk })
}

export async function requestExtensionReloads(): Promise<void> {
  await Promise.all([...connections].map(requestExtensionReload))
}
