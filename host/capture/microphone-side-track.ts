// The page's own microphone recording becomes a clean side track beside the video.

import { join } from 'node:path'
import { asBytes, type Bytes, type MicrophoneChunkEvent, type MicrophoneSidecarMeta, type PageRecordingResult, type SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { open, readdir, rm } from '../storage/answering-files'
import { readJsonOrNull, replaceFile, writeWhole } from '../storage/json-file'
import { toLocalPath } from '../storage/paths'
import { isRegularFile } from '../storage/regular-file'
import { inputOf, measureLengthSec, runFfmpeg } from '../media/ffmpeg'
import { buildMicrophoneTiming } from './microphone-timing'
import { diskFailure, endPieces, pathOfPieces, receivePieces } from './page-recordings'
import { appendRecordingDiagnostics } from './recording-diagnostics'
import { ARRIVING_NARRATION_SUFFIX, basePath, fileSize, moveFile, trackTimingPath, unfinishedMarkPath } from '../media/recording-files'
import { filesInWork, isGivenUp } from '../library/files-in-work'
import { allRecordingsDirs } from '../library/recordings-folder'
import { runningCapture } from './running-capture'
import { readFirstTimes, readProgress } from './webm-recording'

/** The clean-up runs many times faster than the sound plays; beyond this it may take as long as that. */
const SHORTEST_LIMIT_MS = 120_000

/** Sound tracks stay on disk for diagnosis that would otherwise be deleted after use. */
export const keepsAudioSidecars = () =>
  ['1', 'true', 'yes', 'on'].includes((process.env.TAVRIX_KEEP_RECORDING_AUDIO_SIDECARS ?? '').trim().toLowerCase())

/** Keeps the track as long as the time it was recorded in, so that it stays beside the picture. */
const steadyClock = 'aresample=async=1:first_pts=0'
/**
 * Each microphone's clock runs a hair fast or slow: stretched by as much, the voice neither slides away nor jumps back.
 * "res" from the start, as a resampler that is begun later puts 0.26 s of silence before the rest. A clock never gets 30 ms ahead
 * of that: then sound was lost, as on a busy machine, and silence stands in its place.
 */
const evenClock = 'aresample=async=200:min_hard_comp=0.03:flags=res:first_pts=0'
/** By how much the filters that clean delay the sound. */
const CLEANING_SEC = 0.03
const fromStart = 'asetpts=PTS-STARTPTS'

/**
 * Lifts quiet speakers. The filter begins without any gain, which only sound lets rise: behind a headset that is silent between
 * words, the first ones would be faint. So a buzz that nobody could hear runs before them, and is cut off again.
 */
const evenVoice = [
  'adelay=600:all=1', "aeval='val(ch)+0.0003*(1-2*mod(n,2))':c=same:enable='lt(t,0.5)'",
  'speechnorm=p=0.92:e=12:c=2:r=0.0005:f=0.001',
  'atrim=start=0.6', fromStart,
]

export function microphoneFilters(profile: unknown): string {
  return [
    'adeclip=threshold=1',
    'adeclick=w=40:o=75:t=3:b=2',
    'highpass=f=85',
    'lowpass=f=9500',
    'afftdn=nr=10:nf=-45:tn=1',
    // The page's own gain control is off then.
    ...(profile === 'no-agc' ? evenVoice : []),
    'alimiter=limit=0.92:level=0',
    steadyClock,
  ].join(',')
}

/** Has FFmpeg make a track of the recording, which goes as soon as that has taken its place. */
const convert = (source: string, track: string, way: string[], limitMs: number) => writeWhole(track, async (arriving) => {
  const run = await runFfmpeg(['-y', '-hide_banner', '-nostdin', '-nostats', ...inputOf(source), ...way, arriving], limitMs)
  if (run.code === 0 && (await fileSize(arriving))) return
  throw new Error(run.timedOut ? `The clean-up took longer than ${limitMs / 1000} s` : run.stderr.trim() || 'FFmpeg wrote no sound')
})

const seconds = (ms: number) => (ms / 1000).toFixed(3)

/**
 * When the recorder's own time stood at 0 of its file, in ms. A microphone that has just been opened gives its first sound
 * up to two seconds late, or at first more than time has passed; later on all is steady. Pieces come late, never early.
 */
async function fileStartMs(source: string, events: MicrophoneChunkEvent[] = []): Promise<number> {
  const file = await open(source)
  try {
    const reached = await readProgress(file, events.map(({ size }) => size))
    const starts = events.map(({ elapsedMs, recordedElapsedMs = elapsedMs }, index) => recordedElapsedMs - reached[index])
    const steady = starts.slice(starts.length >> 1).filter(Number.isFinite)
    return steady.length > 0 ? steady.reduce((one, other) => Math.min(one, other)) : 0
  } finally {
    await file.close()
  }
}

/** By then the stamps of a microphone that has just been opened are right. */
const SETTLED_MS = 2000
/** Stamps that catch up never leap as far: there the microphone really gave nothing. */
const GAP_MS = 150

/**
 * A microphone that has just been opened stamps its first sound up to 0.7 s too early. Its stamps catch up within a second, though
 * no sound is missing between them: it belongs right before what follows.
 */
async function layOpening(source: string): Promise<string> {
  const file = await open(source)
  const times = await readFirstTimes(file).finally(() => file.close())
  const steps = times.slice(1).map((time, index) => time - times[index])
  const packetMs = steps.toSorted((one, other) => one - other)[steps.length >> 1]
  const gap = steps.findIndex((step) => step > packetMs + GAP_MS)
  const settled = Math.min(gap < 0 ? steps.length : gap, Math.ceil(SETTLED_MS / packetMs) - 1)
  if (!(settled > 0)) return 'anull'
  return `asetpts='if(lt(N/SR,${seconds(settled * packetMs)}),N/SR+${seconds(times[settled] - settled * packetMs)},T)/TB'`
}

/** Leaves of the track what belongs to the video. */
function placingFilters({ leadMs = 0, stretches }: MicrophoneSidecarMeta, missingMs: number): string[] {
  if (!stretches?.length) return leadMs > 0 ? [`atrim=start=${seconds(leadMs)}`, fromStart] : []
  const parts = stretches.map(({ startMs, endMs }) => `gte(t,${seconds(startMs)})${endMs === undefined ? '' : `*lt(t,${seconds(endMs)})`}`)
  return [
    ...(missingMs > 0 ? [`adelay=${Math.round(missingMs)}:all=1`] : missingMs < 0 ? [`atrim=start=${seconds(-missingMs)}`, fromStart] : []),
    // Cut to the millisecond.
    'asetnsamples=48:p=0', `aselect='${parts.join('+')}'`, 'asetpts=N/SR/TB', 'asetnsamples=1024:p=0',
  ]
}

/** Brings the recorder's sound into the video's time. */
async function placeInVideo(source: string, meta: MicrophoneSidecarMeta): Promise<string> {
  return [await layOpening(source).catch(() => 'anull'), evenClock, ...placingFilters(meta, await fileStartMs(source, meta.chunkEvents).catch(() => 0))].join(',')
}

const limitFor = async (source: string) => Math.max(SHORTEST_LIMIT_MS, 1000 * (await measureLengthSec(source).catch(() => 0)))

/** The cleaned track, else the plain one, else none. */
async function convertMicrophone(source: string, wav: string, meta: MicrophoneSidecarMeta): Promise<string | null> {
  const limitMs = await limitFor(source)
  // First of all: the filters that clean would close the gaps that a microphone leaves while it is exchanged.
  const placed = await placeInVideo(source, meta)
  const cleaned = [placed, `apad=pad_dur=${CLEANING_SEC}`, microphoneFilters(meta.browserMicrophoneProfile), `atrim=start=${CLEANING_SEC}`, fromStart].join(',')
  for (const filters of [cleaned, placed]) {
    try {
      await convert(source, wav, ['-vn', '-ac', '1', '-ar', '48000', '-af', filters, '-c:a', 'pcm_s16le'], limitMs)
      return wav
    } catch (error) {
      console.warn(`Failed to convert the microphone track with "${filters}":`, error)
    }
  }
  await rm(wav, { force: true }).catch(() => {})
  return null
}

async function storeTiming(trackPath: string, timing: object): Promise<void> {
  if (Object.keys(timing).length === 0) return
  await replaceFile(trackTimingPath(trackPath), JSON.stringify(timing)).catch((error) => {
    console.warn('Failed to store microphone sidecar timing metadata:', error)
  })
}

/** Gives a track its place uncleaned; unchanged as far as it belongs to the video anyway. */
async function placeUnconverted(arrived: string, track: string, meta: MicrophoneSidecarMeta): Promise<void> {
  const { leadMs = 0, stretches } = meta
  const ways = [
    ...(stretches?.length ? [['-vn', '-ac', '1', '-af', await placeInVideo(arrived, meta), '-c:a', 'libopus', '-b:a', '128k']] : []),
    ...(leadMs > 0 ? [['-ss', seconds(leadMs), '-c', 'copy']] : []),
  ]
  for (const way of ways) {
    const isPlaced = await convert(arrived, track, way, await limitFor(arrived)).then(() => true, () => false)
    if (isPlaced) return rm(arrived, { force: true })
  }
  await moveFile(arrived, track)
}

/** Of the take, as `basePath` gives it for the video. */
const baseOf = (arriving: string) => arriving.slice(0, -ARRIVING_NARRATION_SUFFIX.length)

/** A narration whose recording or conversion was cut off takes its place as it came. */
async function keepAsItCame(arrived: string): Promise<void> {
  const base = baseOf(arrived)
  const track = `${base}.mic.webm`
  const timing = await readJsonOrNull(trackTimingPath(track))
  // Read as carefully as what a page tells.
  await placeUnconverted(arrived, track, buildMicrophoneTiming(timing))
    .then(() => rm(`${base}.mic.wav`, { force: true }))
    .catch((error) => console.warn('A microphone recording could not be rescued:', arrived, error))
}

/** Run at start-up, for those that were cut off with the application. */
export async function rescueNarrations(): Promise<void> {
  for (const folder of await allRecordingsDirs()) {
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name)
      if (!name.endsWith(ARRIVING_NARRATION_SUFFIX) || !(await isRegularFile(path)) || !(await isGivenUp(path))) continue
      await keepAsItCame(path)
      await rm(unfinishedMarkPath(path), { force: true }).catch(() => {})
    }
  }
}

/** Opens a file beside the running take, so that the narration outlives whatever ends the page or the host. */
export async function openMicrophoneRecording(page: DesktopWindow, meta: MicrophoneSidecarMeta): Promise<PageRecordingResult> {
  const videoPath = runningCapture()?.videoPath
  if (!videoPath) return { success: false, error: 'No screen is being recorded' }
  const path = basePath(videoPath) + ARRIVING_NARRATION_SUFFIX
  const track = `${basePath(videoPath)}.mic.webm`
  const remove = async () => {
    await Promise.all([path, trackTimingPath(track)].map((each) => rm(each, { force: true })))
    await filesInWork.finish(path)
  }
  try {
    filesInWork.add(path)
    const file = await open(path, 'wx')
    await storeTiming(track, buildMicrophoneTiming(meta))
    return { success: true, recordingId: receivePieces(page, { path, file, webm: null, remove }, keepAbandoned), path }
  } catch (error) {
    await filesInWork.finish(path)
    console.error('Failed to open a microphone recording:', error)
    return diskFailure(error)
  }
}

/** Should the application be killed, the narration finds its place by this. */
export async function noteMicrophoneRecording(recordingId: string, meta: MicrophoneSidecarMeta): Promise<SuccessResult> {
  const path = pathOfPieces(recordingId)
  if (!path) return { success: false, error: 'Unknown recording' }
  await storeTiming(`${baseOf(path)}.mic.webm`, buildMicrophoneTiming(meta))
  return { success: true }
}

/** The page has gone in the middle of its recording. */
async function keepAbandoned(recordingId: string): Promise<void> {
  const recording = await endPieces(recordingId)
  if (!recording) return
  await recording.file.close().catch(() => {})
  await keepAsItCame(recording.path)
  await filesInWork.finish(recording.path)
}

/** Stores what was written as `storeMicrophoneSidecar` does. Without a video it is kept as it came, beside what is left of the take. */
export async function finishMicrophoneRecording(
  recordingId: string, video: unknown, meta: MicrophoneSidecarMeta = {},
): Promise<SuccessResult<{ path?: string }>> {
  const videoPath = toLocalPath(video)
  if (!videoPath) {
    await keepAbandoned(recordingId)
    return { success: true }
  }
  const recording = await endPieces(recordingId)
  if (!recording) return { success: false, error: 'Unknown recording' }
  const { path, file } = recording
  await file.close().catch(() => {})
  return storeNarration(videoPath, meta, async (arrived) => {
    if (arrived === path) return
    await moveFile(path, arrived)
    await rm(trackTimingPath(`${baseOf(path)}.mic.webm`), { force: true })
  })
}

/**
 * Stores the microphone recording as "<base>.mic.wav", or as it came when it cannot be converted: it may be the only
 * copy of the narration.
 */
export async function storeMicrophoneSidecar(
  audio: Bytes, video: unknown, meta: MicrophoneSidecarMeta = {},
): Promise<SuccessResult<{ path?: string }>> {
  const videoPath = toLocalPath(video)
  if (!videoPath) return { success: false, error: 'Missing video path' }
  return storeNarration(videoPath, meta, (arrived) => replaceFile(arrived, asBytes(audio)))
}

/** `bring` puts the recording where it is converted. */
async function storeNarration(
  videoPath: string, meta: MicrophoneSidecarMeta, bring: (arrived: string) => Promise<void>,
): Promise<SuccessResult<{ path?: string }>> {
  const base = basePath(videoPath)
  const keptSource = `${base}.mic.source.webm`
  const arrived = base + ARRIVING_NARRATION_SUFFIX
  const unconverted = `${base}.mic.webm`
  const metadata = buildMicrophoneTiming(meta)
  filesInWork.add(arrived)
  try {
    await bring(arrived)
    const sourceBytes = await fileSize(arrived)
    // Under the name that the sound gets when the conversion is cut off.
    await storeTiming(unconverted, metadata)
    const wav = await convertMicrophone(arrived, `${base}.mic.wav`, meta ?? {})
    const path = wav ?? unconverted
    if (wav) await storeTiming(wav, metadata)
    let sourceWebmPath: string | null = null
    if (!wav) await placeUnconverted(arrived, path, meta ?? {})
    else if (keepsAudioSidecars()) await moveFile(arrived, (sourceWebmPath = keptSource))
    else await rm(arrived, { force: true })
    // An earlier attempt must not play beside this one.
    await rm(wav ? unconverted : `${base}.mic.wav`, { force: true })
    if (wav) await rm(trackTimingPath(unconverted), { force: true })

    await appendRecordingDiagnostics(videoPath, {
      backend: 'browser-store',
      phase: 'mic-sidecar',
      outputPath: videoPath,
      microphonePath: path,
      details: { sourceBytes, sourceWebmPath, metadata },
    }).catch((error) => console.warn('Failed to write microphone sidecar diagnostics:', error))
    return { success: true, path }
  } catch (error) {
    console.error('Failed to store microphone sidecar:', error)
    return diskFailure(error)
  } finally {
    await filesInWork.finish(arrived)
  }
}
