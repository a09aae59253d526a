// A capture program that ends without being asked to: the pages learn of it, the log says why.

import { appApiOperations } from '../../bridge/operations'
import { appendDebugLog } from '../debug-log'
import { broadcast } from '../window-registry'
import { selectedSource } from './captured-source'
import { endCursorSamples } from './cursor-telemetry'
import { DISK_FULL_MESSAGE } from '../library/recordings-folder'

const messages = {
  'window-unavailable': 'The selected window is no longer capturable. Please reselect a window.',
  'capture-stopped': 'Recording stopped unexpectedly.',
  'disk-full': DISK_FULL_MESSAGE,
}

export const recordedSourceName = () => selectedSource()?.name ?? 'Screen'

function reasonIn(programOutput: string): keyof typeof messages {
  if (programOutput.includes('WINDOW_UNAVAILABLE')) return 'window-unavailable'
  return /\b(ENOSPC|EDQUOT)\b/.test(programOutput) ? 'disk-full' : 'capture-stopped'
}

export function reportInterruption(programOutput: string): void {
  const reason = reasonIn(programOutput)
  endCursorSamples(Date.now())
  broadcast(appApiOperations.onRecordingStateChanged, { recording: false, sourceName: recordedSourceName() })
  const message = messages[reason]
  const lastLines = programOutput.trim().split(/\r?\n/).slice(-5).join(' | ')
  appendDebugLog('rec', `Recording interrupted (${reason}): ${message}${lastLines && ` — helper: ${lastLines}`}`)
  broadcast(appApiOperations.onRecordingInterrupted, { reason, message })
}
