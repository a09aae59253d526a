// Turns the speech of a recording into captions, on this machine.

import { constants } from 'node:fs'
import { join } from 'node:path'
import type { CaptionsRequest, HeardCue } from '../../bridge/caption-records'
import { runProgram } from '../../desktop/run-program'
import { access, readFile, stat } from '../storage/answering-files'
import { toLocalPath } from '../storage/paths'
import { withTempFolder } from '../storage/temp-folders'
import { joinTalks } from './join-talks'
import { extractSpeech, NobodySpeaks } from './speech-sound'
import { parseSrtCues, parseWhisperJson } from './whisper-cues'
import { findWhisperRuntime, type WhisperRuntime } from './whisper-runtime'

/**
 * Floor of the time limit, half an hour. With twenty times the speech allowed, it decides for
 * sound shorter than 90 seconds.
 */
const SHORTEST_LIMIT_MS = 30 * 60_000
/** Slow machines take several times as long as the speech lasts. */
const LIMIT_PER_SPEECH = 20
/**
 * Turns the size of a sound file into its length: 960,000 bytes count as 30,000 ms.
 */
const WAV_BYTES_PER_MS = 32
const MOST_OUTPUT_BYTES = 20 * 1024 * 1024

export interface Captioning {
  signal: AbortSignal
  onProgress: (percent: number) => void
}

export interface Captions {
  cues: readonly HeardCue[]
  /** Null when it was the recording itself that was listened to. */
  sourceLabel: string | null
}

/**
 * Sources come in groups, and the first group in which anything is heard gives the captions. The
 * sound files and the speech program's output lie in a temporary folder, so the cues have to be
 * read before the callback ends.
 */
export async function generateCaptionCues(request: CaptionsRequest, captioning: Captioning): Promise<Captions> {
  const videoPath = toLocalPath(request.videoPath)
  if (!videoPath) throw new Error('Missing source video path.')
  const runtime = await findWhisperRuntime(request.whisperExecutablePath)
  const modelPath = toLocalPath(request.whisperModelPath) ?? ''
  // Checked before any sound is extracted, so a missing model is told at once. A request without a
  // model path ends here too, since it becomes an empty path.
  await access(modelPath, constants.R_OK).catch(() => {
    throw new Error('The Whisper model is not there any more. Download it again, or choose another model file.')
  })

  return withTempFolder('captions', async (folder) => {
    for await (const tracks of extractSpeech(videoPath, folder, captioning.signal)) {
      let cues: readonly HeardCue[] = []
      const labels = new Set<string>()
      for (const [index, { wavPath, startMs, label }] of tracks.entries()) {
        // Spreads the percent over the tracks of this group: the second of two at 50 gives (100 +
        // 50) / 2 = 75. The next group starts from 0 again.
        const onProgress = (percent: number) => captioning.onProgress(Math.round((100 * index + percent) / tracks.length))
        const files = { wav: wavPath, output: join(folder, `whisper-${index}`) }
        const heard = await recognise(runtime, modelPath, files, request.language?.trim() || 'auto', { ...captioning, onProgress })
        // The cues must be in the recording's time before they are joined, because the tracks may
        // start at different moments.
        const joined = joinTalks(cues, startingLater(heard, startMs))
        // A track that added no cue, for instance because another voice covered it, is not named
        // as a source.
        if (joined.length > cues.length && label) labels.add(label)
        cues = joined
      }
      // Whoever records a call or a lecture may say nothing.
      if (cues.length > 0) return { cues, sourceLabel: labels.size > 0 ? [...labels].join(' and the ') : null }
    }
    throw new NobodySpeaks('Whisper completed, but no caption cues were produced.')
  })
}

/** Builds from before it could write words say one of these. */
const refusesJson = (errors: string) => /unknown argument|output-json-full|output-json|ojf|\boj\b/i.test(errors)

async function recognise(
  { program, args }: WhisperRuntime,
  modelPath: string,
  files: { wav: string; output: string },
  language: string,
  { signal, onProgress }: Captioning,
): Promise<HeardCue[]> {
  const { size } = await stat(files.wav)
  // Ten minutes of speech may take 200 minutes.
  const timeLimitMs = Math.max(SHORTEST_LIMIT_MS, (size / WAV_BYTES_PER_MS) * LIMIT_PER_SPEECH)
  const run = (extra: string[]) => {
    const order = ['-m', modelPath, '-f', files.wav, '-osrt', '-of', files.output, '-l', language, '-np', ...extra]
    const readProgress = (text: string) => {
      // One piece of output can hold several reports, and the last is the newest.
      const percent = [...text.matchAll(/progress\s*=\s*(\d+)%/g)].at(-1)?.[1]
      if (percent !== undefined) onProgress(Math.min(100, Number(percent)))
    }
    return runProgram(program, [...args, ...order], { timeLimitMs, maxOutputBytes: MOST_OUTPUT_BYTES, signal, onErrorText: readProgress })
  }

  let result = await run(['-pp', '-ojf'])
  // Taken from the first run on purpose: after the second, which asks for no JSON, the code is 0
  // as well, but there are no words to read.
  const hasWords = result.code === 0
  if (!hasWords && refusesJson(result.stderr)) {
    console.warn('[auto-captions] Whisper runtime does not support JSON full output, retrying with SRT only:', result.stderr.trim())
    result = await run([])
  }
  if (result.timedOut) throw new Error('Speech recognition took too long and was ended.')
  if (result.code !== 0) throw new Error(lastWords(result.stderr) || 'The speech program ended without a word.')
  const words = hasWords ? parseWhisperJson(await readFile(`${files.output}.json`).catch(() => Buffer.from('{}'))) : []
  // SRT is written in both runs, so it serves when the JSON is missing or gives nothing. If it is
  // missing too, the caller gets no cues and tries the next source.
  return words.length > 0 ? words : parseSrtCues(await readFile(`${files.output}.srt`, 'utf8').catch(() => ''))
}

/**
 * Progress goes to the same stream as errors, so it is skipped: "error: No memory" followed by
 * "progress = 40%" gives "No memory".
 */
const lastWords = (errors: string) =>
  errors.trim().split('\n').filter((line) => !line.includes('progress =')).at(-1)?.replace(/^error:\s*/i, '').trim()

/** From the time of the file that was listened to into the recording's. */
function startingLater(cues: HeardCue[], offsetMs: number): HeardCue[] {
  if (offsetMs === 0) return cues
  const moved = <Timed extends { startMs: number; endMs: number }>(timed: Timed): Timed => {
    // With an offset of -500, a cue from 400 to 600 becomes 0 to 100, and one from 100 to 400 is
    // dropped below. An end stays at least 1 ms after its start.
    const startMs = Math.max(0, timed.startMs + offsetMs)
    return { ...timed, startMs, endMs: Math.max(startMs + 1, timed.endMs + offsetMs) }
  }
  return cues
    .filter(({ endMs }) => endMs + offsetMs > 0)
    .map((cue) => ({ ...moved(cue), ...(cue.words && { words: cue.words.map(moved) }) }))
}
