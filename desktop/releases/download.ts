/*
 * Streams an offered release to disk and hashes the same bytes on the way, so the signature is
 * checked against the digest without reading the file again. Loading closes the file before the
 * check begins. A failure in either step removes the file and passes the error on.
 */
import { createHash } from 'node:crypto'
import { open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { DownloadProgress } from '../desktop'
import { connectionError, type OfferedRelease } from './feed'

/** A server that sends nothing for so long has gone. */
const SILENCE_LIMIT_MS = 60_000
const PROGRESS_MS = 250

export interface DownloadOptions {
  folder: string
  isSigned(digest: Uint8Array, signature: Uint8Array): Promise<boolean | null>
  onProgress(progress: DownloadProgress): void
  signal: AbortSignal
}

/** Loads the archive into the folder. Only a whole one with its maker's signature stays there; its path is the answer. */
export async function downloadRelease(release: OfferedRelease, { folder, isSigned, onProgress, signal }: DownloadOptions): Promise<string> {
  // The process id lets `tidyUp` tell a leftover from a download whose process still runs.
  const path = join(folder, `Tavrix-${release.version}.${process.pid}.download`)
  try {
    const digest = await load(release, path, onProgress, signal)
    const signed = await isSigned(digest, release.signature)
    if (signed === null) throw new Error('This copy of Tavrix has no key to check updates with. Download the installer instead.')
    if (!signed) throw new Error('The downloaded update does not carry its maker’s signature, so it was not installed.')
    return path
  } catch (error) {
    // A failed removal is swallowed so that the caller gets the first error.
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
}

/** The archive's SHA-512. */
async function load({ url, size }: OfferedRelease, path: string, onProgress: DownloadOptions['onProgress'], signal: AbortSignal): Promise<Uint8Array> {
  const silence = new AbortController()
  // Runs from before the connection is made, and each chunk restarts it: a slow download may take
  // longer than the limit, a silent one may not.
  const limit = setTimeout(() => silence.abort(), SILENCE_LIMIT_MS)
  const hash = createHash('sha512')
  const startMs = performance.now()
  let toldMs = startMs
  let transferred = 0
  const file = await open(path, 'w')
  try {
    const answer = await fetch(url, { signal: AbortSignal.any([signal, silence.signal]) }).catch((error) => { throw connectionError(error) })
    if (!answer.ok || !answer.body) throw new Error(`The update server answered ${answer.status}. Try again later.`)
    onProgress({ percent: 0, transferredBytes: 0, totalBytes: size, bytesPerSecond: 0 })
    const chunks = answer.body.getReader()
    for (;;) {
      const { done, value } = await chunks.read().catch((error) => { throw connectionError(error) })
      if (done) break
      limit.refresh()
      transferred += value.length
      // Checked before the write, so the file never grows past the offered size.
      if (transferred > size) throw new Error('The update server sent another file than the one it offers. Try again later.')
      hash.update(value)
      await file.writeFile(value)
      const nowMs = performance.now()
      // The chunk that completes the size is reported even within the interval, so progress
      // reaches 100.
      if (nowMs - toldMs < PROGRESS_MS && transferred < size) continue
      toldMs = nowMs
      onProgress({
        percent: transferred / size * 100, transferredBytes: transferred, totalBytes: size,
        bytesPerSecond: transferred / Math.max(nowMs - startMs, 1) * 1000,
      })
    }
    if (transferred < size) throw new Error('The download broke off before its end. Try again.')
    return hash.digest()
  } finally {
    clearTimeout(limit)
    await file.close()
  }
}
