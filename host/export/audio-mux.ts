// Adds the sound to a finished, silent video: the picture is copied, the sound copied, cut and paced as the page says.

import { basename, dirname, extname, join } from 'node:path'
import type { ExportAudioMuxOptions, KeptSourceSegment, SpeedSegment } from '../../bridge/export-records'
import { createLineReader } from '../line-reader'
import { isReadableMediaPath } from '../media/approved-media'
import { getFfmpegPath, inputOf, readTime } from '../media/ffmpeg'
import { rm, stat } from '../storage/answering-files'
import { resolvePath } from '../storage/paths'
import { deleteExportTemp, isAppManagedExportTemp, readExportTemp, registerExportTemp, unregisterExportTemp } from './export-temps'
import { isSoundInStep } from './media-probe'
import { describeProcessFailure, runTrackedProcess } from './tracked-process'

export interface MuxProgress { ratio: number; processedSec?: number; totalSec?: number }

export interface MuxOwner {
  signal?: AbortSignal
  onProgress?: (progress: MuxProgress) => void
}

export interface MuxedExport {
  outputPath: string
  metrics: { ffmpegExecMs?: number }
}

/** A mux copies the whole video twice: once into place, once to move its index to the front. */
const SHORTEST_LIMIT_MS = 15 * 60 * 1000
const SLOWEST_BYTES_PER_MS = 10_000

/** Left to itself, FFmpeg takes each input's first time stamp off, and the sound of a recording that begins late comes too early. */
const begin = ['-y', '-hide_banner', '-loglevel', 'error', '-copyts']

/**
 * Puts the sound where its timestamps say before anything is cut: it may begin after the picture, and a recorder
 * leaves gaps where there was nothing to hear.
 */
const inTime = 'aresample=async=1:first_pts=0'
/** The sound as an input of FFmpeg: the second one, after the picture. */
const beside = 1

/** Milliseconds are rarely whole after a change of speed, and what is rounded off adds up over many clips. */
const seconds = (ms: number) => (ms / 1000).toFixed(6).replace(/0{1,3}$/, '')
const isLength = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0

const FADE_MS = 5
/** A cut through a tone would click. */
const softEnds = (lengthMs: number) =>
  lengthMs > 2 * FADE_MS ? `,afade=d=${seconds(FADE_MS)},afade=t=out:st=${seconds(lengthMs - FADE_MS)}:d=${seconds(FADE_MS)}` : ''

/** Cuts the sound into the stretches that stay and joins them. */
function joinedStretches(label: string, input: number, stretches: { startMs: number; endMs: number; speed?: number; filter?: string }[]): string {
  const sources = stretches.map((_stretch, index) => `[${label}_source_${index}]`)
  const cut = stretches.map((_stretch, index) => `[${label}_${index}]`)
  return [
    `[${input}:a]${inTime}${stretches.length > 1 ? `,asplit=${stretches.length}` : ''}${sources.join('')}`,
    ...stretches.map(({ startMs, endMs, speed = 1, filter = '' }, index) =>
      `${sources[index]}atrim=start=${seconds(startMs)}:end=${seconds(endMs)},asetpts=PTS-STARTPTS${filter}${softEnds((endMs - startMs) / speed)}${cut[index]}`),
    stretches.length > 1 ? `${cut.join('')}concat=n=${stretches.length}:v=0:a=1[aout]` : `${cut[0]}anull[aout]`,
  ].join(';')
}

export function buildTrimAudioGraph(segments: readonly KeptSourceSegment[], input = beside): string | null {
  return segments.length > 0 ? joinedStretches('trimmed_audio', input, [...segments]) : null
}

/** Null when FFmpeg cannot pace one of the stretches; the page then mixes the sound itself. */
export function buildEditedAudioGraph(segments: readonly SpeedSegment[], sampleRate: number, input = beside): string | null {
  const isUsable = ({ startMs, endMs, speed }: SpeedSegment) =>
    Number.isFinite(startMs) && Number.isFinite(endMs) && startMs >= 0 && endMs >= 0 && endMs - startMs > 0.5 && speed >= 0.5 && speed <= 2
  if (segments.length === 0 || !(Math.round(sampleRate) >= 1) || !Number.isFinite(sampleRate) || !segments.every(isUsable)) return null
  return joinedStretches('edited_audio', input, segments.map(({ startMs, endMs, speed }) => ({
    startMs, endMs, speed, filter: Math.abs(speed - 1) > 0.0005 ? pacing(speed, (endMs - startMs) / speed) : '',
  })))
}

/** FFmpeg gives back up to 60 ms less than the stretch is long, and all that follows would come too early. */
const pacing = (speed: number, lengthMs: number) =>
  `,apad=pad_dur=0.2,atempo=${speed.toFixed(6)},atrim=duration=${(lengthMs / 1000).toFixed(6)}`

/** The filters, and the sound that goes into the file. */
function soundMapping(options: ExportAudioMuxOptions, input: number): string[] {
  const mapped = (graph: string | null, label = 'aout') => (graph ? ['-filter_complex', graph, '-map', `[${label}]`] : ['-map', `${input}:a:0`])
  if (options.audioMode === 'trim-source') return mapped(buildTrimAudioGraph(options.trimSegments ?? [], input))
  if (options.audioMode !== 'edited-track' || options.editedTrackStrategy !== 'filtergraph-fast-path') return mapped(null)
  const graph = buildEditedAudioGraph(options.editedTrackSegments ?? [], options.audioSourceSampleRate ?? 0, input)
  if (!graph) throw new Error('Edited-track filtergraph inputs are incomplete for native export')
  if (!isLength(options.outputDurationSec)) return mapped(graph)
  // Silence fills what the sound is too short for.
  return mapped(`${graph};[aout]apad,atrim=duration=${options.outputDurationSec.toFixed(3)},asetpts=PTS-STARTPTS[aout_sync]`, 'aout_sync')
}

/** Whether the sound goes into the film as it is. */
const isCopied = ({ audioMode, audioSourceCodec = '', isEncoded = false }: ExportAudioMuxOptions) =>
  isEncoded || (audioMode === 'copy-source' && /aac|mp4a|mpeg-4 audio|mp3|alac/i.test(audioSourceCodec))

function soundCodec(options: ExportAudioMuxOptions): string[] {
  if (isCopied(options)) return ['-c:a', 'copy']
  const filter = options.audioMode === 'copy-source' ? ['-af', inTime] : []
  // At the rate of the page's own mix.
  return [...filter, '-ar', '48000', '-c:a', 'aac', '-b:a', '192k']
}

export function buildAudioMuxArgs(
  videoPath: string, audioPath: string, outputPath: string, options: ExportAudioMuxOptions, progressPipe?: number,
): string[] {
  const length = isLength(options.outputDurationSec) ? ['-t', options.outputDurationSec.toFixed(3)]
    : options.audioMode === 'copy-source' ? [] : ['-shortest']
  return [
    ...begin,
    ...(progressPipe === undefined ? [] : ['-stats_period', '0.5', '-progress', `pipe:${progressPipe}`, '-nostats']),
    ...inputOf(videoPath), ...inputOf(audioPath),
    '-map', '0:v:0', ...soundMapping(options, beside), '-map_chapters', '-1',
    '-c:v', 'copy',
    ...soundCodec(options),
    ...length,
    '-movflags', '+faststart', outputPath,
  ]
}

/** Reads FFmpeg's progress lines, which come in pieces, and reports steps worth showing. */
export function createProgressReader(totalSec: number, onProgress: (progress: MuxProgress) => void): (text: string) => void {
  let ratio = 0
  const readSeconds = (key: string, value: string) => {
    // Both are microseconds, whatever the name says.
    if (key === 'out_time_us' || key === 'out_time_ms') return Number(value) / 1_000_000
    return key === 'out_time' ? readTime(value) : NaN
  }
  return createLineReader((line) => {
    const [key, value = ''] = line.split('=')
    const processedSec = readSeconds(key.trim(), value.trim())
    if (!(processedSec >= 0)) return
    const reached = Math.min(1, processedSec / totalSec)
    if (reached - ratio < 0.0025 && !(reached === 1 && ratio < 1)) return
    ratio = reached
    onProgress({ ratio, processedSec, totalSec })
  })
}

async function runAudioMux(args: string[], limitMs: number, options: ExportAudioMuxOptions, { signal, onProgress }: MuxOwner): Promise<number> {
  const totalSec = options.outputDurationSec
  const onErrorOutput = onProgress && isLength(totalSec) ? createProgressReader(totalSec, onProgress) : undefined
  const run = await runTrackedProcess(getFfmpegPath(), args, limitMs, { signal, onErrorOutput })
  signal?.throwIfAborted()
  if (!run.success) throw new Error(describeProcessFailure(run))
  onProgress?.({ ratio: 1, ...(isLength(totalSec) && { processedSec: totalSec, totalSec }) })
  return run.elapsedMs
}

async function muxedSound(options: ExportAudioMuxOptions): Promise<string | null> {
  if (options.audioMode !== 'edited-track' || options.editedTrackStrategy === 'filtergraph-fast-path') {
    if (!options.audioSourcePath) return null
    const source = resolvePath(options.audioSourcePath)
    if (!(await isReadableMediaPath(source))) throw new Error(`Pages may not read this file: ${source}`)
    return source
  }
  const { editedAudioTempPath } = options
  if (!editedAudioTempPath || !isAppManagedExportTemp(editedAudioTempPath)) throw new Error('Edited audio data is missing for native export')
  return editedAudioTempPath
}

/**
 * Answers the video with its sound in a new file beside the silent one, which is gone then. Without sound to add the
 * video itself is the answer. After a failure it is still there.
 */
export async function muxExportAudio(videoPath: string, options: ExportAudioMuxOptions, owner: MuxOwner = {}): Promise<MuxedExport> {
  const { editedAudioTempPath } = options
  try {
    if ((options.audioMode ?? 'none') === 'none') return { outputPath: videoPath, metrics: {} }
    const audioPath = await muxedSound(options)
    if (!audioPath) return { outputPath: videoPath, metrics: {} }

    const outputPath = join(dirname(videoPath), `${basename(videoPath, extname(videoPath))}-final.mp4`)
    const args = buildAudioMuxArgs(videoPath, audioPath, outputPath, options, owner.onProgress && 2)
    const limitMs = SHORTEST_LIMIT_MS + (await stat(videoPath)).size / SLOWEST_BYTES_PER_MS
    try {
      const ffmpegExecMs = await runAudioMux(args, limitMs, options, owner)
      console.log('[native-video-export] Audio mux completed', { ffmpegExecMs, audioMode: options.audioMode })
      await rm(videoPath, { force: true }).catch(() => {})
      owner.signal?.throwIfAborted()
      return { outputPath, metrics: { ffmpegExecMs } }
    } catch (error) {
      await rm(outputPath, { force: true }).catch(() => {})
      throw error
    }
  } finally {
    if (editedAudioTempPath && isAppManagedExportTemp(editedAudioTempPath)) await deleteExportTemp(editedAudioTempPath)
  }
}

/** Muxes a file that the page has written itself. Discarding that file ends the mux. */
export async function muxExportTemp(tempPath: string, options: ExportAudioMuxOptions): Promise<{ tempPath: string; metrics: MuxedExport['metrics'] }> {
  try {
    const { outputPath, metrics } = await readExportTemp(tempPath, (signal) => muxExportAudio(tempPath, options, { signal }))
    unregisterExportTemp(tempPath)
    registerExportTemp(outputPath)
    return { tempPath: outputPath, metrics }
  } catch (error) {
    await deleteExportTemp(tempPath)
    throw error
  }
}

async function writeSound(tempPath: string, args: string[], limitMs = SHORTEST_LIMIT_MS): Promise<void> {
  const run = await readExportTemp(tempPath, (signal) => runTrackedProcess(getFfmpegPath(), [...begin, ...args, tempPath], limitMs, { signal }))
  if (!run.success) throw new Error(describeProcessFailure(run))
}

/**
 * Cuts, paces and encodes the sound of a film whose pictures are still being drawn, into an export's own file. What it
 * answers leaves only copying for the end. Discarding the file ends it.
 */
export async function encodeExportSound(options: ExportAudioMuxOptions, tempPath: string): Promise<ExportAudioMuxOptions> {
  const audioPath = await muxedSound(options)
  if (!audioPath) return options
  if (isCopied(options)) {
    if (await readExportTemp(tempPath, (signal) => isSoundInStep(audioPath, signal))) return options
    options = { ...options, audioSourceCodec: undefined }
  }
  const { outputDurationSec, editedAudioTempPath } = options
  const lengthSec = isLength(outputDurationSec) ? outputDurationSec : 0
  // The pictures are drawn meanwhile, and leave a slow machine little for the sound of hours.
  await writeSound(tempPath, [
    ...inputOf(audioPath), ...soundMapping(options, 0), ...soundCodec(options),
    ...(lengthSec ? ['-t', lengthSec.toFixed(3)] : []),
  ], SHORTEST_LIMIT_MS + lengthSec * 1000)
  if (editedAudioTempPath) await deleteExportTemp(editedAudioTempPath)
  return { audioMode: 'edited-track', editedTrackStrategy: 'offline-render-fallback', editedAudioTempPath: tempPath, isEncoded: true, outputDurationSec }
}

/** Writes all that a file lets us hear into an export's own WAV. Discarding the WAV ends it. */
export async function decodeSound(mediaPath: string, tempPath: string): Promise<void> {
  await writeSound(tempPath, [...inputOf(mediaPath), '-map', '0:a:0', '-af', inTime, '-ar', '48000', '-c:a', 'pcm_s16le', '-rf64', 'auto'])
}
