import { join } from 'node:path'
import { errorText } from '../../bridge/error-text'
import { getFfmpegPath, inputOf } from '../media/ffmpeg'
import { runProgram } from '../../desktop/run-program'
import { companionTracks, readTrackStartDelay } from '../library/companion-audio'
import { currentRecording } from '../library/current-recording'
import { resolveRecordingSession } from '../library/recording-session'
import { stat } from '../storage/answering-files'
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

/**
 * Where voices may be, the clearest first: of a call the microphone has one's own, and what the system played the other's. The
 * webcam may have heard what nothing else has.
 */
async function speechSources(videoPath: string): Promise<SpeechSource[][]> {
  const tracks = await Promise.all((await companionTracks(videoPath)).map(async ({ path, isMicrophone }) => ({
    path, isMicrophone, label: isMicrophone ? 'microphone recording' : 'system sound', startMs: (await readTrackStartDelay(path)) ?? 0,
  })))
  const { session } = currentRecording
  const { webcamPath, timeOffsetMs } = (session?.videoPath === videoPath ? session : await resolveRecordingSession(videoPath)) ?? {}
  const webcam = webcamPath && webcamPath !== videoPath ? [{ path: webcamPath, label: 'linked webcam recording', startMs: timeOffsetMs ?? 0 }] : []
  const [voices, system] = [true, false].map((isVoice) => tracks.filter(({ isMicrophone }) => isMicrophone === isVoice))
  // Beside a microphone's own file, the video's sound is the system's.
  const video = { path: videoPath, startMs: 0, ...(voices.length > 0 && { label: 'system sound' }) }
  return [[...voices, video, ...system], webcam]
}

/** The recording has no sound, or nobody speaks in it. */
export class NobodySpeaks extends Error {}

export interface SpeechTrack extends Omit<SpeechSource, 'path'> {
  /** A sound file with one channel at 16 kHz. */
  wavPath: string
}

/** No voice is as soft as this, and speech programs hear words in silence. */
const SILENCE_DB = -60
const isSilent = (report: string) => /max_volume: -inf/.test(report) || Number(/max_volume: (-?[\d.]+) dB/.exec(report)?.[1] ?? 0) < SILENCE_DB

/** Writes the tracks of the recording that may hold voices as WAV files, those that belong together at once, until their reader has heard somebody. */
export async function* extractSpeech(videoPath: string, folder: string, signal: AbortSignal): AsyncGenerator<SpeechTrack[]> {
  const groups = await speechSources(videoPath)
  const failures: { path: string; label?: string; error: string }[] = []
  let written = 0
  for (const sources of groups) {
    const tracks: SpeechTrack[] = []
    for (const { path, ...source } of sources) {
      const wavPath = join(folder, `speech-${++written}.wav`)
      try {
        if (await extractTrack(path, wavPath, signal)) tracks.push({ ...source, wavPath })
      } catch (error) {
        signal.throwIfAborted()
        if (saysDiskFull(errorText(error))) throw error
        failures.push({ path, label: source.label ?? 'recording', error: errorText(error) })
      }
    }
    if (tracks.length > 0) yield tracks
  }
  if (failures.length < groups.flat().length) return
  console.warn('[auto-captions] No audio source candidate could be extracted:', failures)
  throw new NobodySpeaks(
    'No audio was found to transcribe in the saved recording file. Captions need an audio track. If this recording should have contained sound, the recording was saved without an audio stream.',
  )
}

/** Writes the sound of one file; false when nothing is to be heard in it. */
async function extractTrack(path: string, wavPath: string, signal: AbortSignal): Promise<boolean> {
  const { size } = await stat(path)
  // Where the sound begins late or has holes, it is silent: captions keep their time.
  const inTime = ['-af', 'aresample=async=1:first_pts=0,volumedetect']
  const args = ['-y', '-copyts', ...inputOf(path), '-map', '0:a:0', '-vn', ...inTime, '-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', wavPath]
  const { code, stderr } = await runProgram(getFfmpegPath(), args, { timeLimitMs: SHORTEST_LIMIT_MS + size / BYTES_PER_MS, signal })
  // FFmpeg reports success also when the disk has no room for the end of the file.
  if (saysDiskFull(stderr)) throw new Error(plainFailure(stderr))
  if (code !== 0) throw new Error(stderr.trim().split('\n').at(-1) || 'FFmpeg was ended')
  return !isSilent(stderr)
}
