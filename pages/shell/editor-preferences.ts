import type { EditorState } from '../model/editor-state'
import { normalizeBackendPreference, normalizeMp4FrameRate, normalizePipelineModel } from '../model/export-settings'
import { aspectRatioToNumber } from '../model/framing'
import { frozen } from '../model/frozen'
import { inPresentWords, normalizeEditorState } from '../model/normalize-editor-state'
import { stripZoomMotionBlurTuning } from '../model/project-file'
import type { UnknownRecord } from '../model/values'
import { booleanOr, isNonBlankText, isRecord, recordOrEmpty } from '../model/values'
import { readAppSetting, readPageSetting, writeAppSetting, writePageSetting } from './app-setting'
import { backgroundName, backgroundNamed, isUploaded, saveNaming } from './kept-pictures'
import { pageObjects } from './page-objects'

const next = 'next recording'
const project = 'this project'

/** Which settings the next recording starts with, and which belong to one project alone. */
const keptFor = {
  wallpaper: next, shadowIntensity: next, backgroundBlur: next, borderRadius: next, padding: next, frame: next, aspectRatio: next,
  webcam: next,

  zoomMotionBlur: next, zoomMotionBlurTuning: next, zoomTemporalMotionBlur: next, zoomMotionBlurSampleCount: next,
  zoomMotionBlurShutterFraction: next, connectZooms: next, zoomInDurationMs: next, zoomInOverlapMs: next, zoomOutDurationMs: next,
  connectedZoomGapMs: next, connectedZoomDurationMs: next, zoomInEasing: next, zoomOutEasing: next, connectedZoomEasing: next,
  cameraSpringStiffnessMultiplier: next, cameraSpringDampingMultiplier: next, cameraSpringMassMultiplier: next,

  showCursor: next, loopCursor: next, cursorStyle: next, cursorSize: next, cursorSmoothing: next, cursorSway: next,
  cursorSpringStiffnessMultiplier: next, cursorSpringDampingMultiplier: next, cursorSpringMassMultiplier: next,
  cursorMotionBlur: next, cursorClickEffect: next, cursorClickEffectColor: next, cursorClickEffectScale: next,
  cursorClickEffectOpacity: next, cursorClickEffectDurationMs: next, cursorClickBounce: next, cursorClickBounceDuration: next,

  exportFormat: next, exportQuality: next, exportEncodingMode: next, exportBackendPreference: next, exportPipelineModel: next,
  mp4FrameRate: next, gifFrameRate: next, gifLoop: next, gifSizePreset: next,

  cropRegion: project, zoomSmoothness: project, zoomClassicMode: project, zoomRegions: project, trimRegions: project,
  clipRegions: project, clipTransitions: project, speedRegions: project, annotationRegions: project, cutBlurs: project, audioRegions: project,
  autoCaptions: project, autoCaptionSettings: project, sourceAudioTrackSettingsByClip: project,
  defaultSourceAudioTrackSettings: project, backgroundMusic: project, introOutro: project,
} as const satisfies Record<keyof EditorState, typeof next | typeof project>

type LookKey = { [Key in keyof EditorState]: (typeof keptFor)[Key] extends typeof next ? Key : never }[keyof EditorState]
const lookKeys = (Object.keys(keptFor) as (keyof EditorState)[]).filter((key): key is LookKey => keptFor[key] === next)

export type LookPreferences = Pick<EditorState, LookKey>

export interface EditorPreferences extends LookPreferences {
  readonly customAspectWidth: string
  readonly customAspectHeight: string
  readonly autoApplyFreshRecordingAutoZooms: boolean
  readonly whisperExecutablePath: string | null
  readonly whisperModelPath: string | null
}

/** Footage and its offset belong to the recording, not to the webcam's look. */
const lookOf = (state: EditorState): LookPreferences => ({
  ...(Object.fromEntries(lookKeys.map((key) => [key, state[key]])) as unknown as LookPreferences),
  webcam: { ...state.webcam, sourcePath: null, timeOffsetMs: 0 },
})

export const defaultEditorPreferences: EditorPreferences = frozen({
  ...lookOf(normalizeEditorState({})),
  customAspectWidth: '16',
  customAspectHeight: '9',
  autoApplyFreshRecordingAutoZooms: true,
  whisperExecutablePath: null,
  whisperModelPath: null,
})

export function positiveIntString(value: unknown, fallback: string) {
  const number = typeof value === 'string' ? Number.parseInt(value, 10) : NaN
  return number > 0 ? String(number) : fallback
}

export const uniqueNonEmptyStrings = (value: unknown, fallback: readonly string[]): readonly string[] =>
  Array.isArray(value) ? [...new Set(value.filter((entry): entry is string => typeof entry === 'string' && entry !== ''))] : fallback

export const trimmedOrNull = (value: unknown) => (typeof value === 'string' ? value.trim() || null : null)

/** The blur of zooms is tuned for one project; preferences and presets always hold its defaults. */
const tunedKeys: readonly string[] = ['zoomMotionBlurTuning', 'zoomTemporalMotionBlur', 'zoomMotionBlurSampleCount', 'zoomMotionBlurShutterFraction']

export function normalizeLookPreferences(stored: UnknownRecord, defaults: EditorPreferences): LookPreferences {
  const value = inPresentWords(stored)
  const wanted: Record<string, unknown> = {}
  for (const key of lookKeys) if (!tunedKeys.includes(key)) wanted[key] = value[key] ?? defaults[key]
  if (value.frame !== undefined) wanted.frame = value.frame
  if (value.exportBackendPreference !== undefined) wanted.exportBackendPreference = normalizeBackendPreference(value.exportBackendPreference)
  if (value.exportPipelineModel !== undefined) wanted.exportPipelineModel = normalizePipelineModel(value.exportPipelineModel)
  if (value.mp4FrameRate !== undefined) wanted.mp4FrameRate = normalizeMp4FrameRate(value.mp4FrameRate)
  return lookOf(normalizeEditorState(wanted))
}

export function normalizeEditorPreferences(value: unknown, defaults = defaultEditorPreferences): EditorPreferences {
  const stored = recordOrEmpty(value)
  return {
    ...normalizeLookPreferences(stored, defaults),
    customAspectWidth: positiveIntString(stored.customAspectWidth, defaults.customAspectWidth),
    customAspectHeight: positiveIntString(stored.customAspectHeight, defaults.customAspectHeight),
    autoApplyFreshRecordingAutoZooms: booleanOr(stored.autoApplyFreshRecordingAutoZooms, defaults.autoApplyFreshRecordingAutoZooms),
    // Null is a choice here: the model may have been deleted.
    whisperExecutablePath: stored.whisperExecutablePath === undefined ? defaults.whisperExecutablePath : trimmedOrNull(stored.whisperExecutablePath),
    whisperModelPath: stored.whisperModelPath === undefined ? defaults.whisperModelPath : trimmedOrNull(stored.whisperModelPath),
  }
}

/** What lies on the web is asked for wherever it is shown, so it stays with the project that names it. */
export const isWebAddress = (value: unknown) => typeof value === 'string' && /^\s*https?:/i.test(value)

/** Width by height, or the other way round: beyond it little of a recording is to be seen. */
const longestShape = 5

function isLongShape(value: unknown): boolean {
  const ratio = typeof value === 'string' ? aspectRatioToNumber(value) : 1
  return ratio > longestShape || ratio < 1 / longestShape
}

/**
 * The settings without what stays with its project. Somebody else may have made that: its background's address would be asked
 * for whenever any recording is opened, and its shape would hide them all.
 */
const withoutOddLooks = <Settings extends object>(settings: Settings): Settings => Object.fromEntries(Object.entries(settings).filter(([key, value]) =>
  !(key === 'aspectRatio' ? isLongShape(value) : (key === 'wallpaper' || key === 'frame') && isWebAddress(value)))) as Settings

/** What the host keeps under the key, else the copy beside the page's origin, else null. */
export function readStoredValue(key: string): unknown {
  const kept = readAppSetting(key)
  if (kept !== null) return kept
  try {
    return JSON.parse(readPageSetting(key) || 'null')
  } catch {
    return null
  }
}

/** Writes both copies; whether at least one was taken. */
export function writeStoredValue(key: string, value: unknown): boolean {
  const isKept = writeAppSetting(key, value)
  return writePageSetting(key, JSON.stringify(value)) || isKept
}

const preferencesKey = 'tavrix.editor.preferences'

/** Where earlier versions keep the next recording's background as a whole picture, and all that the user has brought along. */
const earlierKeys = { wallpaper: 'tavrix.editor.wallpaper', customWallpapers: 'tavrix.editor.wallpapers' } as const

/** Where an uploaded background is kept for the next recording. It counts while the preferences name no other. */
const nextBackgroundId = 'background of the next recording'
let lastKept: Promise<void> = Promise.resolve()

const keepForNext = (background: string) => saveNaming(background, nextBackgroundId, { nextBackground: backgroundName(background) })

/** What an earlier version has stored goes from its old place only when it has arrived. */
export async function takeOverNextBackground(): Promise<void> {
  const { wallpaper } = loadEditorPreferences()
  if (!isUploaded(wallpaper)) return
  await keepForNext(wallpaper)
  if (loadEditorPreferences().wallpaper === wallpaper) saveEditorPreferences({ wallpaper })
}

/** The backgrounds that an earlier version has stored, among its preferences or apart from them. */
export function earlierBackgrounds(): readonly string[] {
  const among = uniqueNonEmptyStrings(recordOrEmpty(readStoredValue(preferencesKey)).customWallpapers, [])
  return [...new Set([...among, ...uniqueNonEmptyStrings(readStoredValue(earlierKeys.customWallpapers), [])])]
}

export function forgetEarlierBackgrounds(gone: readonly string[]): void {
  const left = earlierBackgrounds().filter((background) => !gone.includes(background))
  writeStoredValue(earlierKeys.customWallpapers, left.length > 0 ? left : null)
  const { customWallpapers, ...others } = recordOrEmpty(readStoredValue(preferencesKey))
  if (customWallpapers !== undefined) writeStoredValue(preferencesKey, others)
}

let waiting: Partial<EditorPreferences> | null = null
let timer: ReturnType<typeof setTimeout> | undefined

function writeWaiting() {
  clearTimeout(timer)
  const patch = waiting
  waiting = null
  if (patch) saveEditorPreferences(patch)
}

function readPreferences(): { preferences: EditorPreferences; hasBackground: boolean } {
  writeWaiting()
  const stored = readStoredValue(preferencesKey)
  if (!isRecord(stored)) return { preferences: defaultEditorPreferences, hasBackground: true }
  const wallpaper = 'wallpaper' in stored ? stored.wallpaper : readStoredValue(earlierKeys.wallpaper)
  return { preferences: normalizeEditorPreferences(withoutOddLooks({ ...stored, wallpaper })), hasBackground: wallpaper !== null }
}

/** With the usual background where the next recording has an uploaded one: reading that takes its time. */
export const loadEditorPreferences = (): EditorPreferences => readPreferences().preferences

/** The preferences with which a recording begins. */
export async function loadStartingPreferences(): Promise<EditorPreferences> {
  const { preferences, hasBackground } = readPreferences()
  if (hasBackground) return preferences
  try {
    await lastKept
    const kept = (await pageObjects.appApi?.listEditorPresets() ?? []).map((record) => recordOrEmpty(record).nextBackground).find(isNonBlankText)
    return kept ? { ...preferences, wallpaper: await backgroundNamed(kept) } : preferences
  } catch (error) {
    console.warn('Failed to read the background for the next recording:', error)
    return preferences
  }
}

/** Lays the patch over what is stored. Never fails; a look setting that is null keeps its stored value. */
export function saveEditorPreferences(changed: Partial<EditorPreferences>): void {
  writeWaiting()
  const patch = withoutOddLooks(changed)
  const value = readStoredValue(preferencesKey)
  const stored = isRecord(value) ? value : { ...defaultEditorPreferences }
  const before = normalizeEditorPreferences(withoutOddLooks(stored))
  const kept: Record<string, unknown> = { ...normalizeEditorPreferences({ ...before, ...patch }, before) }
  // Until they have been taken over.
  if ('customWallpapers' in stored) kept.customWallpapers = stored.customWallpapers
  const wallpaper = patch.wallpaper ?? null
  const isUpload = wallpaper !== null && isUploaded(wallpaper)
  if (isUpload) lastKept = keepForNext(wallpaper).catch((error) => console.warn('Failed to keep the background for the next recording:', error))
  if (isUpload || (wallpaper === null && !('wallpaper' in stored))) delete kept.wallpaper
  writeStoredValue(preferencesKey, stripZoomMotionBlurTuning(kept))
  if (isUpload || (wallpaper !== null && !('wallpaper' in stored))) writeStoredValue(earlierKeys.wallpaper, null)
}

/** Settles once all that has been saved is with the host, also an uploaded background. */
export function storeEditorPreferences(): Promise<void> {
  writeWaiting()
  return lastKept
}

/** Long enough to cover the steps of a dragged slider. */
const quietMs = 250

/**
 * Saves as soon as no further change follows, or the page goes. Each save waits for the host, which a slider that saved
 * at every step would make the user feel.
 */
export function saveEditorPreferencesSoon(patch: Partial<EditorPreferences>): void {
  if (!waiting) window.addEventListener('pagehide', writeWaiting, { once: true })
  waiting = { ...waiting, ...patch }
  clearTimeout(timer)
  timer = setTimeout(writeWaiting, quietMs)
}
