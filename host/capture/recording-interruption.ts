// A capture program that fails or ends without being asked to: the pages learn of it in the user's words, the log has the
// program's.

import { appApiOperations } from '../../bridge/operations'
import { appendDebugLog } from '../debug-log'
import { broadcast } from '../windows/window-registry'
import { selectedSource } from './captured-source'
import { endCursorSamples } from './cursor-telemetry'
import { DISK_FULL_MESSAGE } from '../library/recordings-folder'

const messages = {
  'window-unavailable': 'The selected window is no longer capturable. Please reselect a window.',
  'window-minimised': 'The selected window is minimised. Please bring it back and record again.',
  'screen-changed': 'The screen has changed its size. Please record again.',
  'capture-stopped': 'Recording stopped unexpectedly.',
  'disk-full': DISK_FULL_MESSAGE,
  'file-too-large': 'The disk with the recordings folder takes no larger file. Choose a folder on another one.',
  'disk-gone': 'The disk with the recordings folder has gone. Connect it again or choose another recordings folder.',
  'folder-closed': 'The recordings folder cannot be written. Choose another one.',
}

export const recordedSourceName = () => selectedSource()?.name ?? 'Screen'

function reasonIn(programOutput: string): keyof typeof messages {
  if (programOutput.includes('WINDOW_UNAVAILABLE')) return 'window-unavailable'
  if (programOutput.includes('WINDOW_MINIMISED')) return 'window-minimised'
  if (programOutput.includes('SCREEN_CHANGED')) return 'screen-changed'
  if (/\b(ENOSPC|EDQUOT)\b/.test(programOutput)) return 'disk-full'
  if (/\bEFBIG\b/.test(programOutput)) return 'file-too-large'
  if (/\b(EIO|ENXIO|ENODEV|ESTALE|ENOTCONN)\b/.test(programOutput)) return 'disk-gone'
  // A missing program is "spawn ... ENOENT", a folder that has gone "ENOENT: ...".
  return /\b(EACCES|EPERM|EROFS|ENOTDIR|ENOENT:)/.test(programOutput) ? 'folder-closed' : 'capture-stopped'
}

/** What a program's last words, or the code of a system's error, mean for the user. */
export function explainFailure(output: string): { reason: keyof typeof messages; message: string } {
  const reason = reasonIn(output)
  return { reason, message: messages[reason] }
}

export function reportInterruption(programOutput: string): void {
  const { reason, message } = explainFailure(programOutput)
  endCursorSamples(Date.now())
  broadcast(appApiOperations.onRecordingStateChanged, { recording: false, sourceName: recordedSourceName() })
  const lastLines = programOutput.trim().split(/\r?\n/).slice(-5).join(' | ')
  appendDebugLog('rec', `Recording interrupted (${reason}): ${message}${lastLines && ` — helper: ${lastLines}`}`)
  broadcast(appApiOperations.onRecordingInterrupted, { reason, message })
}
