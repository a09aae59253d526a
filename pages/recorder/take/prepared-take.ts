// What can be loaded while the seconds are counted: capture program, camera and microphone then begin at zero.

import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource, NativeRecordingOptions } from '../../../bridge/records'
import { MicrophoneTrack, type MicrophoneChoice } from './microphone-track'
import { nativeOptions } from './native-capture'
import type { CaptureSettings } from './screen-capture'
import { WebcamRecording, type WebcamChoice } from './webcam-recording'

/** What the user has chosen for a take. */
export interface TakeChoice extends CaptureSettings {
  source: CaptureSource
  webcamEnabled: boolean
  webcamDeviceId?: string
}

/** Whatever could not be loaded is null; the start then tries again, or tells why it goes on without. */
export interface PreparedTake {
  choice: TakeChoice
  /** The name that all files of the take begin with. */
  name: string
  options: NativeRecordingOptions
  /** The host's program for the picture. Called off: the desktop has asked what to record, and the user has dismissed that. */
  program: 'loaded' | 'called-off' | null
  webcam: WebcamRecording | null
  microphone: MicrophoneTrack | null
}

export async function prepareTake(
  host: AppApi, choice: TakeChoice, microphoneChoice: MicrophoneChoice, webcamChoice: WebcamChoice,
): Promise<PreparedTake> {
  const asked = (await host.nameTake()).takeName ?? `recording-${Date.now()}`
  const options = await nativeOptions(choice, asked)
  const answer = await host.prepareNativeScreenRecording(choice.source, options).catch(() => null)
  const program = answer?.success ? 'loaded' : answer?.canceled ? 'called-off' : null
  const name = answer?.takeName ?? asked
  const [webcam, microphone] = await Promise.all([
    choice.webcamEnabled && program !== 'called-off' ? WebcamRecording.prepare(host, name, webcamChoice).catch(() => null) : null,
    answer?.success && answer.microphoneFallbackRequired ? MicrophoneTrack.open(host, microphoneChoice).catch(() => null) : null,
  ])
  return { choice, name, options: { ...options, takeName: name }, program, webcam, microphone }
}

export async function letGo({ webcam, microphone }: PreparedTake, host: AppApi): Promise<void> {
  await Promise.allSettled([webcam?.discard(), microphone?.discard(), host.callOffNativeScreenRecording()])
}
