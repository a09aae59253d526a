// The feed: a small file for each system that names the newest release and carries its signature.

import * as z from 'zod/mini'
import { errorText } from '../../bridge/error-text'
import { readBody } from '../read-body'

const ANSWER_LIMIT_MS = 20_000
const MOST_BYTES = 1024 ** 2

/** Also a folder's name. */
const releaseVersion = z.string().check(z.regex(/^\d{1,6}\.\d{1,6}\.\d{1,6}$/))

const feed = z.object({
  version: releaseVersion,
  /** Beside the feed, or a whole address. */
  archive: z.string(),
  size: z.int().check(z.positive()),
  /** Of the archive's SHA-512, in base64. */
  signature: z.string(),
})

export interface OfferedRelease {
  version: string
  url: string
  size: number
  signature: Uint8Array
}

export const feedName = `latest-${process.platform}-${process.arch}.json`

export async function readFeed(address: string): Promise<OfferedRelease> {
  const url = new URL(feedName, `${address.replace(/\/+$/, '')}/`)
  let text: string | undefined
  try {
    const answer = await fetch(url, { headers: { 'cache-control': 'no-cache' }, signal: AbortSignal.timeout(ANSWER_LIMIT_MS) })
    if (!answer.ok) throw new Error(`The update server answered ${answer.status}. Try again later.`)
    text = (await readBody(answer, MOST_BYTES))?.toString()
  } catch (error) {
    throw connectionError(error)
  }
  try {
    const { version, archive, size, signature } = z.parse(feed, JSON.parse(text ?? ''))
    return { version, url: new URL(archive, url).href, size, signature: Buffer.from(signature, 'base64') }
  } catch (error) {
    throw new Error('The update server offers nothing that this version of Tavrix understands. Try again later.', { cause: error })
  }
}

/** `fetch` says of each failure of the network only that it failed. */
export function connectionError(error: unknown): Error {
  if (error instanceof TypeError || ['TimeoutError', 'AbortError'].includes((error as Error).name)) {
    return new Error('The update server could not be reached. Check the connection, then try again.', { cause: error })
  }
  return error instanceof Error ? error : new Error(errorText(error))
}

export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map((text) => text.split('.').map(Number))
  const place = one.findIndex((number, index) => number !== other[index])
  return place >= 0 && one[place] > other[place]
}
