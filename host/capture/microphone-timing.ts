// The timing file of a page's microphone track: what the page reported, cleaned, and what its chunks say of it.

import type { RecordedStretch } from '../../bridge/recorded-time'
import { isJsonObject, type JsonObject } from '../storage/json-file'

/**
 * Stands in when the page names no positive timeslice. It gives a gap threshold of 625 ms.
 */
const DEFAULT_TIMESLICE_MS = 250
const MAX_LISTED_GAPS = 10

/**
 * Starting from 0 lets an empty list give 0; a reduce without a start value would throw there.
 */
const largest = (values: number[]) => values.reduce((one, other) => Math.max(one, other), 0)
/**
 * Zero passes; NaN, the infinities, negative numbers and numbers written as strings do not.
 */
const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0
/**
 * Anything but an array counts as empty, and entries that are no objects drop out, so the readers
 * below can take entries apart without a check.
 */
const list = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.filter(isJsonObject) : [])

export interface ChunkEvent {
  index: number
  size: number
  elapsedMs: number
  deltaMs: number | null
  recordedElapsedMs?: number
  recordedDeltaMs: number | null
}

export interface PauseInterval {
  startElapsedMs: number
  endElapsedMs?: number
  durationMs?: number
}

/**
 * A negative difference becomes 0 and stays a known value, while null means that none was given:
 * -3.2 gives 0, 12.6 gives 13, "12" gives null.
 */
const wholeDelta = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.round(value)) : null)

/**
 * An event without a usable index, size or time is dropped whole. Its differences may be missing:
 * they become null, and a missing recordedElapsedMs is left out.
 */
function readChunkEvents(value: unknown): ChunkEvent[] {
  return list(value).flatMap(({ index, size, elapsedMs, deltaMs, recordedElapsedMs, recordedDeltaMs }) => {
    if (!isAmount(index) || !isAmount(size) || !isAmount(elapsedMs)) return []
    return [{
      index: Math.round(index),
      size: Math.round(size),
      elapsedMs: Math.round(elapsedMs),
      deltaMs: wholeDelta(deltaMs),
      ...(isAmount(recordedElapsedMs) && { recordedElapsedMs: Math.round(recordedElapsedMs) }),
      recordedDeltaMs: wholeDelta(recordedDeltaMs),
    }]
  })
}

/**
 * Only the start is required. An end that lies before its start is left out and the interval
 * stays, as one whose end is unknown.
 */
function readPauseIntervals(value: unknown): PauseInterval[] {
  return list(value).flatMap(({ startElapsedMs, endElapsedMs, durationMs }) => {
    if (!isAmount(startElapsedMs)) return []
    return [{
      startElapsedMs: Math.round(startElapsedMs),
      ...(isAmount(endElapsedMs) && endElapsedMs >= startElapsedMs && { endElapsedMs: Math.round(endElapsedMs) }),
      ...(isAmount(durationMs) && { durationMs: Math.round(durationMs) }),
    }]
  })
}

/**
 * The times keep their fractions here, unlike those of chunks and pauses. A stretch without a
 * usable endMs stays in the list without an end.
 */
export function readStretches(value: unknown): RecordedStretch[] {
  return list(value).flatMap(({ startMs, endMs }) => (isAmount(startMs) ? [{ startMs, ...(isAmount(endMs) && { endMs }) }] : []))
}

/**
 * A pause shows as a gap on the wall clock that the paused time explains; a gap that persists in recorded time means
 * that sound may be missing.
 */
function summariseChunkTiming(events: ChunkEvent[], pauses: PauseInterval[], timeslice?: unknown) {
  const timesliceMs = isAmount(timeslice) && timeslice > 0 ? Math.round(timeslice) : DEFAULT_TIMESLICE_MS
  // Two and a half timeslices, but at least 600 ms: 250 gives 625, 1000 gives 2500, and 100 gives
  // 600 instead of 250.
  const thresholdMs = Math.round(Math.max(600, timesliceMs * 2.5))
  // Only a stated durationMs counts. A pause that has both its ends but no duration adds nothing.
  const pausedDurationMs = pauses.reduce((sum, pause) => sum + (pause.durationMs ?? 0), 0)
  const wallDelta = (event: ChunkEvent) => event.deltaMs ?? 0
  // Without a recorded difference the wall clock has to do, so a pause then looks like a gap in
  // recorded time too. The first chunk, with neither, counts as 0.
  const recordedDelta = (event: ChunkEvent) => event.recordedDeltaMs ?? event.deltaMs ?? 0
  const wallClockGaps = events.filter((event) => wallDelta(event) > thresholdMs)
  const recordedGaps = events.filter((event) => recordedDelta(event) > thresholdMs)
  // A recorded gap outweighs everything else. With a threshold of 625, a chunk that comes 5000 ms
  // after the last but only 250 ms later in recorded time gives "pause-accounted" if pauses with a
  // duration are known, else "ok". The counts cover all gaps, the lists just the first ten.
  return {
    status: recordedGaps.length > 0 ? 'needs-review' : wallClockGaps.length > 0 && pausedDurationMs > 0 ? 'pause-accounted' : 'ok',
    timesliceMs,
    thresholdMs,
    eventCount: events.length,
    pauseIntervalCount: pauses.length,
    pausedDurationMs,
    maxWallClockDeltaMs: largest(events.map(wallDelta)),
    maxRecordedDeltaMs: largest(events.map(recordedDelta)),
    wallClockGapCount: wallClockGaps.length,
    recordedGapCount: recordedGaps.length,
    wallClockGaps: wallClockGaps.slice(0, MAX_LISTED_GAPS).map((event) => ({
      index: event.index, deltaMs: wallDelta(event), elapsedMs: event.elapsedMs,
    })),
    recordedGaps: recordedGaps.slice(0, MAX_LISTED_GAPS).map((event) => ({
      index: event.index, deltaMs: recordedDelta(event), recordedElapsedMs: event.recordedElapsedMs ?? event.elapsedMs,
    })),
  }
}

const isPlain = (value: unknown) => ['boolean', 'number', 'string'].includes(typeof value)

/** Only what is valid and present. */
export function buildMicrophoneTiming(meta: unknown): JsonObject {
  const given = isJsonObject(meta) ? meta : {}
  const recorder = isJsonObject(given.mediaRecorder) ? given.mediaRecorder : {}
  const timing: JsonObject = {}
  // Object.keys of an array are its indexes, so an empty list is left out just like an empty
  // object.
  const add = (key: string, value: object) => {
    if (Object.keys(value).length > 0) timing[key] = value
  }

  // A delay of 0 is a finding and is kept, whereas a lead of 0 is left out below.
  if (isAmount(given.startDelayMs)) timing.startDelayMs = Math.round(given.startDelayMs)
  // For who has to store the track after a crash.
  if (isAmount(given.leadMs) && given.leadMs > 0) timing.leadMs = Math.round(given.leadMs)
  add('stretches', readStretches(given.stretches))
  for (const key of ['browserMicrophoneProfile', 'requestedBrowserMicrophoneProfile']) {
    if (typeof given[key] === 'string') timing[key] = given[key]
  }
  if (isJsonObject(given.requestedConstraints)) timing.requestedConstraints = given.requestedConstraints
  const settings = isJsonObject(given.mediaTrackSettings) ? given.mediaTrackSettings : {}
  add('mediaTrackSettings', Object.fromEntries(Object.entries(settings).filter(([, value]) => isPlain(value))))
  // A device needs an id to be listed. Its label is there in any case, empty if the page gave
  // none, while a missing groupId is left out.
  add('audioInputDevices', list(given.audioInputDevices).filter((device) => typeof device.deviceId === 'string').map((device) => ({
    deviceId: device.deviceId,
    ...(typeof device.groupId === 'string' && { groupId: device.groupId }),
    label: typeof device.label === 'string' ? device.label : '',
  })))
  add('mediaRecorder', {
    ...(typeof recorder.mimeType === 'string' && { mimeType: recorder.mimeType }),
    ...(Number.isFinite(recorder.audioBitsPerSecond) && { audioBitsPerSecond: Math.round(recorder.audioBitsPerSecond as number) }),
    ...(Number.isFinite(recorder.timesliceMs) && { timesliceMs: Math.round(recorder.timesliceMs as number) }),
  })
  const events = readChunkEvents(given.chunkEvents)
  const pauses = readPauseIntervals(given.pauseIntervals)
  add('chunkEvents', events)
  add('pauseIntervals', pauses)
  // The summary gets the timeslice as the page gave it and does its own check, so it also works
  // when the recorder's entry holds none.
  if (events.length > 0 || pauses.length > 0) timing.chunkTiming = summariseChunkTiming(events, pauses, recorder.timesliceMs)
  return timing
}
