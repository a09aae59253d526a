import type { AutoCaptionSettings } from '../model/captions'
import { normalizeAutoCaptionSettings } from '../model/captions'
import { deepEqual } from '../model/deep-equal'
import type { EditorState } from '../model/editor-state'
import type { CropRegion } from '../model/framing'
import { normalizeCropRegion } from '../model/framing'
import { isNonBlankText, isRecord, recordOrEmpty } from '../model/values'
import type { LookPreferences } from './editor-preferences'
import { normalizeEditorPreferences, readStoredValue, writeStoredValue } from './editor-preferences'
import { backgroundName, backgroundNamed, saveNaming } from './kept-pictures'
import { pageObjects } from './page-objects'

export interface EditorPresetSnapshot extends LookPreferences {
  readonly cropRegion: CropRegion
  readonly autoCaptionSettings: AutoCaptionSettings
  readonly whisperExecutablePath: string | null
  readonly whisperModelPath: string | null
}

/** Settings that the user has given a name. */
export interface EditorPreset {
  readonly id: string
  readonly name: string
  readonly createdAt: string
  readonly updatedAt: string
  readonly snapshot: EditorPresetSnapshot
}

/** The settings of a state, without what belongs to its recording. */
export function normalizePresetSnapshot(value: unknown): EditorPresetSnapshot {
  const stored = recordOrEmpty(value)
  const {
    customAspectWidth: _1, customAspectHeight: _2, autoApplyFreshRecordingAutoZooms: _3, ...settings
  } = normalizeEditorPreferences(stored)
  return {
    ...settings,
    cropRegion: normalizeCropRegion(stored.cropRegion),
    autoCaptionSettings: normalizeAutoCaptionSettings(stored.autoCaptionSettings),
  }
}

/** Equal for equal settings. */
export const presetFingerprint = (value: unknown) => JSON.stringify(normalizePresetSnapshot(value))

/** Whether a preset holds these settings. Wallpapers are compared last. */
export function isSameSnapshot({ wallpaper: kept, ...preset }: EditorPresetSnapshot, { wallpaper, ...settings }: EditorPresetSnapshot): boolean {
  return deepEqual(preset, settings) && (kept === wallpaper || kept === backgroundName(wallpaper))
}

/** The state with a preset's settings. The webcam keeps its footage. */
export function applyPresetSnapshot<State extends EditorState>(state: State, snapshot: EditorPresetSnapshot): State {
  const { whisperExecutablePath: _1, whisperModelPath: _2, ...settings } = snapshot
  const { sourcePath, timeOffsetMs } = state.webcam
  return { ...state, ...settings, webcam: { ...settings.webcam, sourcePath, timeOffsetMs } }
}

export const presetName = (typed: unknown) => (typeof typed === 'string' ? typed.replace(/\s+/g, ' ').trim() : '')

export function isoDateOr(value: unknown, fallback: string) {
  const time = typeof value === 'string' ? Date.parse(value) : NaN
  return Number.isNaN(time) ? fallback : new Date(time).toISOString()
}

export function normalizeEditorPresets(value: unknown): EditorPreset[] {
  if (!Array.isArray(value)) return []
  const now = new Date().toISOString()
  return value
    .filter(isRecord)
    .map((entry) => ({
      id: isNonBlankText(entry.id) ? entry.id : crypto.randomUUID(),
      name: presetName(entry.name),
      createdAt: isoDateOr(entry.createdAt, now),
      updatedAt: isoDateOr(entry.updatedAt, now),
      snapshot: normalizePresetSnapshot(entry.snapshot),
    }))
    .filter(({ name }) => name !== '')
    .toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
}

/** Where earlier versions keep all presets as one text, with their pictures. */
const earlierKey = 'tavrix.editor.presets'

/** Settles once the host has the preset on its disk. */
export async function saveEditorPreset(preset: EditorPreset): Promise<EditorPreset> {
  const { wallpaper } = preset.snapshot
  const named = { ...preset, snapshot: { ...preset.snapshot, wallpaper: backgroundName(wallpaper) } }
  await saveNaming(wallpaper, preset.id, named)
  return named
}

/** Newest first. What an earlier version has stored is taken over, and goes from its old place only when all of it has arrived. */
export async function loadEditorPresets(): Promise<EditorPreset[]> {
  const earlier = normalizeEditorPresets(readStoredValue(earlierKey))
  const left: EditorPreset[] = []
  for (const preset of earlier) await saveEditorPreset(preset).catch(() => left.push(preset))
  if (earlier.length > 0 && left.length === 0) writeStoredValue(earlierKey, null)
  const kept = normalizeEditorPresets(await pageObjects.appApi?.listEditorPresets())
  // On a disk that is nearly full, one that arrived the last time may be refused now.
  return normalizeEditorPresets([...left.filter(({ id }) => !kept.some((preset) => preset.id === id)), ...kept])
}

export async function deleteEditorPreset(id: string): Promise<void> {
  const earlier = normalizeEditorPresets(readStoredValue(earlierKey))
  if (earlier.some((preset) => preset.id === id)) writeStoredValue(earlierKey, earlier.filter((preset) => preset.id !== id))
  await pageObjects.appApi!.deleteEditorPreset(id)
}

/** A preset's settings as the editor takes them, with the picture itself. */
export const presetSettings = async ({ snapshot }: EditorPreset): Promise<EditorPresetSnapshot> =>
  ({ ...snapshot, wallpaper: await backgroundNamed(snapshot.wallpaper) })
