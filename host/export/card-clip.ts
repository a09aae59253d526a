// What stands before or after a film: the picture of a card or of the user's own clip, encoded like the film, and its sound.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { cardFrameCount, cardMusicFadeMs, keepsClipSound, type CardAudio, type IntroOutroSide } from '../../pages/model/cards'
import { getVideoAudioFallbackPaths } from '../library/companion-audio'
import { getFfmpegPath, inputOf } from '../media/ffmpeg'
import { findStagedFrames, framePattern } from './card-frames'
import { ensureStingFile } from './card-sting'
import { colorScaling, completeColors, fromHighRange, nameColors } from './clip-colors'
import type { ClipEncodeParams } from './clip-params'
import { colorsIn, countSoundChannels, probeVideo } from './media-probe'
import { describeProcessFailure, runTrackedProcess } from './tracked-process'

/** What a clip plays. */
export interface CardSound {
  path: string
  /** 0 where there is nothing to hear in the file, or no file. */
  channels: number
  volume: number
  /** Music is rarely as long as its card, and would break off. */
  isMusic?: boolean
}

export interface CardClip {
  picturePath: string
  sound: CardSound
  /** A sound was chosen for it, and there is nothing to hear in that. */
  hasLostSound: boolean
}

export interface CardJob {
  side: IntroOutroSide
  /** The clip's, as far as it may be read. */
  videoPath: string | null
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

const FADE_SEC = cardMusicFadeMs / 1000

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

/** The whole clip, fitted into the film's frame as players show it. Its last picture stays while its sound goes on. Answers how long it plays. */
async function encodeOwnVideo(videoPath: string, { params, setId, signal }: CardJob, outPath: string): Promise<number> {
  const { width, height, fps, pixFmt, colors } = params
  const { lengthSec, video } = await probeVideo(videoPath, signal)
  // Where these leave their colours open, players take BT.601, however large the picture is.
  const isAlwaysStandard = video.codec_name === 'vp9' || video.codec_name === 'av1'
  const highRange = fromHighRange(colorsIn(video))
  const ownColors = highRange.length > 0 ? completeColors({}, 1080) : completeColors(colorsIn(video), isAlwaysStandard ? 0 : video.height)
  const even = (side: string) => `'2*round(${side}/2)'`
  // FFmpeg's own decoders of these drop what is transparent.
  const decoder = video.tags?.alpha_mode === '1' && { vp8: 'libvpx', vp9: 'libvpx-vp9' }[video.codec_name ?? '']
  const isTransparent = Boolean(decoder) || /^(yuva|gbrap|rgba|bgra|argb|abgr|ya)/.test(String(video.pix_fmt))
  const filters = [
    // On black, as players show it.
    ...(isTransparent ? ['premultiply=inplace=1'] : []),
    ...highRange,
    `scale=w=${even(`min(${width},${height}*dar)`)}:h=${even(`min(${height},${width}/dar)`)}:${colorScaling(ownColors, 'in')}:${colorScaling(colors)}:flags=bicubic+accurate_rnd+full_chroma_int`,
    `pad=${width}:${height}:(ow-iw)/2:(oh-ih)/2:black`, 'setsar=1', `format=${pixFmt}`, `fps=${fps}:start_time=0`,
    'tpad=stop=-1:stop_mode=clone', nameColors(colors),
  ]
  await encode([
    ...(decoder ? ['-c:v', decoder] : []), ...inputOf(videoPath), '-map', '0:V:0', '-vf', filters.join(), '-t', lengthSec.toFixed(3), '-an',
    ...pictureCodec(params, setId), outPath,
  ], lengthSec * 1000, signal)
  return lengthSec * 1000
}

/** All that is heard in a clip, in one file. The voice of a take, and what the system played, lie in files beside its film. */
async function soundOfClip(videoPath: string, playsMs: number, { workDir, label, signal }: CardJob): Promise<string> {
  const { paths, startDelayMsByPath } = await getVideoAudioFallbackPaths(videoPath)
  if (paths.length === 0) return videoPath
  const tracks = await Promise.all(paths.map(async (path, index) => [
    `[${index}:a:0]aresample=48000:async=1:first_pts=0`, ...channelFilter(await countSoundChannels(path), 2), `adelay=${startDelayMsByPath[path] ?? 0}:all=1[track${index}]`,
  ].join()))
  const mix = `${paths.map((_path, index) => `[track${index}]`).join('')}amix=inputs=${paths.length}:normalize=0`
  const soundPath = join(workDir, `tracks-${label}.flac`)
  await encode([...paths.flatMap((path) => inputOf(path)), '-filter_complex', [...tracks, mix].join(';'), soundPath], playsMs, signal)
  return soundPath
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
  const { side, videoPath, label, workDir, signal } = job
  const picturePath = join(workDir, `${label}.mp4`)
  const isChosen = !keepsClipSound(side.audio)
  const musicPath = await prepareCardAudio(side.audio, workDir, label, signal)
  const soundIn = async (path: string) => ({ path, channels: await countSoundChannels(path) })
  const music = { ...(await soundIn(musicPath ?? '')), volume: Math.min(1, Math.max(0, side.audio.volume)), isMusic: true }
  const hasLostSound = isChosen && music.channels === 0
  if (side.mode === 'card') {
    await encodeFrames(job, picturePath)
    return { picturePath, sound: music, hasLostSound }
  }
  if (!videoPath) throw new Error(`The video clip cannot be found: ${side.videoPath}`)
  const playsMs = await encodeOwnVideo(videoPath, job, picturePath)
  return { picturePath, sound: isChosen ? music : { ...(await soundIn(await soundOfClip(videoPath, playsMs, job))), volume: 1 }, hasLostSound }
}

/** FFmpeg would change the loudness between one channel and two; players don't. */
function channelFilter(from: number, to: number): string[] {
  if (from === 1 && to === 2) return ['pan=stereo|c0=c0|c1=c0']
  return from === 2 && to === 1 ? ['pan=mono|c0=0.5*c0+0.5*c1'] : []
}

export interface CardSoundTiming {
  /** Silence before it. */
  delaySec: number
  /** How long its clip plays. */
  playsSec: number
  /** Of the file, with the silence before and after. */
  lengthSec: number
}

/** Writes a clip's sound exactly as long as asked, silent before its beginning and after its end. */
export async function encodeCardSound(
  { path, channels, volume, isMusic }: CardSound, { delaySec, playsSec, lengthSec }: CardSoundTiming,
  { audioSampleRate, audioChannels }: ClipEncodeParams, outPath: string, signal: AbortSignal,
): Promise<void> {
  const silence = `anullsrc=channel_layout=${audioChannels >= 2 ? 'stereo' : 'mono'}:sample_rate=${audioSampleRate}`
  const source = channels > 0 ? [...inputOf(path), '-map', '0:a:0'] : ['-f', 'lavfi', '-i', silence]
  const filters = [
    `aresample=${audioSampleRate}:async=1:first_pts=0`, ...channelFilter(channels, audioChannels), `volume=${volume.toFixed(2)}`,
    ...(isMusic ? [`afade=t=out:st=${Math.max(0, playsSec - FADE_SEC).toFixed(3)}:d=${FADE_SEC}`] : []),
    `adelay=${Math.round(delaySec * 1000)}:all=1`, 'apad',
  ]
  await encode([
    ...source, '-vn', '-af', filters.join(), '-t', lengthSec.toFixed(6),
    // With fewer bits FFmpeg's encoder begins with a burst.
    '-c:a', 'aac', '-b:a', '192k', '-ar', String(audioSampleRate), '-ac', String(audioChannels), outPath,
  ], lengthSec * 1000, signal)
}
