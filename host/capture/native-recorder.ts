// One native recorder for the pages, whichever system it runs on.

import type { CaptureSource, NativeRecordingOptions, StoredRecordingResult, SuccessResult } from '../../bridge/records'
import type { DesktopWindow, Release } from '../../desktop/desktop'
import { errorText } from '../../bridge/error-text'
import { whenPageIsGone } from '../windows/page-gone'
import type { CaptureProgram } from './capture-program'
import {
  callOffDirectCapture, prepareDirectCapture, recoverDirectCapture, runningDirectProgram, startDirectCapture, stopDirectCapture,
  type DirectSystem,
} from './direct-capture'
import { macCapture } from './mac-capture'
import { runningCapture } from './running-capture'
import { canCaptureShared, sharedCapture } from './shared-capture'
import { runningWindowsProgram, startWindowsCapture, stopWindowsCapture } from './windows-capture'
import { canCaptureX11, x11Capture } from './x11-capture'

/** Null on Windows, whose takes go another way, and where the page has to record. */
function directSystem(): DirectSystem | null {
  if (process.platform === 'darwin') return macCapture
  // The order decides where both ways of capturing are possible: the shared one goes before X11.
  if (canCaptureShared()) return sharedCapture
  return canCaptureX11() ? x11Capture : null
}

/**
 * One object for every such answer, so a caller must not change it.
 */
const unavailable: SuccessResult = { success: false, message: 'Native screen recording is only available on macOS.' }

/**
 * Releases the watch on the page that prepared last. It does nothing at first, so it can be called
 * without a check.
 */
let stopWatchingPage: Release = () => {}

/** Ends with the page: nobody else would start what it has loaded, or call it off. */
export async function prepareNativeRecording(
  page: DesktopWindow, source: CaptureSource, options: NativeRecordingOptions,
): Promise<SuccessResult<{ takeName?: string; microphoneFallbackRequired?: boolean }>> {
  const system = process.platform === 'win32' ? null : directSystem()
  if (!system) return unavailable
  // The old watch goes first. Otherwise the end of a page that prepared earlier would call off
  // what this one has loaded.
  stopWatchingPage()
  stopWatchingPage = whenPageIsGone(page, callOffDirectCapture)
  return prepareDirectCapture(system, source, options)
}

export async function startNativeRecording(source: CaptureSource, options?: NativeRecordingOptions): Promise<SuccessResult> {
  if (process.platform === 'win32') return startWindowsCapture(source, options)
  const system = directSystem()
  return system ? startDirectCapture(system, source, options) : unavailable
}

/**
 * Cancelling and the report of the bytes still to be written concern the direct systems only.
 */
export async function stopNativeRecording(isCancelled = false, tellRest?: (restBytes: number) => void): Promise<StoredRecordingResult> {
  if (process.platform === 'win32') return stopWindowsCapture()
  const system = directSystem()
  return system ? stopDirectCapture(system, isCancelled, tellRest) : unavailable
}

export async function recoverNativeScreenRecording(): Promise<StoredRecordingResult> {
  const system = directSystem()
  if (!system) return { success: false, message: 'Native screen recording recovery is only available on macOS.' }
  // A null from the recovery means that there was nothing to recover, and it becomes a failure
  // with a message.
  return await recoverDirectCapture(system) ?? { success: false, message: 'No recoverable native macOS recording output was found.' }
}

export const pauseNativeRecording = () => setPaused(true)
export const resumeNativeRecording = () => setPaused(false)

/** Answers the moment (wall clock) from which on the picture stands still or goes on, where the program tells it. */
async function setPaused(paused: boolean): Promise<SuccessResult<{ atMs?: number }>> {
  const isWindows = process.platform === 'win32'
  const system = isWindows ? null : directSystem()
  if (!isWindows && !system) return unavailable
  const program: CaptureProgram | null = isWindows ? runningWindowsProgram() : runningDirectProgram()
  if (!program) return { success: false, message: `No native ${isWindows ? 'Windows ' : ''}screen recording is active.` }
  // Repeating a command is no error, but the answer then carries no moment.
  if (program.isPaused === paused) return { success: true }
  const command = paused ? 'pause' : 'resume'
  try {
    // Read before the command is sent, as the best guess for a program that does not tell its own
    // moment.
    let at = Date.now()
    if (system?.tellsMoments) at = await program.moment(command)
    else await program.command(command)
    // Set only once the program has answered. After a failure the old state stands and the same
    // command can be given again.
    program.isPaused = paused
    const capture = runningCapture()
    if (capture) {
      // At most one of the two is set. A pause at 5000 sets pausedAtMs and clears resumedAtMs;
      // resuming at 8000 does the reverse.
      capture.pausedAtMs = paused ? at : undefined
      capture.resumedAtMs = paused ? undefined : at
    }
    // The guessed moment stays inside: a caller gets atMs only where the program told it.
    return { success: true, ...(system?.tellsMoments && { atMs: at }) }
  } catch (error) {
    return {
      success: false,
      message: `Failed to ${command} native ${isWindows ? 'Windows capture' : 'screen recording'}`,
      error: errorText(error),
    }
  }
}
