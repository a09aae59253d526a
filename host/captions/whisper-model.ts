// The speech model that the application loads for the user.

import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { isFile } from '../media/recording-files'
import { USER_DATA_DIR } from '../storage/folders'
import { writeWhole } from '../storage/json-file'

export const WHISPER_SMALL_MODEL_PATH = join(USER_DATA_DIR, 'whisper', 'ggml-small.bin')

/** Where a model lies, and by what it is told from everything else that an address may answer. */
export interface ModelSource {
  url: string
  /**
   * In lowercase hex, as it is compared with the digest character by character.
   */
  sha1: string
}

/**
 * The two belong together: with a new url and the old sha1, loadModel refuses what arrives.
 */
const smallModel: ModelSource = {
  url: 'https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-small.bin',
  sha1: '55356645c2b361a969dfd0ef2c5a50d530afd8d5',
}

/**
 * Counts the time without new data, not the whole download, so a slow but steady one may take far
 * longer.
 */
const IDLE_LIMIT_MS = 30_000
const MOST_REDIRECTS = 5

/**
 * Looks only for the file; its hash is compared while it is downloaded, not here.
 */
export const hasSmallModel = () => isFile(WHISPER_SMALL_MODEL_PATH)

/**
 * Set while a download runs and null otherwise; isSmallModelLoading reads it too.
 */
let download: Promise<void> | null = null
export const isSmallModelLoading = () => download !== null
const watchers = new Set<(percent: number) => void>()

/** One download at a time: whoever asks meanwhile, as an editor that was opened since, waits for the same one and hears how far it is. */
export function downloadSmallModel(onProgress: (percent: number) => void, source = smallModel): Promise<void> {
  watchers.add(onProgress)
  // While one runs, a second caller's source is ignored. After a failure everybody waiting gets
  // the same error, and the reset lets the next call begin anew.
  download ??= loadModel(source, WHISPER_SMALL_MODEL_PATH, (percent) => watchers.forEach((tell) => tell(percent))).finally(() => {
    download = null
    watchers.clear()
  })
  return download
}

/**
 * The hash is compared inside the callback, so a wrong file makes it reject before writeWhole
 * hears that the content is complete.
 */
const loadModel = ({ url, sha1 }: ModelSource, path: string, onProgress: (percent: number) => void) => writeWhole(path, async (arriving) => {
  if ((await downloadFile(url, arriving, onProgress)) === sha1) return
  throw new Error('What was downloaded is not the Whisper model. Please try again, or choose a model file.')
})

/** Answers the file's SHA-1. */
async function downloadFile(url: string, path: string, onProgress: (percent: number) => void): Promise<string> {
  const idle = new AbortController()
  const endIdle = () => idle.abort(new Error('Whisper model download timed out.'))
  // Runs from before the first request, so all redirects together share these 30 seconds until the
  // first chunk comes.
  let limit = setTimeout(endIdle, IDLE_LIMIT_MS)
  try {
    const response = await follow(url, idle.signal)
    // Without a stated length this is 0, and the only progress told is the final 100.
    const total = Number(response.headers.get('content-length')) || 0
    const hash = createHash('sha1')
    let received = 0
    let told = 0
    const counted = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        clearTimeout(limit)
        limit = setTimeout(endIdle, IDLE_LIMIT_MS)
        hash.update(chunk)
        received += chunk.length
        const percent = total > 0 ? Math.min(100, Math.round((received / total) * 100)) : 0
        // Tells rising whole percents only: of 1000 bytes, 254 give 25, 256 give 26, and 258 are
        // not told again.
        if (percent > told) onProgress((told = percent))
        done(null, chunk)
      },
    })
    // Settles once the file is written, so the digest below covers every chunk. The signal also
    // ends a transfer that has stalled midway.
    await pipeline(Readable.fromWeb(response.body as ReadableStream), counted, createWriteStream(path), { signal: idle.signal })
    if (told < 100) onProgress(100)
    return hash.digest('hex')
  } catch (error) {
    // After a timeout the streams fail with an abort error; the reason holds the message set in
    // endIdle.
    throw idle.signal.aborted ? idle.signal.reason : plainReason(error)
  } finally {
    clearTimeout(limit)
  }
}

/**
 * Follows redirects by hand to limit them: five are followed, so a sixth answer that redirects
 * again is an error.
 */
async function follow(url: string, signal: AbortSignal): Promise<Response> {
  for (let redirects = 0; ; redirects++) {
    const response = await fetch(url, { redirect: 'manual', signal })
    const location = response.headers.get('location')
    if (response.ok && response.body) return response
    // An answer that is not used must be let go, or its unread body may hold the connection.
    await response.body?.cancel()
    if (response.status < 300 || response.status >= 400 || !location) throw new Error(`Whisper model download failed with status ${response.status}.`)
    if (redirects === MOST_REDIRECTS) throw new Error('Too many redirects while downloading Whisper model.')
    // Location may be relative, so it is resolved against the address that sent it.
    url = new URL(location, url).href
  }
}

/** "fetch failed" says nothing: what it failed of is told by its cause. */
function plainReason(error: unknown): unknown {
  const { cause } = error as { cause?: { code?: string; message?: string } }
  // Errors without a cause, such as the status error from follow, already say what happened.
  if (!cause) return error
  const isOffline = cause.code === 'ENOTFOUND' || cause.code === 'EAI_AGAIN' || cause.code === 'ENETUNREACH'
  return new Error(
    isOffline
      ? 'The Whisper model could not be downloaded: there is no connection to the internet. You can also choose a model file.'
      : `The Whisper model could not be downloaded: ${cause.message || cause.code}`,
    { cause: error },
  )
}
