// Whether a program made the whole film: its frames and its length against what was asked for.

import { runProgram } from '../../../desktop/run-program'
import { clampRange, isRecord, toNumber } from '../../../pages/model/values'
import { getFfprobePath } from '../../media/ffmpeg'

export interface ExpectedVideo {
  durationSec: number
  targetFrames: number
}

/**
 * Null means that FFprobe gave no figure above zero. A stream that reports a length of 0 therefore
 * counts as one whose length is missing.
 */
export interface VideoStreamStats {
  durationSec: number | null
  frameCount: number | null
}

/**
 * The fixed share of the time limit, so that even a very short film leaves time to start the
 * program and read the file.
 */
const PROBE_LIMIT_MS = 120_000
/** Even a processor that decodes slower than the film plays gets to its end. */
const SLOWEST_DECODE_PACE = 4

/**
 * At least 95 percent of the frames, rounded down, and never fewer than one: 10 asked for gives
 * 9.5, so 9 will do, while 0 or 1 asked for still needs 1. Extra frames are no issue.
 */
const leastFrames = ({ targetFrames }: ExpectedVideo) => Math.max(1, Math.floor(0.95 * Math.max(1, Math.round(targetFrames))))
/**
 * Two percent of the length, held between half a second and two seconds: 10 s allows 0.5, 60 s
 * allows 1.2, and from 100 s on it stays at 2.
 */
const tolerance = (seconds: number) => clampRange(0.02 * seconds, 0.5, 2)
const positive = (value: unknown) => (toNumber(value) > 0 ? toNumber(value) : null)

const missingFrames = (what: string, count: number, expected: ExpectedVideo) =>
  count < leastFrames(expected) ? [`${what} ${count} below expected minimum ${leastFrames(expected)}`] : []

/**
 * Too long counts as much as too short, and a difference of exactly the tolerance passes: for 10
 * s, anything from 9.5 to 10.5 is accepted.
 */
const wrongLength = (what: string, seconds: number, { durationSec }: ExpectedVideo) =>
  Math.abs(seconds - durationSec) > tolerance(durationSec)
    ? [`${what} ${seconds.toFixed(3)}s differs from expected ${durationSec.toFixed(3)}s`] : []

/** Counts what is in the file, not what its index says: that also of a file that was cut off. */
export async function probeVideoStreamStats(path: string, lengthSec: number, signal?: AbortSignal): Promise<VideoStreamStats> {
  // A film of 60 s gets 120,000 + 240,000 ms, which is six minutes. Each of the two possible
  // probes has this whole limit to itself.
  const timeLimitMs = PROBE_LIMIT_MS + lengthSec * 1000 * SLOWEST_DECODE_PACE
  const probe = async (count: 'packets' | 'frames') => {
    // Only the first video stream is looked at. Counting packets reads through the file without
    // decoding, whereas counting frames decodes all of it.
    const args = ['-v', 'error', '-select_streams', 'v:0', `-count_${count}`, '-show_entries', `stream=duration,nb_read_${count}`, '-of', 'json', path]
    const { code, stdout, stderr } = await runProgram(getFfprobePath(), args, { timeLimitMs, maxOutputBytes: 2 * 1024 * 1024, signal })
    if (code !== 0) throw new Error(stderr.trim() || 'FFprobe could not read the native video')
    const stream = JSON.parse(stdout).streams?.[0]
    // A file without a video stream gives an empty list, so the entry is undefined and ends here
    // instead of failing on a property read.
    if (!isRecord(stream)) throw new Error('Unable to parse native video stream stats from FFprobe output')
    return { durationSec: positive(stream.duration), frameCount: positive(stream[`nb_read_${count}`]) }
  }
  const counted = await probe('packets')
  // The slow count runs only when the quick one gave no number. Its result replaces the first one
  // whole, the duration included.
  return counted.frameCount === null ? probe('frames') : counted
}

export function validateVideoStreamStats({ durationSec, frameCount }: VideoStreamStats, expected: ExpectedVideo): string[] {
  return [
    ...(frameCount === null ? ['missing video frame count'] : missingFrames('video frames', frameCount, expected)),
    ...(durationSec === null ? ['missing video stream duration'] : wrongLength('video stream duration', durationSec, expected)),
  ]
}

export async function validateNativeVideoOutput(path: string, expected: ExpectedVideo, signal?: AbortSignal): Promise<void> {
  const issues = validateVideoStreamStats(await probeVideoStreamStats(path, expected.durationSec, signal), expected)
  if (issues.length > 0) throw new Error(`Native video output is invalid: ${issues.join('; ')}`)
}

/** JSON numbers or texts that read as one; null for all else. */
function figure(value: unknown): number | null {
  // Blank text must become NaN before the conversion, so that it ends as null and not as some
  // number.
  const number = typeof value === 'string' && !value.trim() ? NaN : toNumber(value)
  return typeof value !== 'boolean' && Number.isFinite(number) ? number : null
}

/**
 * A count of 0 is a shortfall here, not a missing count. Without `seconds` the length comes from
 * `mediaMs`, 12500 giving 12.5, and when both are absent the length goes unchecked.
 */
export function validateWindowsGpuSummary(summary: Record<string, unknown>, expected: ExpectedVideo): string[] {
  const frames = figure(summary.frames)
  const mediaMs = figure(summary.mediaMs)
  const seconds = figure(summary.seconds) ?? (mediaMs === null ? null : mediaMs / 1000)
  return [
    ...(frames === null ? ['missing Windows GPU frame count'] : missingFrames('Windows GPU frames', frames, expected)),
    ...(seconds === null ? [] : wrongLength('Windows GPU duration', seconds, expected)),
  ]
}

/** `carriesSound`: the compositor has put the sound in, which must then follow the recording's own times. */
export function validateCudaCompositorSummary(summary: Record<string, unknown>, expected: ExpectedVideo, carriesSound: boolean): string[] {
  const { nativeSummary, outputVideo, outputAudio } = summary
  // Anything that is no record is replaced by an empty one, so the reads below give null instead
  // of throwing.
  const native = isRecord(nativeSummary) ? nativeSummary : {}
  const video = isRecord(outputVideo) ? outputVideo : {}
  const audioSec = isRecord(outputAudio) ? figure(outputAudio.duration) : null
  const [frames, videoFrames, videoSec] = [native.frames, video.nb_frames, video.duration].map(figure)
  // One matching mode out of the three is enough, in upper or lower case and anywhere in the text.
  const followsTimes = [native.sourceTimestampMode, native.timelineMode, native.selectionStage]
    .some((mode) => typeof mode === 'string' && /pts|timestamp/i.test(mode))
  return [
    ...(isRecord(outputVideo) ? [] : ['missing output video probe']),
    ...(carriesSound && !followsTimes ? ['CUDA timeline mode is not timestamp-aligned for audio export'] : []),
    ...(carriesSound ? soundIssues(isRecord(outputAudio), audioSec) : []),
    ...(frames === null ? ['missing native frame count'] : missingFrames('native frames', frames, expected)),
    ...(videoFrames === null ? [] : missingFrames('output video frames', videoFrames, expected)),
    ...(videoSec === null ? [] : wrongLength('output video duration', videoSec, expected)),
    ...(audioSec !== null && audioSec > 0 ? wrongLength('output audio duration', audioSec, expected) : []),
  ]
}

/**
 * Gives one issue at most. A length of zero or less is reported here alone, because the caller
 * compares only lengths above zero with the film.
 */
function soundIssues(hasAudio: boolean, audioSec: number | null): string[] {
  if (!hasAudio) return ['missing output audio stream']
  if (audioSec === null) return ['missing output audio duration']
  return audioSec > 0 ? [] : ['output audio duration is not positive']
}
