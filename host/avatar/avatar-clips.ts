// The folder of the talking heads, and how their clips get there.

import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import type { AvatarResult } from '../../bridge/avatar-records'
import { runProgram } from '../../desktop/run-program'
import { USER_DATA_DIR } from '../storage/folders'
import { writeWhole } from '../storage/json-file'
import { getFfmpegPath, inputOf } from '../media/ffmpeg'
import { isFile, isPathInside } from '../media/recording-files'
import { onQuit } from '../quit'
import { NoAnswer, orNoAnswer, refusal } from './avatar-service'
import type { ClipOrder } from './ordered-clips'

const avatarsDir = join(USER_DATA_DIR, 'avatars')

const POLL_MS = 5000
const LONGEST_WAIT_MS = 10 * 60_000
/** A minute without a connection. */
const MOST_MISSES = 12
const IDLE_LIMIT_MS = 60_000
const MOST_BYTES = 2 * 1024 ** 3
const CHECK_LIMIT_MS = 60_000
const CUT_OUT_LIMIT_MS = 20 * 60_000

/** What the service keys out of nobody's clothes, and FFmpeg out of the clip. */
export const KEYED_GREEN = '#00FF00'

/** Gets how far a clip has come, for the user. */
export type Tell = (progress: string) => void

/** What the service says of a clip that it makes. */
export interface ClipStatus {
  isDone: boolean
  videoUrl?: string
  /** Why there will be none. */
  failure?: string
}

const quitting = new AbortController()
const running = new Set<Promise<unknown>>()
onQuit('the talking heads', async () => {
  quitting.abort(new Error('Tavrix has ended.'))
  await Promise.allSettled(running)
})

/** The service takes longer than anybody waits here: its clip can still be fetched later. */
export class NotDoneYet extends NoAnswer {}

export interface WantedClip extends Pick<ClipOrder, 'videoId' | 'transparent'> {
  askStatus: () => Promise<ClipStatus>
  tell: Tell
}

/** Waits until the service has made the clip, and fetches it. It has been paid for: a connection that breaks for a moment does not lose it. */
export async function takeFinishedClip(clip: WantedClip): Promise<AvatarResult> {
  const fetched = fileOf(clip)
  // It came while nobody had the recording open.
  if (await isFile(fetched.path)) return { ok: true, ...fetched }
  const askedAtMs = Date.now()
  let misses = 0
  for (let waitedSec = 5; Date.now() - askedAtMs < LONGEST_WAIT_MS; waitedSec += 5) {
    await new Promise((done) => setTimeout(done, POLL_MS))
    try {
      const result = await takeIfFinished(clip)
      if (result) return result
      misses = 0
    } catch (error) {
      if (!(error instanceof NoAnswer) || ++misses === MOST_MISSES) throw error
    }
    clip.tell(`Generating… ${waitedSec}s`)
  }
  throw new NotDoneYet(undefined, 'Timed out waiting for HeyGen (10 min)')
}

/** Null while the service is at it. */
async function takeIfFinished({ videoId, askStatus, tell, transparent }: WantedClip): Promise<AvatarResult | null> {
  const { isDone, videoUrl, failure } = await askStatus()
  if (failure) return { ok: false, error: failure }
  if (!isDone || !videoUrl) return null
  tell('Downloading…')
  const file = fileOf({ videoId, transparent })
  const fetching = fetchClip(videoUrl, file.path, transparent === 'keyed' ? tell : null)
  running.add(fetching)
  await fetching.finally(() => running.delete(fetching))
  return { ok: true, ...file }
}

/** The service names its clips as it likes. */
const fileNameOf = (videoId: string) => videoId.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 100) || randomUUID()

function fileOf({ videoId, transparent }: Pick<WantedClip, 'videoId' | 'transparent'>): { path: string; format: 'mp4' | 'webm' } {
  const format = transparent === 'no' ? 'mp4' : 'webm'
  return { path: join(avatarsDir, `avatar-${fileNameOf(videoId)}.${format}`), format }
}

/** @param tell given when the person has to be cut out */
async function fetchClip(url: string, path: string, tell: Tell | null): Promise<void> {
  await writeWhole(path, async (arriving) => {
    const loaded = tell ? arriving.replace(/\w+$/, 'green') : arriving
    try {
      await download(url, loaded)
      await checkClip(loaded)
      if (!tell) return
      tell('Cutting out the background…')
      await cutOutOfGreen(loaded, arriving)
    } finally {
      if (loaded !== arriving) await rm(loaded, { force: true })
    }
  })
}

/** However long a clip takes: only one that stops arriving is given up. */
async function download(url: string, path: string): Promise<void> {
  const idle = new AbortController()
  const giveUp = () => idle.abort(new NoAnswer())
  let limit = setTimeout(giveUp, IDLE_LIMIT_MS)
  let received = 0
  const counted = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      clearTimeout(limit)
      limit = setTimeout(giveUp, IDLE_LIMIT_MS)
      received += chunk.length
      done(received > MOST_BYTES ? new Error('The clip is larger than 2 GB, so it was not kept.') : null, chunk)
    },
  })
  const signal = AbortSignal.any([idle.signal, quitting.signal])
  try {
    const response = await fetch(url, { signal })
    if (!response.ok || !response.body) throw refusal('Download', response.status)
    await pipeline(Readable.fromWeb(response.body as ReadableStream), counted, createWriteStream(path), { signal })
  } catch (error) {
    throw signal.aborted ? signal.reason : orNoAnswer(error)
  } finally {
    clearTimeout(limit)
  }
}

/** In place of a clip there may come a page that says why there is none. */
async function checkClip(path: string): Promise<void> {
  const { code } = await runProgram(getFfmpegPath(), ['-v', 'error', ...inputOf(path), '-map', '0:v:0', '-frames:v', '1', '-f', 'null', '-'], { timeLimitMs: CHECK_LIMIT_MS, signal: quitting.signal })
  if (quitting.signal.aborted) throw quitting.signal.reason
  if (code !== 0) throw new Error('What HeyGen sent is no video that can be played. Generate the avatar again.')
}

async function cutOutOfGreen(from: string, to: string): Promise<void> {
  const { code, stderr, timedOut } = await runProgram(getFfmpegPath(), [
    '-hide_banner', '-loglevel', 'error', '-y', ...inputOf(from),
    // The rim of hair and shoulders keeps some green, which `despill` takes out and leaves dark: as little of it as can be
    // stays, short of 0.33, where white, grey and black clothes begin.
    '-vf', `chromakey=${KEYED_GREEN.replace('#', '0x')}:0.22:0.09,despill=type=green,format=yuva420p`,
    // A see-through picture excludes hidden reference frames.
    '-c:v', 'libvpx-vp9', '-auto-alt-ref', '0', '-deadline', 'realtime', '-cpu-used', '8', '-row-mt', '1', '-crf', '24', '-b:v', '0', '-g', '60',
    '-c:a', 'libopus', '-b:a', '128k', to,
  ], { timeLimitMs: CUT_OUT_LIMIT_MS, signal: quitting.signal })
  if (code !== 0) throw new Error(`The background could not be cut out. ${timedOut ? 'It took too long.' : stderr.trim().slice(-300)}`)
}

/** When a clip was made; null for any other file. */
export async function clipCreatedAt(path: unknown): Promise<number | null> {
  if (typeof path !== 'string' || !isPathInside(resolve(path), avatarsDir)) return null
  const status = await stat(path).catch(() => null)
  return status && (status.birthtimeMs || status.mtimeMs)
}
