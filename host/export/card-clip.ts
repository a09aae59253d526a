// What stands before or after a film: the picture of a card or of the user's own clip, encoded like the film, and its sound.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { cardFrameCount, type CardAudio, type IntroOutroSide } from '../../pages/model/cards'
import { approveMediaFile } from '../media/approved-media'
import { getFfmpegPath, inputOf } from '../media/ffmpeg'
import { findStagedFrames, framePattern } from './card-frames'
import { ensureStingFile } from './card-sting'
import { colorScaling, nameColors } from './clip-colors'
import { countSoundChannels, type ClipEncodeParams } from './clip-params'
import { readNativeVideoMetadata } from './media-probe'
import { describeProcessFailure, runTrackedProcess } from './tracked-process'

/** What a clip plays: nothing where there is no file or nothing to hear in it. */
export interface CardSound {
  path: string | null
  volume: number
}

export interface CardClip {
  picturePath: string
  sound: CardSound
}

export interface CardJob {
  side: IntroOutroSide
  /** Names its files. */
  label: 'intro' | 'outro' | 'card'
  framesDir?: string
  params: ClipEncodeParams
  /** An id that no parameter set of the film has. */
  setId: number
  workDir: string
  signal: AbortSignal
}

const SHORTEST_LIMIT_MS = 120_000
/** How much longer than it plays a clip may take to encode. */
const SLOWEST_PACE = 30

/** Runs FFmpeg for something that plays so long. */
async function encode(args: string[], playsMs: number, signal: AbortSignal): Promise<void> {
  const run = await runTrackedProcess(getFfmpegPath(), ['-y', '-v', 'error', ...args], Math.max(SHORTEST_LIMIT_MS, playsMs * SLOWEST_PACE), { signal })
  signal.throwIfAborted()
  if (!run.success) throw new Error(describeProcessFailure(run))
}

const pictureCodec = ({ profile, pixFmt, level, fps }: ClipEncodeParams, setId: number) => [
  '-c:v', 'libx264', '-profile:v', profile, '-pix_fmt', pixFmt, ...(level ? ['-level', level] : []),
  // Without pictures out of order nothing has to wait at a join.
  '-bf', '0', '-x264-params', `sps-id=${setId}`, '-r', String(fps),
]

async function encodeFrames({ side, framesDir, params, setId, signal }: CardJob, outPath: string): Promise<void> {
  const frames = findStagedFrames(framesDir)
  if (!frames?.count) throw new Error('Its pictures are missing')
  const { width, height, fps, pixFmt, colors } = params
  await encode([
    '-framerate', String(fps), '-i', join(framesDir!, framePattern),
    // A dark gradient would fall apart into bands. Grain that cannot be seen covers them, where the encoder lets it live.
    '-vf', `noise=alls=5,scale=${width}:${height}:${colorScaling(colors)},format=${pixFmt},${nameColors(colors)}`, '-crf', '20',
    '-frames:v', String(cardFrameCount(side, fps)), '-an', ...pictureCodec(params, setId), outPath,
  ], side.durationMs, signal)
}

/** The whole clip, fitted into the film's frame. */
async function encodeOwnVideo(videoPath: string, { params, setId, signal }: CardJob, outPath: string): Promise<void> {
  const { width, height, fps, pixFmt, colors } = params
  const { duration } = await readNativeVideoMetadata(getFfmpegPath(), videoPath)
  const fitted = `scale=${width}:${height}:force_original_aspect_ratio=decrease:${colorScaling(colors)}`
  await encode([
    ...inputOf(videoPath), '-map', '0:v:0',
    '-vf', `${fitted},pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:black,setsar=1,format=${pixFmt},fps=${fps},${nameColors(colors)}`, '-an',
    ...pictureCodec(params, setId), outPath,
  ], duration * 1000, signal)
}

/** A card whose own sound cannot be had is silent. */
export async function prepareCardAudio({ mode, trackId, dataUrl }: CardAudio, workDir: string, label: string, signal?: AbortSignal): Promise<string | null> {
  if (mode === 'builtin') return ensureStingFile(trackId, signal)
  const [, data] = (mode === 'upload' && /^data:audio\/[\w.+-]+;base64,(.*)$/is.exec(dataUrl)) || []
  if (!data) return null
  const path = join(workDir, `audio-${label}.bin`)
  await writeFile(path, Buffer.from(data, 'base64'))
  return path
}

export async function renderCardClip(job: CardJob): Promise<CardClip> {
  const { side, label, workDir, signal } = job
  const picturePath = join(workDir, `${label}.mp4`)
  const volume = Math.min(1, Math.max(0, side.audio.volume))
  const ownSound = await prepareCardAudio(side.audio, workDir, label, signal)
  if (side.mode === 'card') {
    await encodeFrames(job, picturePath)
    return { picturePath, sound: { path: ownSound, volume } }
  }
  const videoPath = await approveMediaFile(side.videoPath)
  if (!videoPath) throw new Error(`The video clip cannot be found: ${side.videoPath}`)
  await encodeOwnVideo(videoPath, job, picturePath)
  return { picturePath, sound: ownSound ? { path: ownSound, volume } : { path: videoPath, volume: 1 } }
}

/** FFmpeg would change the loudness between one channel and two; players don't. */
function channelFilter(from: number, to: number): string[] {
  if (from === 1 && to === 2) return ['pan=stereo|c0=c0|c1=c0']
  return from === 2 && to === 1 ? ['pan=mono|c0=0.5*c0+0.5*c1'] : []
}

/** Writes a clip's sound exactly as long as asked, silent before its beginning and after its end. */
export async function encodeCardSound(
  { path, volume }: CardSound, { delaySec, lengthSec }: { delaySec: number; lengthSec: number },
  { audioSampleRate, audioChannels }: ClipEncodeParams, outPath: string, signal: AbortSignal,
): Promise<void> {
  const channels = path ? await countSoundChannels(path) : 0
  const silence = `anullsrc=channel_layout=${audioChannels >= 2 ? 'stereo' : 'mono'}:sample_rate=${audioSampleRate}`
  const source = channels > 0 ? [...inputOf(path!), '-map', '0:a:0'] : ['-f', 'lavfi', '-i', silence]
  const filters = [
    `aresample=${audioSampleRate}:async=1:first_pts=0`, ...channelFilter(channels, audioChannels),
    `volume=${volume.toFixed(2)}`, `adelay=${Math.round(delaySec * 1000)}:all=1`, 'apad',
  ]
  await encode([
    ...source, '-vn', '-af', filters.join(), '-t', lengthSec.toFixed(6),
    // With fewer bits FFmpeg's encoder begins with a burst.
    '-c:a', 'aac', '-b:a', '192k', '-ar', String(audioSampleRate), '-ac', String(audioChannels), outPath,
  ], lengthSec * 1000, signal)
}
