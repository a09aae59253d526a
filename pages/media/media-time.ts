/** The duration to trust: a container often promises a little more than its video stream holds. */
export function resolveEffectiveDurationSec(media: { duration?: number | null; streamDuration?: number | null }): number {
  const container = usable(media.duration)
  const stream = usable(media.streamDuration)
  if (container === null || stream === null) return container ?? stream ?? 0
  return container - stream > Math.max(2, container * 0.1) ? container : stream
}

/** The last block of a soundtrack may stick out so far without anything in it. */
const LAST_BLOCK_SEC = 0.05

/** How long a recording plays. Its words may go on after its last picture, as a recorder writes none while the screen stands still. */
export function recordingLengthSec(media: { duration?: number | null; streamDuration?: number | null }): number {
  const whole = usable(media.duration) ?? 0
  const pictures = usable(media.streamDuration) ?? whole
  return whole - pictures > LAST_BLOCK_SEC ? whole : pictures
}

function usable(seconds: number | null | undefined): number | null {
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds > 0 ? seconds : null
}

/** How late a side track recorded next to the main media begins, in seconds. */
export function resolveCompanionStartDelaySec(mainSec: number, companionSec: number, configuredMs?: number | null): number {
  if (typeof configuredMs === 'number' && Number.isFinite(configuredMs) && configuredMs >= 0) return configuredMs / 1000
  if (!Number.isFinite(mainSec) || !Number.isFinite(companionSec)) return 0
  const difference = Math.max(0, mainSec) - Math.max(0, companionSec)
  return difference > 0.025 && difference <= 0.5 ? difference : 0
}

export function clampMediaTime(timeSec: number, durationSec?: number | null): number {
  const time = Math.max(0, timeSec)
  return typeof durationSec === 'number' && Number.isFinite(durationSec) ? Math.min(time, Math.max(0, durationSec)) : time
}

/** Voices keep their pitch when a clip plays faster or slower. */
export function keepPitchOnRateChange(media: object): void {
  const element = media as Record<string, unknown>
  element.preservesPitch = true
  element.webkitPreservesPitch = true
  element.mozPreservesPitch = true
}
