// One file for each take that says, step by step, what its recorder wrote and what came of it.

import { isJsonObject, readJsonOrNull, writeJsonFile, type JsonObject } from '../storage/json-file'
import { runProgram } from '../../desktop/run-program'
import { getFfprobePath, inputOf, printedDuration, runFfmpeg } from '../media/ffmpeg'
import { readTrackStartDelay } from '../library/companion-audio'
import { basePath, DIAGNOSTICS_SUFFIX, fileSize } from '../media/recording-files'

/**
 * Each reported step makes the code probe the take's video and its separate sound files side by
 * side, join the findings to the step, and write the take's JSON record anew with that event at
 * the end. Figures that the probes cannot get become null, so a damaged film still yields an
 * event. Calls for one take must follow one another, as each reads the whole list of events and
 * writes it back.
 */
const DIAGNOSTICS_VERSION = 1
const MAX_PROCESS_OUTPUT = 12_000

/** What a step reports about itself. */
export interface RecordingStep {
  backend?: string
  phase: 'stop' | 'mux-start' | 'mux-complete' | 'mux-error' | 'mic-sidecar'
  outputPath?: string | null
  systemAudioPath?: string | null
  microphonePath?: string | null
  expectedDurationMs?: number
  error?: string
  details?: JsonObject
  /** Everything that the capture program printed. */
  processOutput?: string
}

const diagnosticsPath = (videoPath: string) => basePath(videoPath) + DIAGNOSTICS_SUFFIX

/**
 * Zero, negative numbers and text such as "N/A" all become null, so that a `??` after it moves on
 * to the next source.
 */
const positive = (value: unknown) => (Number(value) > 0 ? Number(value) : null)

/**
 * Takes a fraction as ffprobe prints it: "30000/1001" gives about 29.97, while "0/0" or a missing
 * value gives null.
 */
function frameRate(text: unknown): number | null {
  const [numerator, denominator] = String(text).split('/').map(positive)
  return numerator && denominator ? numerator / denominator : null
}

async function probeStream(path: string): Promise<JsonObject | null> {
  const entries = 'stream=duration,nb_frames,nb_read_frames,avg_frame_rate,r_frame_rate'
  const args = ['-v', 'error', '-select_streams', 'v:0', '-show_entries', entries, '-of', 'json', path]
  try {
    const run = await runProgram(getFfprobePath(), args, { timeLimitMs: 30_000, maxOutputBytes: 2 * 1024 * 1024 })
    if (run.code !== 0) return null
    // Without a video stream this is undefined, and reading its rate below throws into the catch,
    // which answers null.
    const stream = JSON.parse(run.stdout).streams[0]
    const rate = frameRate(stream.avg_frame_rate) ?? frameRate(stream.r_frame_rate)
    const frames = positive(stream.nb_read_frames) ?? positive(stream.nb_frames)
    // A stream that states no duration gets one from its frames: 300 at a rate of 30 make 10
    // seconds.
    return {
      durationSeconds: positive(stream.duration) ?? (frames && rate ? frames / rate : null),
      frameCount: frames && Math.round(frames),
      frameRate: rate,
    }
  } catch {
    return null
  }
}

async function probeMedia(path: string | null | undefined, kind: 'video' | 'audio'): Promise<JsonObject | null> {
  if (!path) return null
  const sizeBytes = await fileSize(path)
  if (sizeBytes === null) return { path, exists: false }
  // FFmpeg given an input but no output prints the file's details to stderr and ends with an error
  // code, so the code is not looked at.
  const printed = await runFfmpeg([...inputOf(path), '-hide_banner'], 5_000).then((run) => run.stderr, () => '')
  const probe = { path, exists: true, sizeBytes, containerDurationSeconds: printedDuration(printed) }
  return kind === 'video' ? { ...probe, stream: await probeStream(path) } : { ...probe, startDelayMs: await readTrackStartDelay(path) }
}

function endOfOutput(text: string | undefined): string | undefined {
  if (text === undefined || text.length <= MAX_PROCESS_OUTPUT) return text
  // The end is kept: of 15,000 characters the first 3,000 go. The note comes on top of the limit.
  return `${text.slice(-MAX_PROCESS_OUTPUT)}\n[tavrix: truncated to last ${MAX_PROCESS_OUTPUT} chars]`
}

async function readDiagnostics(path: string): Promise<{ createdAt: unknown; events: unknown[] }> {
  const file = await readJsonOrNull(path)
  // Raising the version makes older records count as broken: their events are lost at the next
  // write.
  if (isJsonObject(file) && file.version === DIAGNOSTICS_VERSION && Array.isArray(file.events)) {
    return { createdAt: file.createdAt, events: file.events }
  }
  // A missing or broken one is begun anew.
  return { createdAt: new Date().toISOString(), events: [] }
}

/** Adds a step to the take's record and answers the record's path. Rejects only when it cannot be written. */
export async function appendRecordingDiagnostics(videoPath: string, step: RecordingStep): Promise<string> {
  // Taken before the probes, which may last many seconds, so that it stays close to the step
  // itself.
  const timestamp = new Date().toISOString()
  const [video, systemAudio, microphone] = await Promise.all([
    probeMedia(videoPath, 'video'),
    probeMedia(step.systemAudioPath, 'audio'),
    probeMedia(step.microphonePath, 'audio'),
  ])
  // `processOutput` must come after the spread, or the uncut text would replace the shortened one.
  const event = { timestamp, ...step, processOutput: endOfOutput(step.processOutput), media: { video, systemAudio, microphone } }
  const path = diagnosticsPath(videoPath)
  const { createdAt, events } = await readDiagnostics(path)
  await writeJsonFile(path, {
    version: DIAGNOSTICS_VERSION,
    createdAt,
    updatedAt: new Date().toISOString(),
    videoPath,
    diagnosticsPath: path,
    events: [...events, event],
    latest: event,
  })
  return path
}
