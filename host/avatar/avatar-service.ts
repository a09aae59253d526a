// Where the avatar service is, how it is asked, and the key for it.

import { extname, join } from 'node:path'
import { readFile } from '../storage/answering-files'

/** A service of one's own, such as the stand-in for development, has everything at one address. */
const ownAddress = process.env.TAVRIX_AVATAR_URL?.replace(/\/+$/, '')
export const API_URL = ownAddress ?? 'https://api.heygen.com'
export const UPLOAD_URL = ownAddress ?? 'https://upload.heygen.com'
export const MCP_URL = `${ownAddress ?? 'https://mcp.heygen.com'}/mcp/v1/`

export const QUICK_MS = 30_000
/** Narrations take some megabytes. */
export const UPLOAD_MS = 5 * 60_000

const keyLine = /^\s*HEYGEN_API_KEY\s*=(.*)/

/** From the environment, or from the file of a development set-up. */
export async function getAvatarApiKey(): Promise<string | null> {
  const given = process.env.HEYGEN_API_KEY?.trim()
  if (given) return given
  const file = join(process.env.APP_ROOT ?? process.cwd(), 'tts', '.env')
  const lines = (await readFile(file, 'utf8').catch(() => '')).split('\n')
  const keys = lines.map((line) => keyLine.exec(line)?.[1]!.trim().replace(/^["']/, '').replace(/["']$/, '').trim())
  return keys.find(Boolean) ?? null
}

/** Nothing is wrong with what was asked: it may be asked again. */
export class NoAnswer extends Error {
  constructor(cause?: unknown, message = 'HeyGen cannot be reached. Check your connection, then try again.') {
    super(message, { cause })
  }
}

/** Without a sign-in or key that holds; its text says how to get one. What the service has made waits until then. */
export class NotLetIn extends Error {}

/** A service that has too much to do, or fails for a moment, says nothing of what was asked. */
export const isPassing = (status: number) => status === 429 || status >= 500

export const refusal = (what: string, status: number): Error =>
  isPassing(status) ? new NoAnswer(undefined, `${what} ${status}`) : new Error(`${what} ${status}`)

/** `fetch` fails with one type only, whatever broke the connection. */
export const orNoAnswer = (error: unknown) => (error instanceof TypeError ? new NoAnswer(error) : error)

/** Rejects, with a sentence for the user, only when there is no answer. */
export async function callAvatarService(address: string, { limitMs = QUICK_MS, ...request }: RequestInit & { limitMs?: number } = {}): Promise<Response> {
  try {
    return await fetch(address, { ...request, signal: AbortSignal.timeout(limitMs) })
  } catch (cause) {
    throw new NoAnswer(cause)
  }
}

const soundTypes: Record<string, string> = { '.mp3': 'audio/mpeg', '.wav': 'audio/x-wav', '.m4a': 'audio/mp4' }
const pictureTypes: Record<string, string> = { '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.webp': 'image/webp' }

export const avatarUploadContentType = (path: string): string =>
  ({ ...soundTypes, ...pictureTypes })[extname(path).toLowerCase()] ?? 'application/octet-stream'
