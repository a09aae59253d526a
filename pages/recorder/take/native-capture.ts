// A take recorded by a capture program of the host.

import type { AppApi } from '../../../bridge/operations'
import type { CaptureSource, NativeRecordingOptions, SuccessResult } from '../../../bridge/records'
import { fromClockTime, steadyNow } from '../../../bridge/steady-time'
import { SourceGone, StartAlreadyExplained, StartRefused, type CaptureSettings, type ScreenCapture } from './screen-capture'

/**
 * The label is only an extra for the program: no id, a device that is gone, an empty label and a
 * failed listing all give undefined, and the take goes on.
 */
async function microphoneLabel(deviceId: string | undefined): Promise<string | undefined> {
  if (!deviceId) return undefined
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    return devices.find((device) => device.kind === 'audioinput' && device.deviceId === deviceId)?.label || undefined
  } catch {
    return undefined
  }
}

export const nativeOptions = async (settings: CaptureSettings, takeName: string): Promise<NativeRecordingOptions> => ({
  takeName,
  capturesSystemAudio: settings.systemAudioEnabled,
  capturesMicrophone: settings.microphoneEnabled,
  microphoneDeviceId: settings.microphoneDeviceId,
  microphoneLabel: settings.microphoneEnabled ? await microphoneLabel(settings.microphoneDeviceId) : undefined,
})

/**
 * Starts the program and wraps it as a ScreenCapture. Refusals throw; a missing system sound is
 * only reported.
 */
export async function startNativeCapture(
  host: AppApi, platform: string, source: CaptureSource, options: NativeRecordingOptions, onMissing: (what: 'system-audio') => void,
): Promise<ScreenCapture> {
  const answer = await host.startNativeScreenRecording(source, options)
  if (!answer.success) {
    const reason = answer.error ?? answer.message ?? 'Failed to start native screen recording'
    // The first flag that is set decides the class, so a failure the user was already told about
    // stays StartAlreadyExplained even if it is final as well. With no flag it is a plain Error,
    // after which CaptureStarter may still fall back to the page.
    throw new (answer.userNotified ? StartAlreadyExplained : answer.chooseAgain ? SourceGone : answer.isFinal ? StartRefused : Error)(reason)
  }
  if (answer.systemAudioMissing) onMissing('system-audio')
  // Written by store and read through the getter below; a plain property would keep the null of
  // this moment.
  let lack: string | null = null

  return {
    videoPath: typeof answer.path === 'string' ? answer.path : null,
    startedAtMs: typeof answer.startedAtMs === 'number' ? fromClockTime(answer.startedAtMs) : steadyNow(),
    // Almost all programs leave the cursor out of the picture; the editor draws it from its recorded way.
    cursor: { hideOverlayCursorByDefault: answer.holdsPointer === true, nativeCaptureUnavailable: answer.holdsPointer === true },
    native: true,
    needsMicrophoneTrack: options.capturesMicrophone === true && answer.microphoneFallbackRequired === true,

    // Gives the moment at which the pause took hold, or null when the host did not pause.
    pause: () => momentOf(host.pauseNativeScreenRecording()),
    resume: () => momentOf(host.resumeNativeScreenRecording()),

    // Stops first, then ends the recording state, then settles the path. A failed stop does not
    // throw here, so recovery still gets its turn, and only when that finds no file either does
    // the take fail.
    async store() {
      const stopped = await answerOf(host.stopNativeScreenRecording())
      await host.setRecordingState(false).catch(() => {})
      const lacks = [
        stopped.systemAudioInterrupted && 'The system audio was interrupted; a part of the recording has none.',
        stopped.isEndMissing && 'The end of this recording may be missing: it could not be written to the recordings folder.',
      ].filter(Boolean)
      lack = lacks.join(' ') || null
      const path = stopped.success && typeof stopped.path === 'string' ? stopped.path : await recovered(host)
      if (!path) throw new Error(await failureText(host, platform))
      return path
    },

    get lack() {
      return lack
    },

    // Only Windows has this second step. Its failure is dropped, so complete does not reject for
    // it.
    async complete(activeMs) {
      if (platform === 'win32') await answerOf(host.muxNativeWindowsRecording(activeMs))
    },

    async recover() {
      await host.setRecordingState(false).catch(() => {})
      return recovered(host)
    },

    // The file is deleted only after the stop has been answered, and only if the answer names a
    // path. Failures on the way are ignored.
    async discard() {
      void host.setRecordingState(false).catch(() => {})
      const stopped = await answerOf(host.stopNativeScreenRecording(true))
      if (typeof stopped.path === 'string') await answerOf(host.deleteRecordingFile(stopped.path))
    },
  }
}

/**
 * Turns a rejected request into an answer with success false, so callers check one thing instead
 * of two.
 */
const answerOf = (request: Promise<SuccessResult>): Promise<SuccessResult> =>
  request.catch((error: unknown) => ({ success: false, error: String(error) }))

/**
 * Prefers the host's own time, converted, because the answer arrives later than the event; without
 * one it takes the time of the answer. Null means that the request failed.
 */
async function momentOf(request: Promise<SuccessResult>): Promise<number | null> {
  const { success, atMs } = await answerOf(request)
  return success ? (typeof atMs === 'number' ? fromClockTime(atMs) : steadyNow()) : null
}

/**
 * Null covers a failed request, an unsuccessful recovery and an answer without a path alike.
 */
async function recovered(host: AppApi): Promise<string | null> {
  const answer = await answerOf(host.recoverNativeScreenRecording())
  return answer.success && typeof answer.path === 'string' ? answer.path : null
}

/**
 * Always yields a text, since a failed request for diagnostics just leaves the details out.
 */
async function failureText(host: AppApi, platform: string): Promise<string> {
  const text = `Failed to finish the ${platform === 'darwin' ? 'macOS ' : ''}recording, so the editor was not opened.`
  const { diagnostics } = (await answerOf(host.getLastNativeCaptureDiagnostics())) as SuccessResult<{
    diagnostics?: { error?: string; outputPath?: string } | null
  }>
  // With the error "Disk full" and the path "a.mp4" the text ends in "Disk full. Saved file:
  // a.mp4"; whichever is absent is filtered out.
  const details = [diagnostics?.error, diagnostics?.outputPath && `Saved file: ${diagnostics.outputPath}`].filter(Boolean)
  return details.length ? `${text} ${details.join('. ')}` : text
}
