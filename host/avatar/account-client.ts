// The avatar service by the user's own account: the Model Context Protocol, signed in once in the browser.

import { basename } from 'node:path'
import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { ErrorCode, McpError } from '@modelcontextprotocol/sdk/types.js'
import * as z from 'zod/mini'
import { readFile } from '../storage/answering-files'
import type { AvatarAccountAnswer, AvatarJobRequest, AvatarResult } from '../../bridge/avatar-records'
import { errorText } from '../../bridge/error-text'
import { getDesktop } from '../running-desktop'
import { waitForAvatarAuthCode } from './auth-callback'
import { takeFinishedClip, type Tell } from './avatar-clips'
import { avatarUploadContentType, callAvatarService, isPassing, MCP_URL, NoAnswer, NotLetIn, orNoAnswer, UPLOAD_MS } from './avatar-service'
import { AvatarOAuthProvider, forgetAvatarAuth } from './oauth-provider'
import type { ClipOrder } from './ordered-clips'

/**
 * Speaks to the avatar service through one protocol client, kept in `connection` and shared by all
 * calls. `connectAvatarMcp` hands it out or opens it with the stored sign-in, and goes through the
 * browser only where the caller allows it. `callTool` drops the connection on any failure, so the
 * next call opens a fresh one. Making a clip uploads the narration, orders the video and has the
 * order kept before the waiting starts, so that `takeClipOfAccount` can also fetch it later from
 * the order alone.
 */
interface Connection {
  client: Client
  provider: AvatarOAuthProvider
}

let connection: Connection | null = null
/** The sign-in that waits for the browser. */
let waiting: AbortController | null = null

const signedOut = () => new NotLetIn('You are not signed in to HeyGen any more. Connect your account again.')

/** What the protocol's client fails with when the service is slow or busy, or has forgotten the connection (404). */
function plainCause(error: unknown): unknown {
  const { RequestTimeout, ConnectionClosed } = ErrorCode
  // What becomes `NoAnswer` here is survivable: `takeFinishedClip` asks again after it, up to its
  // limit of misses in a row. A 404 fits in because `callTool` has let go of the connection by
  // then, and the next question opens a new one.
  const passes = error instanceof McpError ? error.code === RequestTimeout || error.code === ConnectionClosed
    : error instanceof StreamableHTTPError && error.code !== undefined && (error.code === 404 || isPassing(error.code))
  return passes ? new NoAnswer(error) : orNoAnswer(error)
}

/** @param mayAskUser without it, a sign-in that no longer holds is a failure, and no browser opens */
async function connectAvatarMcp({ mayAskUser }: { mayAskUser: boolean }): Promise<Client> {
  // Handed out without checking that the sign-in still holds. If it does not, the next `callTool`
  // finds out and lets it go.
  if (connection) return connection.client
  const provider = await AvatarOAuthProvider.load()
  // Whoever asks anew has lost the browser's page of the time before.
  if (mayAskUser) waiting?.abort(new Error('The sign-in has begun anew.'))
  // Held on to because `finishAuth` below has to redeem the code on the transport that was
  // refused.
  const first = openTransport(provider)
  try {
    // The `await` is needed: without it a refusal would pass by the `catch`, and no sign-in would
    // begin.
    return await open(provider, first)
  } catch (error) {
    if (!(error instanceof UnauthorizedError)) throw plainCause(error)
    if (!mayAskUser) throw signedOut()
  }
  const wait = new AbortController()
  waiting = wait
  // Nobody waits for the browser itself: it may be back with the code before the system says that it has started.
  const openBrowser = () => void getDesktop().system.openUrl(provider.signInAddress!).catch((cause) =>
    wait.abort(new Error('No browser could be opened for the sign-in. Choose a default browser in your system’s settings, then connect again.', { cause })))
  try {
    // `openBrowser` is called once the callback server listens. The wait ends early if the account
    // is disconnected, a newer sign-in begins or no browser opens.
    await first.finishAuth(await waitForAvatarAuthCode(provider.expectedState, openBrowser, wait.signal))
    // A transport can be started only once, and `first` is used up by the refused attempt.
    return await open(provider, openTransport(provider))
  } finally {
    // A newer sign-in may have put its own controller here already. Clearing that one would leave
    // nobody able to end it.
    if (waiting === wait) waiting = null
  }
}

const openTransport = (provider: AvatarOAuthProvider) => new StreamableHTTPClientTransport(new URL(MCP_URL), { authProvider: provider })

async function open(provider: AvatarOAuthProvider, transport: StreamableHTTPClientTransport): Promise<Client> {
  const client = new Client({ name: 'tavrix', version: '1.0.0' }, { capabilities: {} })
  await client.connect(transport)
  // Reached only after a successful connect, so a refused client is never kept. The provider is
  // stored with it for `disconnectAvatarMcp` to end.
  connection = { client, provider }
  return client
}

async function letGo(): Promise<void> {
  const { client } = connection ?? {}
  // Cleared before the close is awaited, so a call that comes meanwhile opens its own connection
  // instead of getting the one that is closing.
  connection = null
  await client?.close().catch(() => {})
}

const toolResult = z.object({
  content: z.array(z.object({ type: z.string(), text: z.optional(z.string()) })),
  isError: z.optional(z.boolean()),
})

async function callTool<Data>(client: Client, name: string, args: Record<string, unknown>, answer: z.ZodMiniType<Data>): Promise<Data> {
  try {
    const { content, isError } = z.parse(toolResult, await client.callTool({ name, arguments: args }))
    // Only the first item counts. If it is missing or no text, '{}' stands in: it parses, and the
    // caller then finds the id it needs undefined.
    const text = content[0]?.type === 'text' ? content[0].text ?? '{}' : '{}'
    // Thrown inside the `try`, so an error told by the tool itself also costs the connection, as
    // does text that is no JSON.
    if (isError) throw new Error(text)
    return z.parse(answer, JSON.parse(text))
  } catch (error) {
    // The next call connects anew.
    await letGo()
    throw error instanceof UnauthorizedError ? signedOut() : plainCause(error)
  }
}

/**
 * A field of the wrong type reads as undefined instead of failing the whole answer: a `video_url`
 * of null is simply not there yet.
 */
const text = z.catch(z.optional(z.string()), undefined)
const anything = z.unknown()
const uploadStart = z.object({ asset_id: text, assetId: text, upload_url: text, uploadUrl: text })
const videoStart = z.object({ video_id: text, videoId: text })
const video = z.object({ status: text, video_url: text, videoUrl: text })
/**
 * Each level catches for itself. If `remaining` came as "12" instead of 12, only the credits would
 * be lost, and email and plan would still be shown.
 */
const user = z.object({
  email: text,
  subscription: z.catch(z.optional(z.object({
    plan: text,
    credits: z.catch(z.optional(z.object({ premium_credits: z.catch(z.optional(z.object({ remaining: z.optional(z.number()) })), undefined) })), undefined),
  })), undefined),
})

/** Who is signed in. Only `mayAskUser` may open the browser for it. */
export async function readAvatarAccount(options: { mayAskUser: boolean }): Promise<AvatarAccountAnswer> {
  try {
    const { email, subscription } = await callTool(await connectAvatarMcp(options), 'get_current_user', {}, user)
    return { ok: true, email, plan: subscription?.plan, creditsRemaining: subscription?.credits?.premium_credits?.remaining }
  } catch (error) {
    // Both kinds mean signed out: `callTool` turns a refusal into `NotLetIn`, but one straight
    // after the browser's sign-in arrives as `UnauthorizedError`.
    return { ok: false, error: errorText(error), ...((error instanceof NotLetIn || error instanceof UnauthorizedError) && { reason: 'signed-out' }) }
  }
}

export async function disconnectAvatarMcp(): Promise<void> {
  waiting?.abort(new Error('The account was disconnected.'))
  // Has to come before `letGo`, which clears `connection` and with it the way to the provider.
  connection?.provider.end()
  await letGo()
  await forgetAvatarAuth()
}

export async function generateAvatarViaMcp(
  lookId: string, { audioPath, transparent = false }: AvatarJobRequest, tell: Tell, keep: (order: ClipOrder) => Promise<void>,
): Promise<AvatarResult> {
  // Read before connecting, so a missing file asks nothing of the service.
  const audio = await readFile(audioPath).catch(() => null)
  if (!audio) return { ok: false, error: 'Narration audio not found — generate narration first' }
  const client = await connectAvatarMcp({ mayAskUser: false })

  tell('Uploading narration…')
  const contentType = avatarUploadContentType(audioPath)
  const upload = await callTool(client, 'create_asset_upload', { filename: basename(audioPath), contentType, sizeBytes: audio.length }, uploadStart)
  const [assetId, uploadUrl] = [upload.asset_id ?? upload.assetId, upload.upload_url ?? upload.uploadUrl]
  if (!assetId || !uploadUrl) return { ok: false, error: 'Asset upload init failed' }
  // Goes straight to the upload address, not through the protocol, with the same content type as
  // announced above.
  const put = await callAvatarService(uploadUrl, { method: 'PUT', headers: { 'content-type': contentType }, body: audio, limitMs: UPLOAD_MS })
  if (!put.ok) return { ok: false, error: `Audio PUT ${put.status}` }
  await callTool(client, 'complete_asset_upload', { assetId }, anything)

  tell('Starting avatar…')
  // Agrees with the file that `takeFinishedClip` writes: 'as-it-comes' is stored as webm, 'no' as
  // mp4. Neither has a background cut out here.
  const outputFormat = transparent ? 'webm' : 'mp4'
  const started = await callTool(client, 'create_video_from_avatar', { avatarId: lookId, audioAssetId: assetId, aspectRatio: '9:16', outputFormat }, videoStart)
  const videoId = started.video_id ?? started.videoId
  if (!videoId) return { ok: false, error: 'Video creation returned no id' }
  const order: ClipOrder = { videoId, by: 'account', transparent: transparent ? 'as-it-comes' : 'no' }
  // Awaited before the first question about the clip: from here on it can be fetched even if the
  // application ends during the wait.
  await keep(order)
  return takeClipOfAccount(order, tell)
}

export function takeClipOfAccount(order: ClipOrder, tell: Tell): Promise<AvatarResult> {
  const { videoId } = order
  return takeFinishedClip({
    ...order, tell,
    askStatus: async () => {
      // Connects at every question, which costs nothing while the connection lasts and replaces it
      // after a miss. No browser opens in the middle of a wait.
      const { status = '', video_url: videoUrl, videoUrl: otherUrl } = await callTool(await connectAvatarMcp({ mayAskUser: false }), 'get_video', { videoId }, video)
      return {
        isDone: status === 'completed' || status === 'success', videoUrl: videoUrl ?? otherUrl,
        ...((status === 'failed' || status === 'error') && { failure: `HeyGen reported ${status}` }),
      }
    },
  })
}
