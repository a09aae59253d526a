// The page's own microphone recording becomes a clean side track beside the video.

import { readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Bytes, MicrophoneSidecarMeta, SuccessResult } from '../../bridge/records'
import { errorText, replaceFile } from '../json-file'
import { toLocalPath } from '../paths'
import { printedDuration, runFfmpeg } from './ffmpeg'
import { buildMicrophoneTiming } from './microphone-timing'
import { appendRecordingDiagnostics } from './recording-diagnostics'
import { basePath, fileSize, moveFile, trackTimingPath } from './recording-files'
import { allRecordingsDirs } from './recordings-folder'

/** The clean-up runs many times faster than the sound plays; beyond this it may take as long as that. */
const SHORTEST_LIMIT_MS = 120_000

/** Sound tracks stay on disk for diagnosis that would otherwise be deleted after use. */
export const keepsAudioSidecars = () =>
  ['1', 'true', 'yes', 'on'].includes((process.env.TAVRIX_KEEP_RECORDING_AUDIO_SIDECARS ?? '').trim().toLowerCase())

/** Keeps the track as long as the time it was recorded in, so that it stays beside the picture. */
const steadyClock = 'aresample=async=1:first_pts=0'

export function microphoneFilters(profile: unknown): string {
  return [
    'adeclip=threshold=1',
    'adeclick=w=40:o=75:t=3:b=2',
    'highpass=f=85',
    'lowpass=f=9500',
    'afftdn=nr=10:nf=-45:tn=1',
    // Without the page's own gain control, quiet speakers need lifting.
    ...(profile === 'no-agc' ? ['speechnorm=p=0.92:e=12:c=2:r=0.0005:f=0.001'] : []),
    'alimiter=limit=0.92:level=0',
    steadyClock,
  ].join(',')
}

async function convert(source: string, wav: string, filters: string, limitMs: number): Promise<void> {
  const input = ['-y', '-hide_banner', '-nostdin', '-nostats', '-i', source]
  const run = await runFfmpeg([...input, '-vn', '-ac', '1', '-ar', '48000', '-af', filters, '-c:a', 'pcm_s16le', wav], limitMs)
  if (run.code === 0 && (await fileSize(wav))) return
  throw new Error(run.timedOut ? `The clean-up took longer than ${limitMs / 1000} s` : run.stderr.trim() || 'FFmpeg wrote no sound')
}

/** A page's recording states no duration; its packets have to be counted. */
async function playingTimeMs(source: string): Promise<number> {
  const { stderr } = await runFfmpeg(['-hide_banner', '-nostdin', '-i', source, '-c', 'copy', '-f', 'null', '-'], 60_000)
  const reached = [...stderr.matchAll(/time=(\d+):(\d+):(\d+(?:\.\d+)?)/g)].at(-1)
  const seconds = reached ? Number(reached[1]) * 3600 + Number(reached[2]) * 60 + Number(reached[3]) : printedDuration(stderr)
  return seconds * 1000
}

/** The cleaned track, else the plain one, else none. */
async function convertMicrophone(source: string, wav: string, profile: unknown): Promise<string | null> {
  const limitMs = Math.max(SHORTEST_LIMIT_MS, await playingTimeMs(source).catch(() => 0))
  for (const filters of [microphoneFilters(profile), steadyClock]) {
    try {
      await convert(source, wav, filters, limitMs)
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

/** The microphone recording while it is converted. */
const ARRIVED_SUFFIX = '.mic.source.webm.tmp'

/** Run at start-up: a narration whose conversion was cut off with the application takes its place as it came. */
export async function rescueNarrations(): Promise<void> {
  for (const folder of await allRecordingsDirs()) {
    for (const name of await readdir(folder).catch(() => [])) {
      if (!name.endsWith(ARRIVED_SUFFIX)) continue
      const base = join(folder, name.slice(0, -ARRIVED_SUFFIX.length))
      await moveFile(join(folder, name), `${base}.mic.webm`)
        .then(() => rm(`${base}.mic.wav`, { force: true }))
        .catch((error) => console.warn('A microphone recording could not be rescued:', name, error))
    }
  }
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
  const base = basePath(videoPath)
  const keptSource = `${base}.mic.source.webm`
  const arrived = base + ARRIVED_SUFFIX
  const unconverted = `${base}.mic.webm`
  const bytes = audio instanceof ArrayBuffer ? new Uint8Array(audio) : audio
  const metadata = buildMicrophoneTiming(meta)
  try {
    await writeFile(arrived, bytes)
    // Under the name that the sound gets when the conversion is cut off.
    await storeTiming(unconverted, metadata)
    const wav = await convertMicrophone(arrived, `${base}.mic.wav`, meta?.browserMicrophoneProfile)
    const path = wav ?? unconverted
    if (wav) await storeTiming(wav, metadata)
    let sourceWebmPath: string | null = null
    if (!wav) await moveFile(arrived, path)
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
      details: { sourceBytes: bytes.byteLength, sourceWebmPath, metadata },
    }).catch((error) => console.warn('Failed to write microphone sidecar diagnostics:', error))
    return { success: true, path }
  } catch (error) {
    console.error('Failed to store microphone sidecar:', error)
    return { success: false, error: errorText(error) }
  }
}
