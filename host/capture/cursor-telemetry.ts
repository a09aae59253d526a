// Where the cursor is while a recording runs, when it clicks and what it looks like. The samples are written beside the
// video; the editor draws its own cursor from them.

import { appApiOperations } from '../../bridge/operations'
import type { CaptureSource, SuccessResult } from '../../bridge/records'
import type { Rectangle } from '../../desktop/desktop'
import { cursorInteractions, cursorShapes, type CursorInteraction, type CursorShape, type CursorTelemetrySample } from '../../pages/model/cursor'
import { sourceMs } from '../../pages/model/time'
import { sampleIndexAt } from '../../pages/model/cursor-path'
import { oneOfOrDefault, present } from '../../pages/model/values'
import { RecordedTime } from '../../bridge/recorded-time'
import { errorText } from '../../bridge/error-text'
import { clockShift, fromClockTime, steadyNow } from '../../bridge/steady-time'
import { rm } from '../storage/answering-files'
import { isJsonObject, isMissingFile, parseJsonText, writeJsonFile } from '../storage/json-file'
import { toLocalPath } from '../storage/paths'
import { readRegularText } from '../storage/regular-file'
import { getDesktop, getScreen } from '../running-desktop'
import { broadcast } from '../windows/window-registry'
import { displayOfSource, isWindowSource, selectedSource, windowNumber } from './captured-source'
import { placeInPicture } from './captured-place'
import { currentRecording } from '../library/current-recording'
import { CURSOR_TELEMETRY_VERSION, CursorJournal, samplesOfBrokenText } from './cursor-journal'
import { watchCursorShape } from './cursor-shape-monitor'
import type { MouseButton, PointerPlace, PointerWatch } from './pointer'
import { cursorFilePath, isWebcamFile } from '../media/recording-files'
import { runningCapture } from './running-capture'
import { watchSystemMouse } from './system-mouse'
import { thinnedOut } from './thinned-samples'
import { startWindowTracking, stopWindowTracking, trackedWindowBounds } from './window-bounds'
import { withoutWayToStop } from './way-to-stop'
import { watchX11Pointer } from './x11/x11-pointer'

/**
 * 33 ms between samples gives about 30 of them for each second of film.
 */
export const CURSOR_SAMPLE_INTERVAL_MS = 33
const DOUBLE_CLICK_MS = 350
/**
 * Measured in the units of cx and cy, which run from 0 to 1 across the picture. In a picture 1920
 * wide, 0.04 is about 77 pixels sideways.
 */
const DOUBLE_CLICK_DISTANCE = 0.04
const JOURNAL_INTERVAL_MS = 1000

/** A click may turn out to be the second of two. */
type NewSample = Omit<CursorTelemetrySample, 'interactionType'> & { interactionType: CursorInteraction }

/**
 * The state of one recording. Pointer events, sampling ticks and the shape monitor write into it,
 * and the journal timer copies its settled samples to disk. Async steps hold their own reference
 * and compare it with `running`, so a late answer cannot reach the next recording.
 */
interface RunningTelemetry {
  source: CaptureSource | null
  time: RecordedTime
  /** How far the machine's clock was ahead at the beginning. */
  clockShift: number
  /**
   * Thinning may put another array here, so read the field again after addSample instead of
   * holding on to the array.
   */
  samples: CursorTelemetrySample[]
  shape: CursorShape
  lastLeftPress: CursorTelemetrySample | null
  /** Whether the last press was in the film; its release belongs to it, wherever that is. */
  pressCounts: Promise<boolean>
  /** When one of our own windows was last pressed, in the film's time. */
  ownPressMs: number
  /**
   * Null until the watch has been set up, and for good where there is no way to ask for the
   * pointer; sampling then adds nothing.
   */
  pointer: PointerWatch | null
  journal: CursorJournal | null
  /**
   * How many samples from the front of the list have gone to the journal, and so the index of the
   * next one to write. Whatever shortens the list must correct this too.
   */
  journalled: number
  timers: { sampling?: NodeJS.Timeout; journal?: NodeJS.Timeout }
  stopShapeMonitor: () => void
  /** The samples lie beside their video already. */
  isStored: boolean
}

/**
 * At most one at a time. Replacing or clearing it is what makes pending callbacks of the old one
 * come to nothing.
 */
let running: RunningTelemetry | null = null
/** Of the last recording, until its video is stored. */
let pendingSamples: CursorTelemetrySample[] = []

export async function startCursorTelemetry(): Promise<void> {
  // Ends a recording still running without keeping its samples; only stopCursorTelemetry keeps
  // them. The next line also drops those that were waiting for a video.
  endRunning()
  pendingSamples = []
  const source = selectedSource()
  startWindowTracking(source)
  const capture = runningCapture()
  const telemetry: RunningTelemetry = {
    source,
    time: new RecordedTime(fromClockTime(capture?.startedAtMs ?? Date.now())),
    clockShift: clockShift(),
    samples: [],
    shape: 'arrow',
    lastLeftPress: null,
    pressCounts: Promise.resolve(false),
    ownPressMs: -Infinity,
    pointer: null,
    journal: capture && new CursorJournal(cursorFilePath(capture.videoPath)),
    journalled: 0,
    timers: {},
    // Does nothing until the monitor below is started, which needs takeShape and with it this
    // object.
    stopShapeMonitor: () => {},
    isStored: false,
  }
  // Set before the wait for the pointer watch, because addSample refuses samples of a telemetry
  // that is not the running one, and presses may come in during that wait.
  running = telemetry
  // Both the shape monitor and the pointer watch report here, so a shape that is already known is
  // not broadcast again.
  const takeShape = (shape: CursorShape) => {
    if (shape === telemetry.shape) return
    telemetry.shape = shape
    broadcast(appApiOperations.onCursorStateChanged, { cursorType: shape })
  }
  telemetry.stopShapeMonitor = watchCursorShape(takeShape)
  if (telemetry.journal) telemetry.timers.journal = setInterval(() => writeJournal(telemetry), JOURNAL_INTERVAL_MS)

  const pointer = await watchPointer(telemetry, takeShape)
  // The recording may have ended or been replaced during the wait. endRunning could not stop this
  // watch, as it was not yet in `telemetry.pointer`, so it is stopped here.
  if (running !== telemetry) return pointer?.stop()
  telemetry.pointer = pointer
  // The first picture needs a cursor too.
  const first = await pointer?.locate()
  // Moment 0 of the steady clock stands for the very beginning: addSample raises a negative film
  // time to 0.
  if (first) addSample(telemetry, 'move', first, 0)
  keepSampling(telemetry)
}

/** The clock of the recording that runs, for moments of the machine's clock. It stays right for its time after the end. */
export function filmClock() {
  if (!running) return null
  const { time, clockShift } = running
  return { startedAt: time.startedAt + clockShift, at: (moment: number) => time.at(moment - clockShift) }
}

export function stopCursorTelemetry(): void {
  // Held here because endRunning clears `running`. Without a running recording the pending samples
  // stay as they are.
  const telemetry = running
  endRunning()
  stopWindowTracking()
  if (telemetry) keepForVideo(telemetry)
}

/** The picture has ended; what the cursor does from now on belongs to no recording. */
export function endCursorSamples(at: number): void {
  // Pausing the time is enough: ticks skip their sample, and addSample refuses moments after the
  // pause while still taking earlier ones whose place arrives late.
  running?.time.pause(fromClockTime(at))
}

function endRunning(): void {
  if (!running) return
  clearTimeout(running.timers.sampling)
  clearInterval(running.timers.journal)
  running.pointer?.stop()
  running.stopShapeMonitor()
  // Not waited for; takeCursorTelemetry waits for the close itself before it writes the whole
  // list.
  void running.journal?.close()
  running = null
}

/**
 * Chooses one of three ways: the running capture's own locator where the system asks what to
 * record, the X11 watch on Linux, and otherwise the system mouse. The first reports places and
 * shapes but no presses.
 */
async function watchPointer(telemetry: RunningTelemetry, onShape: (shape: CursorShape) => void): Promise<PointerWatch | null> {
  const listeners = {
    onPress: (button: MouseButton, place: Promise<PointerPlace | null>) => {
      // The promise is stored at once, before the place is known, so that a quick release can wait
      // for the verdict on its own press.
      telemetry.pressCounts = press(telemetry, button, steadyNow(), place)
    },
    onRelease: (place: Promise<PointerPlace | null>) => {
      // Taken before the wait, so the release bears the moment at which it happened, not the one
      // at which its place was found.
      const at = steadyNow()
      void Promise.all([place, telemetry.pressCounts]).then(([found, counts]) => { if (found && counts) addSample(telemetry, 'mouseup', found, at) })
    },
    onShape,
  }
  const { source } = telemetry
  // There the X server knows the pointer only over its own windows.
  if (getDesktop().abilities.asksWhatToRecord) {
    const locate = runningCapture()?.locatePointer
    if (!locate) return null
    return {
      async locate() {
        const place = locate()
        if (place?.shape) onShape(place.shape)
        return place
      },
      stop: () => {},
    }
  }
  if (process.platform === 'linux') {
    const window = source && isWindowSource(source) ? windowNumber(source) : null
    // A failed X11 watch is not fatal; the system mouse below takes over.
    const watch = await watchX11Pointer(window, listeners).catch(() => null)
    if (watch) return watch
  }
  return watchSystemMouse(listeners)
}

/** A fixed grid: ticks that a busy machine missed are not made up for. */
function keepSampling(telemetry: RunningTelemetry): void {
  // With a deadline at 33, a tick at 35 sets the next to 66 and waits 31 ms, so small delays do
  // not add up. A tick at 100 is 67 ms late, more than one interval, so the grid starts anew at
  // 133.
  let deadline = performance.now() + CURSOR_SAMPLE_INTERVAL_MS
  const tick = () => {
    if (telemetry.time.pausedAt === null) void sampleNow(telemetry)
    const now = performance.now()
    deadline = now - deadline > CURSOR_SAMPLE_INTERVAL_MS ? now + CURSOR_SAMPLE_INTERVAL_MS : deadline + CURSOR_SAMPLE_INTERVAL_MS
    telemetry.timers.sampling = setTimeout(tick, Math.max(1, deadline - now))
  }
  telemetry.timers.sampling = setTimeout(tick, CURSOR_SAMPLE_INTERVAL_MS)
}

async function sampleNow(telemetry: RunningTelemetry): Promise<void> {
  // The moment of asking, since the answer may take a while.
  const at = steadyNow()
  const place = await telemetry.pointer?.locate()
  if (place) addSample(telemetry, 'move', place, at)
}

/** False for a press that is not in the film. */
async function press(telemetry: RunningTelemetry, button: MouseButton, at: number, place: Promise<PointerPlace | null>): Promise<boolean> {
  const pressedMs = telemetry.time.at(at)
  const found = await place
  // No place means that the press was on one of our own windows. Its time goes to withoutWayToStop
  // when the samples are kept.
  if (!found) telemetry.ownPressMs = pressedMs
  if (!found || !isFilmed(telemetry.source, found)) return false
  // Other buttons leave lastLeftPress alone, so a right click between two quick left ones does not
  // keep them from being a double click.
  if (button !== 'left') return addSample(telemetry, `${button}-click`, found, at) !== null
  const sample = addSample(telemetry, 'click', found, at)
  if (!sample) return false
  const last = telemetry.lastLeftPress
  // Presses at 1000 and 1300 ms, 0.01 apart, make the second a double click. The sample is changed
  // after it was added to the list, but with no wait in between, so the journal cannot have
  // written it as a plain click.
  if (last && sample.timeMs - last.timeMs <= DOUBLE_CLICK_MS &&
    Math.hypot(sample.cx - last.cx, sample.cy - last.cy) <= DOUBLE_CLICK_DISTANCE) sample.interactionType = 'double-click'
  // The second press of a pair is kept as well, so a third one at 1500 ms is compared with 1300
  // and also becomes a double click.
  telemetry.lastLeftPress = sample
  return true
}

/** Null for a moment that is not part of the recording. */
function addSample(
  telemetry: RunningTelemetry, interactionType: CursorInteraction, place: PointerPlace, at: number,
): NewSample | null {
  const { time, samples, shape } = telemetry
  // A place that arrives late still counts if its moment was not after the pause.
  if (running !== telemetry || (time.pausedAt !== null && at > time.pausedAt)) return null
  const timeMs = sourceMs(Math.max(0, Math.round(time.at(at))))
  const sample = { timeMs, ...placeOfPointer(telemetry.source, place), interactionType, cursorType: shape }
  // Of a rest the first and the last are enough. What is on disk already stays as it is.
  if (samples.length - telemetry.journalled >= 2 && rests(samples.at(-2)!, sample) && rests(samples.at(-1)!, sample)) samples.pop()
  samples.push(sample)
  // The same array comes back when there was nothing to thin, which is why identity is compared
  // below.
  const fewer = thinnedOut(samples)
  if (fewer !== samples) {
    // Thinning shifts the positions, so the last sample on disk is looked up again by its time. If
    // it now lies at index 40, 41 samples count as journalled.
    const lastOnDisk = samples[telemetry.journalled - 1]
    telemetry.journalled = lastOnDisk ? sampleIndexAt(fewer, lastOnDisk.timeMs) + 1 : 0
    telemetry.samples = fewer
  }
  return sample
}

/**
 * Presses and releases never count as rest, so they are not removed. With equal moves at 0 and 33
 * ms, a third at 66 takes out the one at 33.
 */
const rests = (one: CursorTelemetrySample, next: CursorTelemetrySample) =>
  one.cx === next.cx && one.cy === next.cy && one.isOutside === next.isOutside && one.cursorType === next.cursorType && one.interactionType === 'move' && next.interactionType === 'move'

/**
 * Only a filmed window can mark a sample as outside; for a display the field is left out.
 */
function placeOfPointer(source: CaptureSource | null, place: PointerPlace): Pick<CursorTelemetrySample, 'cx' | 'cy' | 'isOutside'> {
  const window = windowOf(source, place)
  return {
    ...placeInPicture(place, filmedArea(source, place), window && runningCapture()?.windowPicture),
    ...(window && !isFilmed(source, place) && { isOutside: true }),
  }
}

/**
 * The left and top edges belong to the area, the right and bottom ones do not. With x 0 and width
 * 1920, 1919 is inside and 1920 is not, so neighbouring displays never share a point.
 */
function isFilmed(source: CaptureSource | null, place: PointerPlace): boolean {
  const { x, y, width, height } = filmedArea(source, place)
  return place.x >= x && place.y >= y && place.x < x + width && place.y < y + height
}

/**
 * Bounds that came with the place win over the tracked ones. Null means no window is filmed or its
 * bounds are unknown, and filmedArea then falls back to a display.
 */
const windowOf = (source: CaptureSource | null, place: PointerPlace) => place.window ?? (isWindowSource(source) ? trackedWindowBounds() : null)

function filmedArea(source: CaptureSource | null, place: PointerPlace): Rectangle {
  const window = windowOf(source, place)
  if (window) return window
  const displays = getScreen()
  // Without a display of its own, the source is taken to be on the one under the pointer, looked
  // up with a rectangle of one pixel.
  const display = (source?.display_id && displayOfSource(source)) || displays.matching({ ...place, width: 1, height: 1 })
  return display.physicalBounds
}

/** Samples younger than this may still be dropped by a pause that is on its way. */
const SETTLED_MS = 300

function writeJournal(telemetry: RunningTelemetry): void {
  // At 10,000 ms of film, samples up to 9,700 are written.
  const settled = telemetry.time.at(steadyNow()) - SETTLED_MS
  const next = telemetry.samples.slice(telemetry.journalled).filter((sample) => sample.timeMs <= settled)
  // Adding the length is right only while the list is in time order, so that the filter takes an
  // unbroken run from its front.
  telemetry.journalled += next.length
  telemetry.journal?.add(next)
}

/** The page's time, held between 0 and now; now when it gives none. */
function clampTimestamp(at: unknown): number {
  const now = Date.now()
  return typeof at === 'number' && Number.isFinite(at) ? Math.min(now, Math.max(0, Math.round(at))) : now
}

export function pauseCursorCapture(at?: unknown): void {
  // A second pause is ignored; the first one's moment stands.
  if (!running || running.time.pausedAt !== null) return
  const { time, samples } = running
  // The moment the capture itself reports goes before the page's.
  time.pause(fromClockTime(runningCapture()?.pausedAtMs ?? clampTimestamp(at)))
  const pausedMs = time.at(time.pausedAt!)
  // News of a pause comes late. If it was at 5000 ms, samples at 5016 and 5049 taken in the
  // meantime are cut off, while one at 4983 stays.
  const cut = samples.findIndex((sample) => sample.timeMs > pausedMs)
  if (cut >= 0) samples.length = cut
  // A pause heard very late may cut samples that are already on disk. Without this the count would
  // lie beyond the list, and the journal would skip the first samples after the pause.
  running.journalled = Math.min(running.journalled, samples.length)
}

export async function resumeCursorCapture(at?: unknown): Promise<void> {
  if (!running) return
  // Must come before the sample below, which addSample would refuse while the time is paused. That
  // sample gives the film a place right after the pause, without waiting for a tick.
  running.time.resume(fromClockTime(runningCapture()?.resumedAtMs ?? clampTimestamp(at)))
  await sampleNow(running)
}

/**
 * The same recording may be handed over twice, so only what is later than the last pending sample
 * is added. With pending ending at 4000, active samples at 3967, 4000 and 4033 add just the last.
 */
function mergeSamples(pending: CursorTelemetrySample[], active: CursorTelemetrySample[]): CursorTelemetrySample[] {
  const last = pending.at(-1)
  return last ? [...pending, ...active.filter((sample) => sample.timeMs > last.timeMs)] : [...active]
}

function keepForVideo({ isStored, samples, ownPressMs }: RunningTelemetry): void {
  // Once the samples lie beside their video, a later stop must not make them pending again, or
  // they would go to another one.
  if (!isStored) pendingSamples = mergeSamples(pendingSamples, withoutWayToStop(samples, ownPressMs))
}

const storeSamples = (videoPath: string, samples: CursorTelemetrySample[]) =>
  writeJsonFile(cursorFilePath(videoPath), { version: CURSOR_TELEMETRY_VERSION, samples })

/** Lets the next take begin while this one's video is still on its way to its disk. Answers what writes the samples beside it. */
export function takeCursorTelemetry(): (videoPath: string) => Promise<void> {
  // Fetched before the stop, which clears `running`.
  const journal = running?.journal
  stopCursorTelemetry()
  // Moved out of the shared variable, so that the start of the next recording, which empties it,
  // does not touch the samples of this one.
  const samples = pendingSamples
  pendingSamples = []
  return async (videoPath) => {
    await journal?.close()
    if (samples.length > 0) await storeSamples(videoPath, samples)
  }
}

/** Writes the samples beside the recording to which they belong; they stay for it while a webcam file is stored. */
export async function persistPendingCursorTelemetry(videoPath: string): Promise<void> {
  if (isWebcamFile(videoPath)) return
  // Held across the waits below, during which another recording may become the running one.
  const telemetry = running
  // Its next write would take the place of the whole list.
  await telemetry?.journal?.close()
  // From here on writeJournal's calls go nowhere.
  if (telemetry) telemetry.journal = null
  if (telemetry) keepForVideo(telemetry)
  if (pendingSamples.length === 0) return
  await storeSamples(videoPath, pendingSamples)
  // Set only after the write has succeeded; if it throws, the samples stay pending.
  if (telemetry) telemetry.isStored = true
  pendingSamples = []
}

/**
 * Takes a bare list or an object with `samples`; anything else gives an empty list. Entries that
 * are not objects are dropped.
 */
export function normalizeCursorTelemetrySamples(input: unknown): CursorTelemetrySample[] {
  const list = Array.isArray(input) ? input : isJsonObject(input) && Array.isArray(input.samples) ? input.samples : []
  // A cx of 1.2 becomes 1; one that is not a finite number becomes 0.5, the middle of the picture.
  const place = (value: unknown) => typeof value === 'number' && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 0.5
  // Sorted before thinning, since the input may come in any order.
  return thinnedOut(list.filter(isJsonObject).map((entry): CursorTelemetrySample => present({
    timeMs: sourceMs(typeof entry.timeMs === 'number' && Number.isFinite(entry.timeMs) ? Math.max(0, entry.timeMs) : 0),
    cx: place(entry.cx),
    cy: place(entry.cy),
    interactionType: oneOfOrDefault(entry.interactionType, cursorInteractions, undefined),
    cursorType: oneOfOrDefault(entry.cursorType, cursorShapes, undefined),
    isOutside: entry.isOutside === true || undefined,
  })).sort((one, other) => one.timeMs - other.timeMs))
}

function readSamples(text: string): CursorTelemetrySample[] {
  try {
    return normalizeCursorTelemetrySamples(parseJsonText(text))
  } catch (error) {
    // A text cut off in the middle still yields the samples that can be read from it. If there are
    // none, the parse error goes on to the caller, except for an empty text, which counts as no
    // samples.
    const whole = normalizeCursorTelemetrySamples(samplesOfBrokenText(text))
    if (whole.length === 0 && text.length > 0) throw error
    return whole
  }
}

type TelemetryResult = SuccessResult<{ samples: CursorTelemetrySample[] }>

export async function getCursorTelemetry(videoPath?: unknown): Promise<TelemetryResult> {
  const path = toLocalPath(videoPath) ?? currentRecording.videoPath
  if (!path) return { success: true, samples: [] }
  try {
    return { success: true, samples: readSamples(await readRegularText(cursorFilePath(path))) }
  } catch (error) {
    // A recording without a cursor file is normal, so this is a success with no samples.
    if (isMissingFile(error)) return { success: true, samples: [] }
    console.error('Failed to load cursor telemetry:', error)
    return { success: false, message: 'Failed to load cursor telemetry', error: errorText(error), samples: [] }
  }
}

/**
 * Answers the samples as they were stored, which may differ from those given: clamped, sorted and
 * thinned.
 */
export async function setCursorTelemetry(videoPath: unknown, samples: unknown): Promise<TelemetryResult> {
  const path = toLocalPath(videoPath) ?? currentRecording.videoPath
  if (!path) {
    return { success: false, samples: [], message: 'No video path available for cursor telemetry', error: 'Missing video path' }
  }
  try {
    const normalized = normalizeCursorTelemetrySamples(samples)
    // An empty list removes the file, which getCursorTelemetry reads as no samples. `force` keeps
    // an absent file from being an error.
    if (normalized.length === 0) await rm(cursorFilePath(path), { force: true })
    else await writeJsonFile(cursorFilePath(path), { version: CURSOR_TELEMETRY_VERSION, samples: normalized })
    return { success: true, samples: normalized }
  } catch (error) {
    console.error('Failed to save cursor telemetry:', error)
    return { success: false, samples: [], message: 'Failed to save cursor telemetry', error: errorText(error) }
  }
}
