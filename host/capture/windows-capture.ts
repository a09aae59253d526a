// Recording on Windows. The program writes into the temporary folder; a stop moves the video into the recordings folder,
// where it waits for its sound tracks (see windows-mux.ts).

import { accessSync, constants } from 'node:fs'
import { release, tmpdir } from 'node:os'
import { join } from 'node:path'
import { rm } from '../storage/answering-files'
import type { CaptureSource, NativeRecordingOptions, SuccessResult } from '../../bridge/records'
import type { Rectangle } from '../../desktop/desktop'
import { runProgram } from '../../desktop/run-program'
import { errorText } from '../../bridge/error-text'
import { CaptureProgram } from './capture-program'
import { captureTarget, refuseMissing, type CaptureTarget } from './captured-source'
import { endCursorSamples, persistPendingCursorTelemetry } from './cursor-telemetry'
import { lastNativeCaptureDiagnostics, recordNativeCaptureDiagnostics } from './native-diagnostics'
import { getWgcCaptureExePath } from '../media/native-programs'
import { basePath, fileSize, isFile, moveFile, trackTimingPath } from '../media/recording-files'
import { reportInterruption } from './recording-interruption'
import { validateRecording } from '../media/recording-validation'
import { getRecordingsDir } from '../library/recordings-folder'
import { setRunningCapture } from './running-capture'
import { nameTake } from './take-name'
import { appendWindowsDiagnostics, removeOrphanedMicrophoneTrack, setPendingWindowsRecording } from './windows-mux'

/**
 * Records a screen or window by running a separate capture program, one take at a time. A start
 * hands the program its order as JSON, waits until it reports that it runs, and moves it from
 * `starting` to `take`. A stop ends the program, brings its files from the temporary folder to
 * their final names, validates the video and leaves it pending for the muxing step. A program that
 * closes unasked is reported as an interruption. Both start and stop record diagnostics, also when
 * they fail.
 */
const OLDEST_BUILD = 19041
const STOP_LIMIT_MS = 45_000
/**
 * Searched for word for word in the program's output; a match hands the microphone to the page.
 */
const MICROPHONE_FAILED = 'WARNING: Failed to initialize WASAPI mic capture'
const FAILED_START = 'Failed to start native Windows capture'
const FAILED_STOP = 'Failed to stop native Windows capture'

/**
 * The paths are final ones in the recordings folder, except for the orphaned track, which stays in
 * the temporary folder. A null track is one that a stop need not fetch.
 */
interface WindowsTake {
  program: CaptureProgram
  outputPath: string
  systemAudioPath: string | null
  microphonePath: string | null
  /** A track of the program's that nobody needs, because the page records the microphone. */
  orphanedMicrophonePath: string | null
}

/**
 * `starting` holds a program until it reports its start, `take` from then on. A start moves it
 * over without an await in between, so nothing sees it in neither place.
 */
let take: WindowsTake | null = null
let starting: CaptureProgram | null = null

export const runningWindowsProgram = () => take?.program ?? null

export function isNativeWindowsCaptureAvailable(): boolean {
  if (process.platform !== 'win32') return false
  // "10.0.19045" gives major 10 and build 19045. A part that is missing or not a number fails the
  // comparison below and counts as too old.
  const [major, , build] = release().split('.').map(Number)
  if (!(major >= 10 && build >= OLDEST_BUILD)) return false
  try {
    accessSync(getWgcCaptureExePath(), constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Unless the environment hands it to the program, the page records the microphone. */
function isMicrophoneRecordedNatively(choice = process.env.TAVRIX_WINDOWS_MIC_CAPTURE): boolean {
  // Unset or blank means the page, as do the three listed words in any case: " Renderer " becomes
  // "renderer" and gives false. Any other value gives true.
  const value = choice?.trim().toLowerCase()
  return Boolean(value) && !['browser', 'fallback', 'renderer'].includes(value!)
}

/**
 * Prints one line for each monitor: handle, left, top, width and height, separated by bars.
 * Returning true from the callback keeps the enumeration going.
 */
const monitorScript = `
Add-Type -TypeDefinition 'using System; using System.Runtime.InteropServices; public static class MonitorHelper { public struct Area { public int Left; public int Top; public int Right; public int Bottom; } delegate bool Visit(IntPtr monitor, IntPtr context, ref Area area, IntPtr data); [DllImport("user32.dll")] static extern bool EnumDisplayMonitors(IntPtr context, IntPtr clip, Visit visit, IntPtr data); public static void Print() { EnumDisplayMonitors(IntPtr.Zero, IntPtr.Zero, (IntPtr monitor, IntPtr context, ref Area a, IntPtr data) => { Console.WriteLine(monitor.ToInt64() + "|" + a.Left + "|" + a.Top + "|" + (a.Right - a.Left) + "|" + (a.Bottom - a.Top)); return true; }, IntPtr.Zero); } }'
[MonitorHelper]::Print()
`

async function findMonitorHandle(bounds: Rectangle): Promise<number | null> {
  if (process.platform !== 'win32') return null
  const result = await runProgram('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', monitorScript], { timeLimitMs: 5_000 })
    .catch(() => null)
  if (result?.code !== 0) return null
  const monitors = result.stdout.split(/\r?\n/).map((line) => line.trim()).filter(Boolean).map((line) => line.split('|').map(Number))
  // The line "65537|-1920|0|1920|1080" matches bounds at x -1920, y 0 and yields 65537. Only the
  // top left corner is compared, rounded because the printed values are whole numbers.
  return monitors.find(([, left, top]) => left === Math.round(bounds.x) && top === Math.round(bounds.y))?.[0] ?? null
}

async function describeTarget(target: Exclude<CaptureTarget, { kind: 'missing' }>) {
  if (target.kind === 'window') return { windowHandle: target.windowHandle }
  const { bounds } = target
  return {
    displayId: await findMonitorHandle(bounds) ?? target.displayId,
    displayX: Math.round(bounds.x),
    displayY: Math.round(bounds.y),
    displayW: Math.round(bounds.width),
    displayH: Math.round(bounds.height),
  }
}

export async function startWindowsCapture(source: CaptureSource, options: NativeRecordingOptions = {}): Promise<SuccessResult> {
  if (!isNativeWindowsCaptureAvailable()) {
    return { success: false, message: 'Native Windows capture is not available on this system.' }
  }
  // A start that is still waiting gives way to the new one, whereas a running take makes the new
  // start fail.
  starting?.kill()
  if (take) return { success: false, message: 'A native Windows screen recording is already active.' }
  const target = captureTarget(source)
  if (target.kind === 'missing') return refuseMissing(target.what)

  const startedMs = Date.now()
  // Video and tracks share this beginning and differ only in their endings, by which `fetchTrack`
  // finds the tracks later.
  const temporary = join(tmpdir(), `tavrix-native-${startedMs}`)
  const asksMicrophone = Boolean(options.capturesMicrophone)
  const nativeMicrophone = asksMicrophone && isMicrophoneRecordedNatively()
  let program: CaptureProgram | null = null
  let next: WindowsTake | null = null
  // Reads `program` and `next` when it is called, so one function serves before the wait, after it
  // and on failure, with whatever is known by then.
  const diagnose = (error?: string) => recordNativeCaptureDiagnostics({
    backend: 'windows-wgc',
    phase: 'start',
    sourceId: source.id ?? null,
    sourceType: source.sourceType ?? 'unknown',
    displayId: target.kind === 'display' ? target.displayId : null,
    displayBounds: target.kind === 'display' ? target.bounds : null,
    windowHandle: target.kind === 'window' ? target.windowHandle : null,
    helperPath: getWgcCaptureExePath(),
    outputPath: next?.outputPath ?? null,
    systemAudioPath: next?.systemAudioPath ?? null,
    microphonePath: next?.microphonePath ?? null,
    processOutput: program?.output,
    error,
  })
  try {
    const folder = await getRecordingsDir()
    const base = join(folder, options.takeName ?? nameTake())
    const order = {
      outputPath: `${temporary}.mp4`,
      fps: 60,
      ...await describeTarget(target),
      ...(options.capturesSystemAudio && { captureSystemAudio: true, audioOutputPath: `${temporary}.system.wav` }),
      ...(asksMicrophone && { captureMic: nativeMicrophone }),
      ...(nativeMicrophone && {
        micOutputPath: `${temporary}.mic.wav`,
        ...(options.microphoneLabel && { micDeviceName: options.microphoneLabel }),
      }),
    }
    const env = { ...process.env, __COMPAT_LAYER: 'HighDpiAware' }
    const command = { program: getWgcCaptureExePath(), args: [JSON.stringify(order)], folder, env }
    const started = new CaptureProgram(command, { recorder: 'native Windows capture', program: 'Native Windows capture' })
    program = started
    // Set before the wait, so that another start or the application's end can kill a program that
    // has not reported yet.
    starting = started
    // These are the names after the stop. Until then the program writes under the temporary ones
    // in its order.
    next = {
      program: started,
      outputPath: `${base}.mp4`,
      systemAudioPath: options.capturesSystemAudio ? `${base}.system.wav` : null,
      microphonePath: nativeMicrophone ? `${base}.mic.wav` : null,
      orphanedMicrophonePath: null,
    }
    const { outputPath } = next
    started.onClose(() => noticeEnd(started))
    // Recorded before the wait as well, so a start that hangs leaves a trace.
    diagnose()
    await started.whenStarted()
    // Another start or the application's end has changed `starting` meanwhile. Throwing leads to
    // the cleanup below instead of making this program the current take.
    if (starting !== started) throw new Error('Another recording was started')
    starting = null
    take = next
    void setRunningCapture({ videoPath: outputPath, startedAtMs: Date.now(), windowPicture: null })

    const microphoneFallbackRequired = asksMicrophone && (!nativeMicrophone || started.output.includes(MICROPHONE_FAILED))
    if (microphoneFallbackRequired) {
      // A microphone track the program was asked for may exist although its capture failed. It is
      // remembered for removal after the stop, and the null below keeps the stop from fetching it.
      next.orphanedMicrophonePath = nativeMicrophone ? `${temporary}.mic.wav` : null
      next.microphonePath = null
    }
    diagnose()
    return { success: true, microphoneFallbackRequired }
  } catch (error) {
    console.error(`${FAILED_START}:`, error)
    diagnose(errorText(error))
    program?.kill()
    // Only its own entry is cleared; a newer start may already have put its program there.
    if (starting === program) starting = null
    // The program may have written some of these or none. A file that cannot be removed must not
    // replace the error that is returned.
    await Promise.all(['.mp4', '.system.wav', '.mic.wav'].map((suffix) => rm(temporary + suffix, { force: true }).catch(() => {})))
    return { success: false, message: FAILED_START, error: errorText(error) }
  }
}

function noticeEnd(program: CaptureProgram): void {
  // Passes over a program that is not the current take, such as one that failed to start, and one
  // that closes because a stop was requested.
  if (take?.program !== program || program.stopRequested) return
  take = null
  reportInterruption(program.output)
  void setRunningCapture(null)
}

/** The video then waits for `muxNativeWindowsRecording`. */
export async function stopWindowsCapture(): Promise<SuccessResult> {
  if (!take) return { success: false, message: 'No native Windows screen recording is active.' }
  // Taken out now because the recovery and the cleanup still need them after long waits. `take`
  // itself stays set until the end, so no new recording starts while files are being moved.
  const { program, outputPath, systemAudioPath, microphonePath, orphanedMicrophonePath } = take
  let reportedPath: string | null = null
  // Comes before the program's stop, which may take up to 45 seconds, so that the cursor samples
  // end when the stop was asked for.
  endCursorSamples(Date.now())
  try {
    reportedPath = await program.stop(outputPath, STOP_LIMIT_MS)
    if (reportedPath !== outputPath) await moveFile(reportedPath, outputPath)
    // The tracks are looked up by the name the program wrote under, which still serves after the
    // video itself has moved.
    await fetchTrack(reportedPath, '.system.wav', systemAudioPath)
    await fetchTrack(reportedPath, '.mic.wav', microphonePath)
    await settle(outputPath, systemAudioPath, microphonePath)
    return { success: true, path: outputPath }
  } catch (error) {
    console.error(`${FAILED_STOP}:`, error)
    // Still null only if the stop itself threw; then the program may have named its file before
    // that.
    reportedPath ??= program.reportedPath
    // The failure may have come before or after the move, so the final place is tried first and
    // then the one the program wrote to.
    const videoPath = await firstFile(outputPath, reportedPath)
    const track = (path: string | null, suffix: string) => firstFile(path, reportedPath && basePath(reportedPath) + suffix)
    const [system, microphone] = [await track(systemAudioPath, '.system.wav'), await track(microphonePath, '.mic.wav')]
    const reason = errorText(error)
    // The video counts as recovered only if it passes the same validation. It is then returned
    // from where it lies, which can be the temporary folder.
    const recovered = videoPath !== null && await settle(videoPath, system, microphone, reason).then(() => true, () => false)
    if (recovered) return { success: true, path: videoPath }
    const fileSizeBytes = videoPath === null ? null : await fileSize(videoPath)
    diagnoseStop(videoPath, system, microphone, fileSizeBytes, reason)
    await appendWindowsDiagnostics(videoPath, { phase: 'stop', outputPath: videoPath, error: reason, details: { fileSizeBytes } })
    // The attempt above may have set a pending recording before it failed, and the next step must
    // not pick that up.
    setPendingWindowsRecording(null)
    return { success: false, message: FAILED_STOP, error: reason }
  } finally {
    // Runs after success and failure alike; without it each later start would be refused as
    // already active.
    take = null
    await setRunningCapture(null)
    await removeOrphanedMicrophoneTrack(orphanedMicrophonePath)
  }

  /** Keeps a valid video for the next step, whether or not the stop went well. */
  async function settle(videoPath: string, system: string | null, microphone: string | null, error?: string): Promise<void> {
    // Throws for a video that is not valid, before anything is marked as pending.
    const { fileSizeBytes, durationSeconds } = await validateRecording(videoPath)
    // The orphaned track is left out here because the stop removes it itself at its end.
    setPendingWindowsRecording({ videoPath, systemAudioPath: system, microphonePath: microphone, orphanedMicrophonePath: null })
    diagnoseStop(videoPath, system, microphone, fileSizeBytes, error)
    await appendWindowsDiagnostics(videoPath, {
      phase: 'stop',
      outputPath: videoPath,
      systemAudioPath: system,
      microphonePath: microphone,
      processOutput: program.output,
      ...(error && { error }),
      details: { fileSizeBytes, durationSeconds, ...(error && { recoveredAfterStopFailure: true }) },
    })
    // Losing the cursor data costs only a warning, not the video.
    await persistPendingCursorTelemetry(videoPath).catch((failure) => {
      console.warn('Failed to persist cursor telemetry during native stop:', failure)
    })
  }

  function diagnoseStop(videoPath: string | null, system: string | null, microphone: string | null, fileSizeBytes: number | null, error?: string) {
    recordNativeCaptureDiagnostics({
      ...lastNativeCaptureDiagnostics(),
      backend: 'windows-wgc',
      phase: 'stop',
      outputPath: videoPath,
      systemAudioPath: system,
      microphonePath: microphone,
      processOutput: program.output,
      fileSizeBytes,
      error,
    })
  }
}

async function firstFile(...paths: (string | null)[]): Promise<string | null> {
  // The order of the paths is their preference, and nulls are skipped.
  for (const path of paths) if (path && await isFile(path)) return path
  return null
}

/** The program's track lies beside the video that it wrote. */
async function fetchTrack(writtenVideo: string, suffix: string, target: string | null): Promise<void> {
  if (!target || !writtenVideo.endsWith('.mp4')) return
  const track = basePath(writtenVideo) + suffix
  // A missing track is no error, and the take goes on without it. A track that already has its
  // final name needs no move.
  if (!await isFile(track) || track === target) return
  await moveFile(track, target)
  // The timing file is found by its track's name, so it has to be renamed along with it.
  if (await isFile(trackTimingPath(track))) await moveFile(trackTimingPath(track), trackTimingPath(target))
}

/** For the application's end. */
export function killWindowsCaptureHelper(): void {
  starting?.kill()
  take?.program.kill()
  // Clearing both makes a start that is still waiting fail its check, and keeps the closing of the
  // killed take from being reported as an interruption.
  starting = null
  take = null
  setPendingWindowsRecording(null)
}
