import type { EditorState } from '../model/editor-state'
import { normalizeBackendPreference, normalizeMp4FrameRate, normalizePipelineModel } from '../model/export-settings'
import { frozen } from '../model/frozen'
import { inPresentWords, normalizeEditorState } from '../model/normalize-editor-state'
import { stripZoomMotionBlurTuning } from '../model/project-file'
import type { UnknownRecord } from '../model/values'
import { booleanOr, isRecord, recordOrEmpty } from '../model/values'
import { readAppSetting, readPageSetting, writeAppSetting, writePageSetting } from './app-setting'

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
  clipRegions: project, clipTransitions: project, speedRegions: project, annotationRegions: project, audioRegions: project,
  autoCaptions: project, autoCaptionSettings: project, sourceAudioTrackSettingsByClip: project,
  defaultSourceAudioTrackSettings: project, backgroundMusic: project, introOutro: project,
} as const satisfies Record<keyof EditorState, typeof next | typeof project>

type LookKey = { [Key in keyof EditorState]: (typeof keptFor)[Key] extends typeof next ? Key : never }[keyof EditorState]
const lookKeys = (Object.keys(keptFor) as (keyof EditorState)[]).filter((key): key is LookKey => keptFor[key] === next)

export type LookPreferences = Pick<EditorState, LookKey>

export interface EditorPreferences extends LookPreferences {
  readonly customAspectWidth: string
  readonly customAspectHeight: string
  /** Newest first. */
  readonly customWallpapers: readonly string[]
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
  customWallpapers: [] as readonly string[],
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
    customWallpapers: uniqueNonEmptyStrings(stored.customWallpapers, defaults.customWallpapers),
    autoApplyFreshRecordingAutoZooms: booleanOr(stored.autoApplyFreshRecordingAutoZooms, defaults.autoApplyFreshRecordingAutoZooms),
    // Null is a choice here: the model may have been deleted.
    whisperExecutablePath: stored.whisperExecutablePath === undefined ? defaults.whisperExecutablePath : trimmedOrNull(stored.whisperExecutablePath),
    whisperModelPath: stored.whisperModelPath === undefined ? defaults.whisperModelPath : trimmedOrNull(stored.whisperModelPath),
  }
}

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

/** Uploaded pictures are megabytes of text. They lie apart from what every slider writes, each setting under its own key. */
const pictureKeys = { wallpaper: 'tavrix.editor.wallpaper', customWallpapers: 'tavrix.editor.wallpapers' } as const
const pictureNames = Object.keys(pictureKeys) as (keyof typeof pictureKeys)[]

const holdsPicture = (value: string | readonly string[]) => [value].flat().some((text) => text.startsWith('data:'))

/** An earlier version does not know that the uploads lie apart, and has begun a list of its own. */
function withAllUploads(stored: UnknownRecord): UnknownRecord {
  const apart = 'customWallpapers' in stored ? uniqueNonEmptyStrings(readStoredValue(pictureKeys.customWallpapers), []) : []
  return apart.length === 0 ? stored : { ...stored, customWallpapers: [...uniqueNonEmptyStrings(stored.customWallpapers, []), ...apart] }
}

let waiting: Partial<EditorPreferences> | null = null
let timer: ReturnType<typeof setTimeout> | undefined

function writeWaiting() {
  clearTimeout(timer)
  const patch = waiting
  waiting = null
  if (patch) saveEditorPreferences(patch)
}

export function loadEditorPreferences(): EditorPreferences {
  writeWaiting()
  const stored = readStoredValue(preferencesKey)
  if (!isRecord(stored)) return defaultEditorPreferences
  const apart = pictureNames.filter((name) => !(name in stored)).map((name) => [name, readStoredValue(pictureKeys[name])])
  return normalizeEditorPreferences({ ...withAllUploads(stored), ...Object.fromEntries(apart) })
}

/** Lays the patch over what is stored. Never fails; a look setting that is null keeps its stored value. */
export function saveEditorPreferences(patch: Partial<EditorPreferences>): void {
  writeWaiting()
  const value = readStoredValue(preferencesKey)
  const stored = isRecord(value) ? withAllUploads(value) : defaultEditorPreferences
  const hadTwoLists = isRecord(value) && stored !== value
  const before = normalizeEditorPreferences(stored)
  const patched = normalizeEditorPreferences({ ...before, ...patch }, before)
  const kept: Partial<EditorPreferences> = { ...patched }
  for (const name of pictureNames) {
    const wasApart = !(name in stored)
    const isApart = wasApart && (patch[name] ?? null) === null
    if (isApart || (holdsPicture(patched[name]) && writeStoredValue(pictureKeys[name], patched[name]))) delete kept[name]
    else if (wasApart || hadTwoLists) writeStoredValue(pictureKeys[name], null)
  }
  writeStoredValue(preferencesKey, stripZoomMotionBlurTuning(kept))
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
