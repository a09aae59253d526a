// Recording and narration follow their report in the background. The application does not end before they have arrived, or
// stand still.

import { createReadStream } from 'node:fs'
import { request as httpRequest } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { basename, extname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import * as z from 'zod/mini'
import { stat } from '../storage/answering-files'
import { errorText } from '../../bridge/error-text'
import type { ReportMedia } from '../../bridge/report-records'
import { considerEnding } from '../windows/application-life'
import { appendDebugLog } from '../debug-log'
import { isReadableMediaPath } from '../media/approved-media'
import { getFfmpegPath } from '../media/ffmpeg'
import { postServiceJson } from '../service/report-client'
import { path } from '../service/service-call'
import { withReplayCopy } from './replay-copy'

type UploadedKind = 'narration' | 'recording' | 'replay-video'
/**
 * Either where the file now lies and its size, or why it did not arrive.
 */
type ReportMediaItem = { name: string; kind: UploadedKind } & ({ url: string; bytes: number } | { error: string })

interface FiledUnder { sessionId: string; reportId: string; issueNumber: number }

const STANDSTILL_MS = 60_000

const contentTypes: Record<string, string> = {
  '.wav': 'audio/wav', '.mp3': 'audio/mpeg', '.mp4': 'video/mp4', '.mov': 'video/quicktime', '.webm': 'video/webm',
}

/**
 * What is still being sent. An entry stays from the start of its sending until that has succeeded
 * or failed.
 */
const uploads = new Set<Promise<unknown>>()

export const isUploadingMedia = () => uploads.size > 0

export async function mediaUploaded(): Promise<void> {
  // More may be added during the wait, so the set is looked at again until it is empty.
  while (uploads.size) await Promise.allSettled(uploads)
}

/** The application waits for this before it ends. */
export async function untilSent<Result>(sending: Promise<Result>): Promise<Result> {
  uploads.add(sending)
  try {
    return await sending
  } finally {
    // Removed first, so that isUploadingMedia no longer counts this one when the end is
    // considered.
    uploads.delete(sending)
    considerEnding()
  }
}

/** Goes on by itself. The debug log tells how it went. */
export function uploadReportMedia(filed: FiledUnder, media: readonly ReportMedia[]): void {
  // Asked now: another recording may be open by the time that a file's turn has come.
  const readable = media.map((item) => ({ ...item, isReadable: isReadableMediaPath(item.path) }))
  const log = (text: string) => appendDebugLog('rec', `report: media #${filed.issueNumber} ${text}`)
  // Both outcomes end in the log, so a failed upload does not reject here, where nobody waits for
  // the result.
  void untilSent(uploadAll(filed, readable).then(log, (error) => log(`FAIL ${errorText(error)}`)))
}

async function uploadAll({ sessionId, reportId, issueNumber }: FiledUnder, media: (ReportMedia & { isReadable: Promise<boolean> })[]): Promise<string> {
  const items: ReportMediaItem[] = []
  // One file after another, in the order given; a failed one yields an item with its error and
  // does not stop the loop.
  for (const item of media) items.push(await uploadItem(sessionId, item))
  const body = { sessionId, issueNumber, media: JSON.stringify(items) }
  // Whatever the service answers is accepted. A call that rejects takes the same shape as one that
  // was refused, so the summary below handles both.
  const attached = await postServiceJson(z.unknown(), path`/api/v1/extension/report/${reportId}/media`, body)
    .catch((error) => ({ ok: false as const, error: errorText(error) || 'attach failed' }))
  // Gives a line such as `recording=ok narration=file not readable → attached`.
  const outcomes = items.map((item) => `${item.kind}=${'error' in item ? item.error : 'ok'}`)
  return `${outcomes.join(' ')} → ${attached.ok ? 'attached' : `FAIL ${attached.error}`}`
}

/** One that fails is named to the service; the others still arrive. */
async function uploadItem(sessionId: string, { path, kind: given, isReadable }: ReportMedia & { isReadable: Promise<boolean> }): Promise<ReportMediaItem> {
  const kind = given === 'recording-proxy' ? 'replay-video' : given
  try {
    if (!(await isReadable)) throw new Error('file not readable')
    // Awaited before returning, here and below: otherwise a failed upload would bypass the catch
    // and break off the remaining files.
    if (kind !== 'replay-video') return await uploadReportMediaFile(sessionId, path, kind)
    return await withReplayCopy(getFfmpegPath(), path, (copy) => uploadReportMediaFile(sessionId, copy, kind))
  } catch (error) {
    return { name: basename(path), kind, error: errorText(error) || 'upload failed' }
  }
}

const uploadPlace = z.object({ uploadUrl: z.string(), publicUrl: z.string() })

async function uploadReportMediaFile(sessionId: string, path: string, kind: UploadedKind): Promise<ReportMediaItem> {
  const extension = extname(path).toLowerCase()
  // The table takes .webm for a film, but a narration in that container is sound only.
  const contentType = kind === 'narration' && extension === '.webm' ? 'audio/webm' : contentTypes[extension]
  if (!contentType) throw new Error('unsupported file type')
  const name = basename(path)
  // This size is both announced to the service and sent as the content length, so the file must be
  // complete by now.
  const { size } = await stat(path)
  const place = await postServiceJson(uploadPlace, '/api/v1/extension/report/media-upload', { sessionId, filename: name, contentType, size })
  if (!place.ok) throw new Error(place.error)
  const status = await putFile(place.data.uploadUrl, path, { 'content-type': contentType, 'content-length': size })
  // Redirects are not followed, so a 302 counts as a failure too.
  if (status < 200 || status > 299) throw new Error(`upload failed (${status})`)
  return { name, kind, url: place.data.publicUrl, bytes: size }
}

/** Streams the file from disk. Answers the HTTP status; rejects when nothing moves any more. */
function putFile(to: string, path: string, headers: Record<string, string | number>): Promise<number> {
  return new Promise((done, fail) => {
    const request = (to.startsWith('https:') ? httpsRequest : httpRequest)(to, { method: 'PUT', headers })
    // Counts only time without traffic on the connection: a slow upload may take far longer than a
    // minute. Destroying the request with an error emits `error`, which rejects the promise.
    request.setTimeout(STANDSTILL_MS, () => request.destroy(new Error('upload stood still')))
    request.on('error', fail)
    request.on('response', (response) => {
      // Nobody reads the body, but it must be drained for the response to end and free its
      // connection.
      response.resume()
      done(response.statusCode ?? 0)
    })
    // A file that cannot be read fails the upload as well. A broken connection may report here and
    // through `error`; the promise keeps the first outcome.
    pipeline(createReadStream(path), request).catch(fail)
  })
}
