import { stat } from 'node:fs/promises'
import { errorText } from '../../bridge/error-text'
import { getFfmpegPath, inputOf } from '../media/ffmpeg'
import { runProgram } from '../../desktop/run-program'
import { companionTracks, readTrackStartDelay } from '../library/companion-audio'
import { currentRecording } from '../library/current-recording'
import { resolveRecordingSession } from '../library/recording-session'
import { plainFailure, saysDiskFull } from '../storage/plain-failure'

const SHORTEST_LIMIT_MS = 5 * 60_000
/** Reading goes on at least this fast, also from slow disks. */
const BYTES_PER_MS = 5000

interface SpeechSource {
  path: string
  /** Undefined for the recording itself. */
  label?: string
  /** How much later than the recording it begins. */
  startMs: number
}

/** Where a voice may be, the likeliest first: a recording may hold only what the system played. */
async function speechSources(videoPath: string): Promise<SpeechSource[]> {
  const tracks = await Promise.all((await companionTracks(videoPath)).map(async ({ path, isMicrophone }) => ({
    path, isMicrophone, label: isMicrophone ? 'microphone recording' : 'system sound', startMs: (await readTrackStartDelay(path)) ?? 0,
  })))
  const { session } = currentRecording
  const { webcamPath, timeOffsetMs } = (session?.videoPath === videoPath ? session : await resolveRecordingSession(videoPath)) ?? {}
  const webcam = webcamPath && webcamPath !== videoPath ? [{ path: webcamPath, label: 'linked webcam recording', startMs: timeOffsetMs ?? 0 }] : []
  const [voices, system] = [true, false].map((isVoice) => tracks.filter(({ isMicrophone }) => isMicrophone === isVoice))
  // A recorded call or lecture has only what the system played.
  return [...voices, { path: videoPath, startMs: 0 }, ...system, ...webcam]
}

/** Writes what may be the recording's speech as a WAV file with one channel at 16 kHz, one source after the other, until its reader has heard somebody. */
export async function* extractSpeech(videoPath: string, wavPath: string, signal: AbortSignal): AsyncGenerator<SpeechSource> {
  const ffmpeg = getFfmpegPath()
  const sources = await speechSources(videoPath)
  const failures: { path: string; label?: string; error: string }[] = []
  for (const source of sources) {
    try {
      const { size } = await stat(source.path)
      // Where the sound begins late or has holes, it is silent: captions keep their time.
      const inTime = ['-af', 'aresample=async=1:first_pts=0']
      const args = ['-y', '-copyts', ...inputOf(source.path), '-map', '0:a:0', '-vn', ...inTime, '-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', wavPath]
      const { code, stderr } = await runProgram(ffmpeg, args, { timeLimitMs: SHORTEST_LIMIT_MS + size / BYTES_PER_MS, signal })
      // It reports success also when the disk has no room for the end of the file.
      if (saysDiskFull(stderr)) throw new Error(plainFailure(stderr))
      if (code !== 0) throw new Error(stderr.trim().split('\n').at(-1) || 'FFmpeg was ended')
    } catch (error) {
      signal.throwIfAborted()
      if (saysDiskFull(errorText(error))) throw error
      failures.push({ path: source.path, label: source.label ?? 'recording', error: errorText(error) })
      continue
    }
    yield source
  }
  if (failures.length < sources.length) return
  console.warn('[auto-captions] No audio source candidate could be extracted:', failures)
  throw new Error(
    'No audio was found to transcribe in the saved recording file. Captions need an audio track. If this recording should have contained sound, the recording was saved without an audio stream.',
  )
}
