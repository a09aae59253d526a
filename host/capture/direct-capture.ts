// Recording through the programs that write straight into the recordings folder: ScreenCaptureKit's on macOS and our
// own on X11. A stop finalises the take at once.

import type { CaptureSource, NativeRecordingOptions, StoredRecordingResult, SuccessResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { CaptureProgram, type CaptureCommand, type ProgramNames } from './capture-program'
import { endCursorSamples } from './cursor-telemetry'
import { finaliseRecording, type LateTake } from './finalise-recording'
import {
  lastNativeCaptureDiagnostics, recordNativeCaptureDiagnostics, type NativeCaptureDiagnostics,
} from './native-diagnostics'
import { fileSize, isFile, moveFile, takeOf } from '../media/recording-files'
import { filesInWork } from '../library/files-in-work'
import { reportInterruption } from './recording-interruption'
import { recoverNativeRecording } from './recover-recording'
import { setRunningCapture, type RunningCapture } from './running-capture'
import { placeSideTracks } from './side-tracks'
import { SlowDisk } from './slow-disk'
import { whenAnswering } from '../storage/answering-disks'

/** A program that does not end by then is ended, and what it has written is recovered. */
const STOP_LIMIT_MS = 45_000
const CALL_OFF_LIMIT_MS = 5000

/** What a system's program is told and where it writes. */
export interface DirectOrder {
  command: CaptureCommand
  outputPath: string
  systemAudioPath: string | null
  microphonePath: string | null
  displayId: number | null
  windowHandle: number | null
  /** The picture shows the pointer, so the editor must not draw another one. */
  holdsPointer?: boolean
  /** What was opened for the take; let go of when its program has ended. */
  release?: () => void
}

export interface DirectSystem {
  backend: NativeCaptureDiagnostics['backend']
  names: ProgramNames
  failedStart: string
  failedStop: string
  /** Answers a refusal for the user instead of an order. `calledOff`: nobody waits for it any more. */
  prepare(source: CaptureSource, options: NativeRecordingOptions, calledOff: AbortSignal): Promise<DirectOrder | SuccessResult>
  /** Reads what the started program has told. */
  readStart(program: CaptureProgram, order: DirectOrder): RunningCapture
  /** Whether the page has to record the microphone. */
  needsPageMicrophone(program: CaptureProgram, options: NativeRecordingOptions): boolean
  /** Its program says from which moment on it has paused or resumed. */
  tellsMoments?: boolean
  /** Its program loads everything and waits for "start". */
  startsWhenTold?: boolean
  /** The answer for a failure that the user understands or can mend, if need be with a dialog of its own. */
  answerFailure?(error: string): Promise<SuccessResult | null>
  /** Makes a file whole that was cut off. */
  mend?(path: string): Promise<unknown>
}

interface Take {
  system: DirectSystem
  order: DirectOrder
  program: CaptureProgram
  name?: string
}

let take: Take | null = null
/** Between the request and the program's start. */
let starting: Take | null = null
/** Loaded for a take that may yet be called off. */
let prepared: Take | null = null
let preparing = new AbortController()

const isRefusal = (order: DirectOrder | SuccessResult): order is SuccessResult => 'success' in order

const alreadyActive: SuccessResult = { success: false, message: 'A native screen recording is already active.' }

export async function prepareDirectCapture(
  system: DirectSystem, source: CaptureSource, options: NativeRecordingOptions,
): Promise<SuccessResult<{ takeName?: string; microphoneFallbackRequired?: boolean }>> {
  callOffDirectCapture()
  if (take) return alreadyActive
  if (!system.startsWhenTold) return { success: false, message: 'There is nothing to prepare.' }
  const { signal } = preparing = new AbortController()
  const order = await system.prepare(source, options, signal)
  if (isRefusal(order)) return order
  const program = openProgram(system, order)
  const takeName = takeOf(order.outputPath) ?? undefined
  const loaded: Take = { system, order, program, name: takeName }
  prepared = loaded
  program.onClose(() => { if (prepared === loaded) prepared = null })
  return { success: true, takeName, microphoneFallbackRequired: system.needsPageMicrophone(program, options) }
}

function openProgram(system: DirectSystem, order: DirectOrder): CaptureProgram {
  const program = new CaptureProgram(order.command, system.names)
  program.onClose(() => order.release?.())
  return program
}

export function callOffDirectCapture(): void {
  preparing.abort()
  const calledOff = prepared
  prepared = null
  // It may have to put back what it has hidden for a picture of the ground.
  void calledOff?.program.stop('', CALL_OFF_LIMIT_MS).catch(() => {})
}

/** The program that was loaded for the take. One for another take is let go of. */
function takePrepared(name: string | undefined): Take | null {
  if (!prepared || !name || prepared.name !== name) {
    callOffDirectCapture()
    return null
  }
  const loaded = prepared
  prepared = null
  return loaded
}

export async function startDirectCapture(
  system: DirectSystem, source: CaptureSource, options: NativeRecordingOptions = {},
): Promise<SuccessResult> {
  // A start that never came to its end.
  starting?.program.kill()
  starting = null
  if (take) return alreadyActive

  let next: Take | null = null
  let order: DirectOrder | null = null
  const diagnose = async (error?: string) => recordNativeCaptureDiagnostics({
    backend: system.backend,
    phase: 'start',
    sourceId: source.id ?? null,
    sourceType: source.sourceType ?? 'unknown',
    displayId: order?.displayId ?? null,
    windowHandle: order?.windowHandle ?? null,
    helperPath: order?.command.program ?? null,
    outputPath: order?.outputPath ?? null,
    systemAudioPath: order?.systemAudioPath ?? null,
    microphonePath: order?.microphonePath ?? null,
    processOutput: next?.program.output,
    fileSizeBytes: error && order ? await fileSize(order.outputPath) : null,
    error,
  })
  try {
    const loaded = takePrepared(options.takeName)
    const given = loaded?.order ?? await system.prepare(source, options, (preparing = new AbortController()).signal)
    if (isRefusal(given)) return given
    order = given
    const program = loaded?.program ?? openProgram(system, order)
    const started: Take = { system, order, program }
    next = started
    starting = started
    program.onClose(() => noticeEnd(started))
    // One that has ended tells why below.
    if (system.startsWhenTold) await program.command('start').catch(() => {})
    await program.whenStarted()
    if (starting !== started) throw new Error('Another recording was started')
    starting = null
    take = started
    const running = system.readStart(program, order)
    void setRunningCapture(running)
    const microphoneFallbackRequired = system.needsPageMicrophone(program, options)
    if (microphoneFallbackRequired) order.microphonePath = null
    await diagnose()
    const systemAudioMissing = program.output.includes('SYSTEM_AUDIO_UNAVAILABLE')
    const { holdsPointer } = order
    return { success: true, path: order.outputPath, microphoneFallbackRequired, systemAudioMissing, startedAtMs: running.startedAtMs, holdsPointer }
  } catch (error) {
    console.error(`${system.failedStart}:`, error)
    const reason = errorText(error)
    next?.program.kill()
    if (starting === next) starting = null
    await diagnose(reason)
    return await system.answerFailure?.(reason) ?? { success: false, message: system.failedStart, error: reason }
  }
}

/** The program has closed; only an end that nobody asked for is news. */
function noticeEnd(ended: Take): void {
  if (take !== ended || ended.program.stopRequested) return
  take = null
  reportInterruption(ended.program.output)
  void setRunningCapture(null)
}

/** `tellRest` hears again and again how much a slow disk has yet to take. */
export async function stopDirectCapture(
  system: DirectSystem, isCancelled = false, tellRest?: (restBytes: number) => void,
): Promise<StoredRecordingResult> {
  // Whoever stops now, as when the bar has crashed, is not there to stop a take that comes up later.
  starting?.program.kill()
  starting = null
  if (!take) return await recoverDirectCapture(system) ?? { success: false, message: 'No native screen recording is active.' }
  const ended = take
  const { order, program } = ended
  const { outputPath, systemAudioPath, microphonePath } = order
  const slowDisk = new SlowDisk(outputPath)
  const isLastTake = () => take === null || take === ended
  try {
    endCursorSamples(Date.now())
    const reportedPath = await program.stop(outputPath, STOP_LIMIT_MS, (restBytes) => {
      // Only written from here on: the next take may begin.
      if (take === ended) take = null
      tellRest?.(restBytes)
      return slowDisk.mayTakeLonger() && !isCancelled
    })
    await whenAnswering(outputPath)
    if (reportedPath !== outputPath) await moveFile(reportedPath, outputPath)
    await placeSideTracks(outputPath, systemAudioPath, microphonePath)
    const last = lastNativeCaptureDiagnostics()
    if (last && isLastTake()) recordNativeCaptureDiagnostics({ ...last, processOutput: program.output })
    const systemAudioInterrupted = program.output.includes('SYSTEM_AUDIO_INTERRUPTED')
    const stored = await finaliseRecording(outputPath, { isCancelled, late: slowDisk.late })
    await slowDisk.forgetLoss()
    return { ...stored, ...(systemAudioInterrupted && { systemAudioInterrupted }) }
  } catch (error) {
    console.error(`${system.failedStop}:`, error)
    const last = lastNativeCaptureDiagnostics()
    if (isLastTake()) recordNativeCaptureDiagnostics({
      ...(last?.backend === system.backend ? last : {}),
      backend: system.backend,
      phase: 'stop',
      outputPath,
      systemAudioPath,
      microphonePath,
      processOutput: program.output,
      fileSizeBytes: await fileSize(outputPath),
      error: errorText(error),
    })
    const recovered = await recoverDirectCapture(system, order, slowDisk.late)
    return recovered ? { ...recovered, isEndMissing: true } : { success: false, message: system.failedStop, error: errorText(error) }
  } finally {
    if (take === ended) take = null
    await slowDisk.end()
  }
}

/** Makes a stored recording of what the last program left; null when there is nothing. */
export async function recoverDirectCapture(system: DirectSystem, order = take?.order, late?: LateTake): Promise<StoredRecordingResult | null> {
  const last = lastNativeCaptureDiagnostics()
  const previous = last?.backend === system.backend ? last : null
  const videoPath = order?.outputPath ?? previous?.outputPath
  // One that is still written by its program ends by itself.
  if (!videoPath || (!order && filesInWork.has(videoPath)) || !await isFile(videoPath)) return null
  for (const path of [videoPath, order?.systemAudioPath ?? previous?.systemAudioPath]) {
    if (path) await system.mend?.(path).catch((error) => console.warn('The take could not be mended:', path, error))
  }
  return recoverNativeRecording({ videoPath, systemAudioPath: null, microphonePath: null }, system.backend, placeSideTracks, late)
}

export const runningDirectProgram = () => take?.program ?? null
