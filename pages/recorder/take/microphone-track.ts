// The microphone, recorded by the page beside a capture program that cannot. The host lays the track under the video
// by the times that are noted here.

import type { AppApi } from '../../../bridge/operations'
import type { JsonRecord, MicrophoneChunkEvent, MicrophoneSidecarMeta } from '../../../bridge/records'
import { RecordedTime } from '../../../bridge/recorded-time'
import { steadyNow } from '../../../bridge/steady-time'
import { describeError } from '../../shell/describe-error'
import { releaseDevices } from '../devices/release-devices'
import { buildMicrophoneConstraints, microphoneBitRate, recorderSliceMs, type MicrophoneProfile } from './media-choices'

const mimeType = 'audio/webm;codecs=opus'

export interface MicrophoneChoice {
  deviceId?: string
  profile: MicrophoneProfile
  requestedProfile: string | null
  /** The file takes no more; what was written until then is kept. */
  onTrouble: (message: string) => void
}

/** From a word to its piece of the recording: 125 and 146 ms in the takes that were measured. */
const SOUND_ON_ITS_WAY_MS = 135
/** The same on a busy machine. */
const LAST_WORD_MS = 300
/** The engine does not tell when a wireless microphone has gone, and finds out itself only when it is asked. */
const DEVICE_CHECK_MS = 500
/** By then the sound comes steadily, and its pieces tell where it began. */
const NOTED_PIECES = 64

export class MicrophoneTrack {
  /** The host's file; null when it could not be opened, and the sound waits here for the end. */
  private readonly file: Promise<string | null>
  private openFile: (file: Promise<string | null> | null) => void = () => {}
  private readonly pieces: Blob[] = []
  private writing = Promise.resolve()
  /** Nothing more is written. */
  private isCut = false
  private readonly events: MicrophoneChunkEvent[] = []
  private time = new RecordedTime(0)
  /** The video's. */
  private take = new RecordedTime(0)
  private notedStretches = ''
  private meta: MicrophoneSidecarMeta
  private readonly recorder: MediaRecorder
  private isAskedToEnd = false
  /** The moment after which nothing belongs to the take. */
  private stoppedAt = Infinity
  /** After its last piece; also when the microphone was pulled out. */
  private readonly ended: Promise<void>
  private readonly checking: ReturnType<typeof setInterval>
  /** When the microphone was last known to be there. */
  private seenAt = steadyNow()

  private constructor(
    private readonly host: AppApi, private readonly stream: MediaStream, meta: MicrophoneSidecarMeta, onTrouble: (message: string) => void,
  ) {
    this.recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond: microphoneBitRate })
    this.recorder.ondataavailable = ({ data }) => {
      if (!data.size) return
      this.note(data)
      this.writing = this.writing.then(() => this.write(data)).catch((error: unknown) => {
        if (this.isCut) return
        // Sound after a hole would be heard too early.
        this.isCut = true
        onTrouble(describeError(error))
      })
    }
    this.ended = new Promise((resolve) => {
      this.recorder.onstop = () => {
        if (!this.isAskedToEnd) onTrouble('The connection to the microphone was lost.')
        resolve()
      }
    })
    const [track] = stream.getAudioTracks()
    // With the sound server the track ends, but a recorder of sound alone goes on without a word.
    track.addEventListener('ended', () => this.lose())
    this.checking = setInterval(() => void this.check(track), DEVICE_CHECK_MS)
    this.meta = meta
    this.file = new Promise((resolve) => { this.openFile = resolve })
  }

  /** Opens the microphone; `start` then begins at once. */
  static async open(host: AppApi, { deviceId, profile, requestedProfile, onTrouble }: MicrophoneChoice): Promise<MicrophoneTrack> {
    const constraints = buildMicrophoneConstraints(deviceId, profile)
    const stream = await navigator.mediaDevices.getUserMedia(constraints)
    const inputs = await listAudioInputs()
    try {
      return new MicrophoneTrack(host, stream, {
        browserMicrophoneProfile: profile,
        ...(requestedProfile && { requestedBrowserMicrophoneProfile: requestedProfile }),
        requestedConstraints: constraints as JsonRecord,
        mediaTrackSettings: snapshotAudioTrackSettings(stream),
        ...(inputs.length && { audioInputDevices: inputs }),
      }, onTrouble)
    } catch (error) {
      releaseDevices(stream)
      throw error
    }
  }

  /** May begin before the video. False when the microphone was pulled out since. */
  start(): boolean {
    try {
      this.recorder.start(recorderSliceMs)
    } catch {
      this.release()
      return false
    }
    this.time = new RecordedTime(steadyNow())
    return true
  }

  /** `take`: the video's clock. What was heard before its first picture is left out in the end. */
  placeBeside(take: RecordedTime): void {
    this.take = take
    const videoStartedAtMs = take.startedAt
    this.meta = {
      ...this.meta,
      startDelayMs: Math.max(0, this.time.startedAt - videoStartedAtMs),
      leadMs: Math.max(0, videoStartedAtMs - this.time.startedAt),
      mediaRecorder: { mimeType: this.recorder.mimeType, audioBitsPerSecond: microphoneBitRate, timesliceMs: recorderSliceMs },
    }
    this.openFile(this.host.openMicrophoneRecording(this.meta).then((answer) => answer.recordingId ?? null, () => null))
  }

  pause(): void {
    if (this.recorder.state !== 'recording') return
    this.recorder.requestData()
    this.recorder.pause()
    this.time.pause(steadyNow())
  }

  resume(): void {
    if (this.recorder.state !== 'paused') return
    this.recorder.resume()
    this.time.resume(steadyNow())
  }

  /** Ends the track, as soon as the last word has come, and waits until all of it is written. */
  async stop(): Promise<void> {
    if (!this.isAskedToEnd) {
      this.stoppedAt = Math.min(this.stoppedAt, steadyNow())
      this.isAskedToEnd = true
      if (this.recorder.state === 'recording') await new Promise((resolve) => setTimeout(resolve, LAST_WORD_MS))
      if (this.recorder.state !== 'inactive') this.recorder.stop()
    }
    await this.ended
    this.release()
    await this.writing
  }

  async discard(): Promise<void> {
    this.isAskedToEnd = true
    this.isCut = true
    this.recorder.ondataavailable = null
    if (this.recorder.state !== 'inactive') this.recorder.stop()
    this.release()
    // Without a video there never was one.
    this.openFile(null)
    await this.writing
    const recordingId = await this.file
    if (recordingId) await this.host.discardPageRecording(recordingId).catch(() => {})
  }

  /** Stores the ended track beside the video, or beside what is left of a take whose video could not be stored. */
  async store(videoPath: string | null): Promise<void> {
    await this.stop()
    if (!this.events.length) return this.discard()
    const meta = {
      ...this.meta,
      stretches: this.take.stretchesIn(this.time, SOUND_ON_ITS_WAY_MS, this.stoppedAt),
      chunkEvents: this.events,
      ...(this.time.pauses.length && { pauseIntervals: this.time.pauses.map((pause) => this.intervalOf(pause)) }),
    }
    const recordingId = await this.file
    if (!recordingId && !videoPath) return
    const answer = recordingId
      ? await this.host.finishMicrophoneRecording(recordingId, videoPath, meta)
      : await this.host.storeMicrophoneSidecar(await new Blob(this.pieces, { type: mimeType }).arrayBuffer(), videoPath!, meta)
    if (!answer.success) throw new Error(answer.message ?? answer.error ?? 'Failed to save the fallback microphone audio track')
  }

  /** In the place of a microphone that was pulled out the sound server gives another source, even the system's own sound. */
  private async check(track: MediaStreamTrack): Promise<void> {
    const askedAt = steadyNow()
    const { deviceId } = track.getSettings()
    const devices = await navigator.mediaDevices.enumerateDevices()
    if (devices.some((device) => device.kind === 'audioinput' && device.deviceId === deviceId)) {
      this.seenAt = askedAt
      return
    }
    this.stoppedAt = Math.min(this.stoppedAt, this.seenAt)
    this.lose()
  }

  private lose(): void {
    if (this.recorder.state !== 'inactive') this.recorder.stop()
    this.release()
  }

  private release(): void {
    clearInterval(this.checking)
    releaseDevices(this.stream)
  }

  private async write(piece: Blob): Promise<void> {
    if (this.isCut) return
    const recordingId = await this.file
    if (!recordingId) return void this.pieces.push(piece)
    const answer = await this.host.appendPageRecording(recordingId, await piece.arrayBuffer())
    if (!answer.success) throw new Error(answer.message ?? answer.error ?? 'The narration could not be written.')
    await this.noteFor(recordingId)
  }

  /** What a narration that breaks off with the application needs to be laid under the video. */
  private async noteFor(recordingId: string): Promise<void> {
    const count = this.events.length
    const stretches = this.take.stretchesIn(this.time, SOUND_ON_ITS_WAY_MS, this.stoppedAt)
    const known = JSON.stringify(stretches)
    const tellsMore = count <= NOTED_PIECES && Number.isInteger(Math.log2(count))
    if (known === this.notedStretches && !tellsMore) return
    this.notedStretches = known
    await this.host.noteMicrophoneRecording(recordingId, { ...this.meta, stretches, chunkEvents: this.events.slice(0, NOTED_PIECES) }).catch(() => {})
  }

  private intervalOf({ from, until }: { from: number; until: number }) {
    const startElapsedMs = Math.round(from - this.time.startedAt)
    const durationMs = Math.round(Math.min(until, steadyNow()) - from)
    return { startElapsedMs, endElapsedMs: startElapsedMs + durationMs, durationMs }
  }

  private note(piece: Blob): void {
    const now = steadyNow()
    const elapsedMs = Math.max(0, Math.round(now - this.time.startedAt))
    const recordedElapsedMs = Math.max(0, Math.round(this.time.at(now)))
    const previous = this.events.at(-1)
    this.events.push({
      index: this.events.length,
      size: piece.size,
      elapsedMs,
      deltaMs: previous ? Math.max(0, elapsedMs - previous.elapsedMs) : null,
      recordedElapsedMs,
      recordedDeltaMs: previous ? Math.max(0, recordedElapsedMs - (previous.recordedElapsedMs ?? 0)) : null,
    })
  }
}

async function listAudioInputs(): Promise<NonNullable<MicrophoneSidecarMeta['audioInputDevices']>> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    return devices
      .filter((device) => device.kind === 'audioinput')
      .map(({ deviceId, groupId, label }) => ({ deviceId, ...(groupId && { groupId }), label }))
  } catch {
    return []
  }
}

const reportedSettings = [
  'autoGainControl', 'channelCount', 'deviceId', 'echoCancellation', 'groupId', 'noiseSuppression', 'sampleRate', 'sampleSize',
] as const

function snapshotAudioTrackSettings(stream: MediaStream): JsonRecord | undefined {
  const [track] = stream.getAudioTracks()
  if (!track) return undefined
  const settings = track.getSettings()
  const reported = reportedSettings.filter((name) => settings[name] !== undefined).map((name) => [name, settings[name]])
  return {
    trackId: track.id, trackLabel: track.label, trackEnabled: track.enabled, trackMuted: track.muted, trackReadyState: track.readyState,
    ...Object.fromEntries(reported),
  }
}
