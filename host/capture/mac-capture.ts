// Recording on macOS through ScreenCaptureKit.

import { join } from 'node:path'
import type { SuccessResult } from '../../bridge/records'
import { DEV_SERVER_MODE } from '../storage/folders'
import { getDesktop } from '../running-desktop'
import { numericDisplayId, windowNumber } from './captured-source'
import type { DirectSystem } from './direct-capture'
import { ensureScreenCaptureHelper } from '../media/native-programs'
import { getRecordingsDir } from '../library/recordings-folder'
import { nameTake } from './take-name'

/**
 * Each `marks` is tested against the error text of a failed recording, and the first entry that
 * matches supplies the dialog, the settings pane and the message returned.
 */
const permissions = [
  {
    marks: /declined TCCs?|SCREEN_RECORDING_PERMISSION_DENIED/,
    name: 'Screen Recording',
    needs: 'Tavrix needs screen recording permission to capture your screen.',
    pane: 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture',
    message: 'Screen recording permission not granted. Please allow access in System Settings and restart the app.',
  },
  {
    marks: /MICROPHONE_PERMISSION_DENIED/,
    name: 'Microphone',
    needs: 'Tavrix needs microphone permission to record audio.',
    pane: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
    message: 'Microphone permission not granted. Please allow access in System Settings.',
  },
]

export const macCapture: DirectSystem = {
  backend: 'mac-screencapturekit',
  names: { recorder: 'ScreenCaptureKit recorder', program: 'Native capture helper' },
  failedStart: 'Failed to start native ScreenCaptureKit recording',
  failedStop: 'Failed to stop native ScreenCaptureKit recording',

  // Starts nothing: it gives back either a refusal or the command together with the paths that the
  // helper is told to write.
  async prepare(source, options) {
    const folder = await getRecordingsDir()
    // Spacing and case are evened out before the comparison, so "  Tavrix " becomes "tavrix".
    const application = source.appName?.trim().replace(/\s+/g, ' ').toLowerCase()
    // Applies to windows only, and not in development mode; a whole display is accepted even if
    // the application is visible on it.
    if (!DEV_SERVER_MODE && source.id.startsWith('window:') && application === 'tavrix') {
      return { success: false, message: 'Cannot record Tavrix windows. Please select another app window.' }
    }
    const program = await ensureScreenCaptureHelper()
    // All files of a take share this base: "take" gives "take.mp4", "take.system.m4a" and
    // "take.mic.m4a". A name that the caller has chosen goes before a new one.
    const base = join(folder, options.takeName ?? nameTake())
    const outputPath = `${base}.mp4`
    // Null for a sound that was not asked for; its path is then missing from the order too.
    const systemAudioPath = options.capturesSystemAudio ? `${base}.system.m4a` : null
    const microphonePath = options.capturesMicrophone ? `${base}.mic.m4a` : null
    // An empty or zero number becomes null, and the source is then treated as a display. The order
    // carries either `windowId` or `displayId`, never both.
    const windowId = windowNumber(source) || null
    const displayId = windowId ? null : numericDisplayId(source)
    // Optional keys are spread in only when they have a value, so the helper never meets an empty
    // device or path.
    const order = {
      fps: 60,
      outputPath,
      capturesSystemAudio: Boolean(options.capturesSystemAudio),
      capturesMicrophone: Boolean(options.capturesMicrophone),
      ...(options.microphoneDeviceId && { microphoneDeviceId: options.microphoneDeviceId }),
      ...(options.microphoneLabel && { microphoneLabel: options.microphoneLabel }),
      ...(systemAudioPath && { systemAudioOutputPath: systemAudioPath }),
      ...(microphonePath && { microphoneOutputPath: microphonePath }),
      ...(windowId ? { windowId } : { displayId }),
    }
    // The whole order travels as a single JSON argument.
    const command = { program, args: [JSON.stringify(order)], folder }
    return { command, outputPath, systemAudioPath, microphonePath, displayId, windowHandle: null }
  },

  // The start time is the moment of this call, not one reported by the helper, so a late call
  // shifts it by as much.
  readStart: (_program, { outputPath }) => ({ videoPath: outputPath, startedAtMs: Date.now(), windowPicture: null }),

  // The helper says in its output that it cannot record the microphone; the page then has to do
  // so.
  needsPageMicrophone: (program) => program.output.includes('MICROPHONE_CAPTURE_UNAVAILABLE'),

  // Null means that the error is not about a permission and is left to the caller. Otherwise the
  // answer comes only after the user has closed the dialog.
  async answerFailure(error): Promise<SuccessResult | null> {
    const permission = permissions.find(({ marks }) => marks.test(error))
    if (!permission) return null
    const { dialogs, system } = getDesktop()
    const pressed = await dialogs.message({
      kind: 'warning',
      title: `${permission.name} Permission Required`,
      message: permission.needs,
      detail: `Please open System Settings > Privacy & Security > ${permission.name}, make sure Tavrix is toggled ON, then try recording again.`,
      buttons: ['Open System Settings', 'Cancel'],
      defaultButton: 0,
      cancelButton: 1,
    })
    // Index 0 is the button that opens the settings. If they cannot be opened, the result stays
    // the same.
    if (pressed === 0) await system.openUrl(permission.pane).catch(() => {})
    // `userNotified` tells the caller that a dialog has already explained the failure.
    return { success: false, message: permission.message, userNotified: true }
  },
}
