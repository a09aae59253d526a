// How far decoding, drawing, encoding and writing may run ahead of each other, and how long a finishing step may take.

import type { ExportEncodingMode } from '../model/export-settings'

export interface BackpressureProfile {
  name: string
  /** Frames handed to the encoder and not yet returned. */
  maxEncodeQueue: number
  /** Compressed chunks waiting in the source decoder. */
  maxDecodeQueue: number
  /** Decoded frames waiting to be drawn. */
  maxPendingFrames: number
  /** Batches on their way to the host's encoder session. */
  maxInFlightNativeWrites: number
}

export const encodingModeOrDefault = (mode: ExportEncodingMode | undefined): ExportEncodingMode => mode ?? 'balanced'

const backlog: Record<ExportEncodingMode, { factor: number; least: number; most: number }> = {
  fast: { factor: 1.25, least: 36, most: 96 },
  balanced: { factor: 2, least: 72, most: 120 },
  quality: { factor: 2.4, least: 96, most: 180 },
}

export function encodeQueueLimit(frameRate: number, mode?: ExportEncodingMode): number {
  const { factor, least, most } = backlog[encodingModeOrDefault(mode)]
  return Math.min(most, Math.max(least, Math.round(frameRate * factor)))
}

/** Pixels a second of 1280 x 720 at 60 frames a second. */
const REFERENCE_LOAD = 1280 * 720 * 60

const profiles = {
  ffmpeg: {
    conservative: { name: 'devido-conservative', maxDecodeQueue: 8, maxPendingFrames: 16, maxInFlightNativeWrites: 2 },
    plus: { name: 'devido-balanced-plus', maxDecodeQueue: 14, maxPendingFrames: 40, maxInFlightNativeWrites: 8 },
    balanced: { name: 'devido-balanced', maxDecodeQueue: 12, maxPendingFrames: 28, maxInFlightNativeWrites: 4 },
  },
  webcodecs: {
    conservative: { name: 'webcodecs-conservative', maxDecodeQueue: 8, maxPendingFrames: 20, maxInFlightNativeWrites: 1 },
    plus: { name: 'webcodecs-balanced-plus', maxDecodeQueue: 12, maxPendingFrames: 32, maxInFlightNativeWrites: 1 },
    balanced: { name: 'webcodecs-balanced', maxDecodeQueue: 10, maxPendingFrames: 24, maxInFlightNativeWrites: 1 },
  },
}

export function resolveBackpressureProfile(job: {
  width: number
  height: number
  frameRate: number
  encodingMode?: ExportEncodingMode
  encodeBackend: 'ffmpeg' | 'webcodecs'
}): BackpressureProfile {
  const processors = Math.max(1, Math.floor(globalThis.navigator?.hardwareConcurrency || 8))
  const load = (Math.max(1, job.width) * Math.max(1, job.height) * Math.max(1, job.frameRate)) / REFERENCE_LOAD
  const family = profiles[job.encodeBackend]
  const profile =
    processors <= 4 || load >= 3 ? family.conservative : processors >= 8 && load < 1.5 ? family.plus : family.balanced
  return { ...profile, maxEncodeQueue: encodeQueueLimit(job.frameRate, job.encodingMode) }
}

/** The highest values reported while an export finishes; -1 before the first report. */
export interface FinalizationProgressState {
  lastRenderProgress: number
  lastAudioProgress: number
}

const within = (value: number | undefined, most: number) =>
  value !== undefined && Number.isFinite(value) ? Math.min(most, Math.max(0, value)) : -1

/** Keeps progress from running backwards, and tells whether a report is news. */
export function latchFinalizationProgress(report: {
  renderProgress?: number
  audioProgress?: number
  state: FinalizationProgressState
}): FinalizationProgressState & { progressed: boolean } {
  const { state } = report
  const lastRenderProgress = Math.max(state.lastRenderProgress, within(report.renderProgress, 100))
  const lastAudioProgress = Math.max(state.lastAudioProgress, within(report.audioProgress, 1))
  const progressed = lastRenderProgress > state.lastRenderProgress || lastAudioProgress > state.lastAudioProgress
  return { progressed, lastRenderProgress, lastAudioProgress }
}

export type Workload = 'default' | 'audio'

const TEN_MINUTES = 600_000

export function exportStepTimeoutMs(step: { effectiveDurationSec?: number; workload?: Workload }): number {
  const duration = step.effectiveDurationSec ?? 0
  if (step.workload !== 'audio' || !Number.isFinite(duration) || duration <= 0) return TEN_MINUTES
  return Math.min(TEN_MINUTES + 500 * duration, 2_700_000)
}

export interface FinalizationWatchdog {
  /** Restarts the wait for progress. */
  refreshProgress(): void
}

/** Settles as the step does, unless the step takes too long or, when it reports progress, shows none for too long. */
export async function raceFinalizationTimeout<Result>(race: {
  promise: Promise<Result>
  stage: string
  effectiveDurationSec?: number
  workload?: Workload
  progressAware?: boolean
  onWatchdogChanged?: (watchdog: FinalizationWatchdog | null) => void
}): Promise<Result> {
  const { promise, stage, onWatchdogChanged } = race
  const limitMs = exportStepTimeoutMs(race)
  const quietMs = Math.min(Math.max(Math.floor(limitMs * 0.25), 90_000), 300_000)
  let hardTimer: ReturnType<typeof setTimeout> | undefined
  let quietTimer: ReturnType<typeof setTimeout> | undefined

  const tooLong = new Promise<never>((_, reject) => {
    hardTimer = setTimeout(
      () => reject(new Error(`Export timed out during ${stage} after ${Math.ceil(limitMs / 60_000)} minutes`)),
      limitMs,
    )
    if (!race.progressAware) return
    const watchdog = {
      refreshProgress() {
        clearTimeout(quietTimer)
        const seconds = Math.ceil(quietMs / 1000)
        quietTimer = setTimeout(
          () => reject(new Error(`Export timed out during ${stage} after ${seconds} seconds without observable progress`)),
          quietMs,
        )
      },
    }
    onWatchdogChanged?.(watchdog)
    watchdog.refreshProgress()
  })
  try {
    return await Promise.race([promise, tooLong])
  } finally {
    clearTimeout(hardTimer)
    clearTimeout(quietTimer)
    onWatchdogChanged?.(null)
  }
}
