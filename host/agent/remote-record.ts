// Starts and stops recordings for an agent. The recorder lives in the bar's page: the host asks it, and then watches what
// becomes of the recording.

import { setTimeout as pause } from 'node:timers/promises'
import { wrenlowOperations } from '../../bridge/operations'
import { ensureDefaultSource } from '../capture/source-ipc'
import { appendDebugLog } from '../debug-log'
import { isExporting } from '../windows/editor-window'
import { getRecorderPhase } from '../windows/hud-window'
import { isRecording } from '../recording-state'
import { getDesktop } from '../running-desktop'
import { getHudWindow } from '../windows/window-registry'
import { openRecorder } from '../windows/window-switch'
import { RendererRequestChannel } from './renderer-requests'

type Action = 'start' | 'stop'

/**
 * `ok` tells whether the request was fulfilled, `recording` what is true when the answer is made;
 * a failed stop can report `recording: true`.
 */
export interface RemoteRecordResult {
  ok: boolean
  recording: boolean
  error?: string
}

const BAR_LIMITS = { deliverTimeoutMs: 15_000, resultTimeoutMs: 15_000 }
/** The countdown included. */
const TIME_LIMITS_MS: Record<Action, number> = { start: 30_000, stop: 20_000 }
/** Longer than an editor takes to save; what lasts longer is a question to the user. */
const EDITOR_LIMIT_MS = 15_000
const POLL_MS = 200

const succeeded = (): RemoteRecordResult => ({ ok: true, recording: isRecording() })
const failed = (error: string): RemoteRecordResult => ({ ok: false, recording: isRecording(), error })
const phase = () => getRecorderPhase(getHudWindow())

let channel: RendererRequestChannel<{ action: Action }, { recording: boolean }> | null = null
/**
 * Set while a stop runs; it turns away further stops and new starts.
 */
let stopping = false
/** A start until its end; `heard` settles when the bar knows of it, or never will. */
let start: { heard: Promise<void>; calledOff: boolean } | null = null

export function requestRemoteRecord(action: Action): Promise<RemoteRecordResult> {
  getDesktop().leaveKeyboard()
  return action === 'start' ? startRecording() : stopRecording()
}

async function startRecording(): Promise<RemoteRecordResult> {
  if (isRecording()) return succeeded()
  // No `await` lies between this check and `start = run`, so two requests cannot both get through.
  if (start || stopping) return failed('Already starting or stopping')
  let tell = () => {}
  // The promise's executor runs at once, so `tell` is the real resolver from here on.
  const run = { heard: new Promise<void>((resolve) => { tell = resolve }), calledOff: false }
  start = run
  try {
    if (isExporting()) return failed('An export is running, or its film waits to be saved: a recording would end it. See list_windows, and start again afterwards.')
    ensureDefaultSource()
    // The pause yields undefined, so an editor still open after 15 s counts as not opened.
    // openRecorder itself is not cancelled by that.
    const isOpen = await Promise.race([openRecorder(), pause(EDITOR_LIMIT_MS)])
    if (!isOpen) return failed('The editor is still open. It may ask about unsaved changes: see list_windows, answer it and start again.')
    // A stop came while the window was opening. The bar has not been asked yet, so leaving is
    // enough.
    if (run.calledOff) return failed('The recording was called off.')
    if (!(await askBar('start'))) return failed('Recorder window did not respond')
    // Frees a waiting stop to ask the bar itself; otherwise it would wait until this start had
    // ended.
    tell()
    // A bar back at idle ends the wait early instead of using up the 30 s.
    await waitUntil(() => isRecording() || phase() === 'idle', TIME_LIMITS_MS.start)
    if (!isRecording() && phase() === 'idle') {
      return failed(run.calledOff ? 'The recording was called off.' : 'The recording did not begin. The recording bar may say why: see screenshot_window.')
    }
    return outcome('start', isRecording())
  } finally {
    // Covers the early returns, where a waiting stop would otherwise hang. Resolving a second time
    // has no effect.
    tell()
    start = null
  }
}

/** Also calls off a recording that is only coming up. */
async function stopRecording(): Promise<RemoteRecordResult> {
  if (stopping) return failed('Already starting or stopping')
  stopping = true
  try {
    // The flag is set before waiting so that the start sees it at its next check.
    if (start) {
      start.calledOff = true
      await start.heard
    }
    // Finishing counts as over, so the answer does not wait for the bar to become idle.
    const isOver = () => !isRecording() && ['idle', 'finishing'].includes(phase())
    if (isOver()) return succeeded()
    if (!(await askBar('stop'))) return failed('Recorder window did not respond')
    return outcome('stop', await waitUntil(isOver, TIME_LIMITS_MS.stop))
  } finally {
    stopping = false
  }
}

async function askBar(action: Action): Promise<boolean> {
  appendDebugLog('rec', `remote ${action}: asking HUD`)
  getDesktop().leaveKeyboard()
  channel ??= new RendererRequestChannel(wrenlowOperations.onRemoteRecord, wrenlowOperations.remoteRecordAck)
  const bar = getHudWindow()
  // An answer from the bar is an object; 'late' and 'gone' are strings and count as no response.
  return bar !== null && typeof await channel.send(bar, { action }, BAR_LIMITS) === 'object'
}

function outcome(action: Action, done: boolean): RemoteRecordResult {
  appendDebugLog('rec', `remote ${action}: ${done ? 'done' : 'timed out'}`)
  return done ? succeeded() : failed(`Recording did not ${action} in time`)
}

async function waitUntil(condition: () => boolean, limitMs: number): Promise<boolean> {
  const end = performance.now() + limitMs
  while (!condition() && performance.now() < end) await pause(POLL_MS)
  // Checked once more, as the condition may have come true during the last pause.
  return condition()
}
