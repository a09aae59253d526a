// The microphone, recorded by the page beside a capture program that cannot. The host lays the track under the video
// by the times that are noted here.

import type { AppApi } from '../../../bridge/operations'
import type { JsonRecord, MicrophoneChunkEvent, MicrophoneSidecarMeta } from '../../../bridge/records'
import { buildMicrophoneConstraints, microphoneBitRate, recorderSliceMs, type MicrophoneProfile } from './media-choices'

const mimeType = 'audio/webm;codecs=opus'

export interface MicrophoneTrackOptions {
  deviceId?: string
  profile: MicrophoneProfile
  requestedProfile: string | null
  /** Wall clock of the video's first picture. */
  videoStartedAtMs: number
}

interface OpenPauseInterval { startElapsedMs: number; endElapsedMs?: number; durationMs?: number }

export class MicrophoneTrack {
  readonly #pieces: Blob[] = []
  readonly #events: MicrophoneChunkEvent[] = []
  readonly #pauses: OpenPauseInterval[] = []
  readonly #startMark = performance.now()
  readonly #meta: MicrophoneSidecarMeta
  readonly #recorder: MediaRecorder
  /** After its last piece; also when the microphone was pulled out. */
  readonly #ended: Promise<void>

  private constructor(private readonly stream: MediaStream, meta: MicrophoneSidecarMeta, videoStartedAtMs: number) {
    this.#recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond: microphoneBitRate })
    this.#recorder.ondataavailable = ({ data }) => this.#take(data)
    this.#ended = new Promise((resolve) => {
      this.#recorder.onstop = () => resolve()
    })
    this.#meta = {
      ...meta,
      startDelayMs: Math.max(0, Date.now() - videoStartedAtMs),
      mediaRecorder: { mimeType: this.#recorder.mimeType, audioBitsPerSecond: microphoneBitRate, timesliceMs: recorderSliceMs },
    }
    this.#recorder.start(recorderSliceMs)
  }

  static async start({ deviceId, profile, requestedProfile, videoStartedAtMs }: MicrophoneTrackOptions): Promise<MicrophoneTrack> {
    const constraints = buildMicrophoneConstraints(deviceId, profile)
    const stream = await navigator.mediaDevices.getUserMedia(constraints)
    const inputs = await listAudioInputs()
    try {
      return new MicrophoneTrack(stream, {
        browserMicrophoneProfile: profile,
        ...(requestedProfile && { requestedBrowserMicrophoneProfile: requestedProfile }),
        requestedConstraints: constraints as JsonRecord,
        mediaTrackSettings: snapshotAudioTrackSettings(stream),
        ...(inputs.length && { audioInputDevices: inputs }),
      }, videoStartedAtMs)
    } catch (error) {
      release(stream)
      throw error
    }
  }

  pause(): void {
    if (this.#recorder.state !== 'recording') return
    this.#recorder.requestData()
    this.#recorder.pause()
    this.#pauses.push({ startElapsedMs: this.#elapsedMs() })
  }

  resume(): void {
    if (this.#recorder.state !== 'paused') return
    this.#closePause()
    this.#recorder.resume()
  }

  /** Ends the track; null when it holds nothing. */
  async stop(): Promise<Blob | null> {
    if (this.#recorder.state !== 'inactive') {
      this.#closePause()
      this.#recorder.stop()
    }
    await this.#ended
    release(this.stream)
    return this.#pieces.length ? new Blob(this.#pieces, { type: mimeType }) : null
  }

  discard(): void {
    this.#recorder.ondataavailable = null
    if (this.#recorder.state !== 'inactive') this.#recorder.stop()
    release(this.stream)
  }

  /** Stores the ended track beside the video. */
  async store(host: AppApi, videoPath: string): Promise<void> {
    const track = await this.stop()
    if (!track) return
    const answer = await host.storeMicrophoneSidecar(await track.arrayBuffer(), videoPath, {
      ...this.#meta,
      ...(this.#events.length && { chunkEvents: this.#events }),
      ...(this.#pauses.length && { pauseIntervals: this.#pauses }),
    })
    if (!answer.success) throw new Error(answer.error ?? 'Failed to save the fallback microphone audio track')
  }

  #elapsedMs(): number {
    return Math.max(0, Math.round(performance.now() - this.#startMark))
  }

  #pausedMs(elapsedMs: number): number {
    return this.#pauses.reduce((total, pause) => total + (pause.durationMs ?? elapsedMs - pause.startElapsedMs), 0)
  }

  #closePause(): void {
    const open = this.#pauses.at(-1)
    if (!open || open.endElapsedMs !== undefined) return
    open.endElapsedMs = Math.max(open.startElapsedMs, this.#elapsedMs())
    open.durationMs = open.endElapsedMs - open.startElapsedMs
  }

  #take(piece: Blob): void {
    if (!piece.size) return
    this.#pieces.push(piece)
    const elapsedMs = this.#elapsedMs()
    const recordedElapsedMs = Math.max(0, elapsedMs - this.#pausedMs(elapsedMs))
    const previous = this.#events.at(-1)
    this.#events.push({
      index: this.#events.length,
      size: piece.size,
      elapsedMs,
      deltaMs: previous ? Math.max(0, elapsedMs - previous.elapsedMs) : null,
      recordedElapsedMs,
      recordedDeltaMs: previous ? Math.max(0, recordedElapsedMs - (previous.recordedElapsedMs ?? 0)) : null,
    })
  }
}

const release = (stream: MediaStream) => stream.getTracks().forEach((track) => track.stop())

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
