// What the page asks of cameras, microphones and its own recorders.

import type { RecordingAudioLabConfig } from '../../../bridge/records'

export type MicrophoneProfile = RecordingAudioLabConfig['browserMicrophoneProfile']

const microphoneProfiles: MicrophoneProfile[] = ['processed', 'no-agc', 'no-echo', 'no-noise-suppression', 'raw']

export const recorderSliceMs = 250
export const microphoneBitRate = 128_000
export const systemAudioBitRate = 192_000

export const screenMimeTypes = [
  'video/webm;codecs=h264', 'video/webm;codecs=vp9', 'video/webm', 'video/webm;codecs=vp8', 'video/webm;codecs=av1',
]
export const webcamMimeTypes = [
  'video/mp4;codecs=avc1.42E01E', 'video/mp4;codecs=avc1', 'video/mp4;codecs=h264', 'video/mp4',
  'video/webm;codecs=h264', 'video/webm;codecs=vp9', 'video/webm', 'video/webm;codecs=vp8',
]

/** The first type that can be recorded and played; else one that can be recorded; else the recorder's own choice. */
export function pickRecorderMimeType(candidates: string[]): string | undefined {
  const recordable = candidates.filter((type) => MediaRecorder.isTypeSupported(type))
  const player = document.createElement('video')
  return recordable.find((type) => player.canPlayType(type)) ?? recordable[0]
}

/** Anything that is not MP4 is WebM here: the engine also calls it Matroska when it holds H.264. */
export const recordingFileExtension = (mimeType: string): '.mp4' | '.webm' => (/^video\/mp4(;|\s|$)/i.test(mimeType) ? '.mp4' : '.webm')

export function normalizeMicrophoneProfile(text: string | null | undefined): MicrophoneProfile {
  const profile = text?.trim().toLowerCase() as MicrophoneProfile
  return microphoneProfiles.includes(profile) ? profile : 'processed'
}

export function buildMicrophoneConstraints(deviceId: string | undefined, profile: MicrophoneProfile = 'processed'): MediaStreamConstraints {
  const raw = profile === 'raw'
  return {
    audio: {
      ...(deviceId && { deviceId: { exact: deviceId } }),
      echoCancellation: !raw && profile !== 'no-echo',
      noiseSuppression: !raw && profile !== 'no-noise-suppression',
      autoGainControl: !raw && profile !== 'no-agc',
      channelCount: { ideal: 1 },
      sampleRate: { ideal: 48_000 },
    },
    video: false,
  }
}

/** Enough for text to stay sharp at the size. */
export function screenVideoBitRate(width: number, height: number): number {
  const pixels = width * height
  if (pixels >= 3840 * 2160) return 76_500_000
  if (pixels >= 2560 * 1440) return 47_600_000
  return 30_600_000
}
