import type { AutoCaptionSettings } from '../model/captions'
import { normalizeAutoCaptionSettings } from '../model/captions'
import { deepEqual } from '../model/deep-equal'
import type { EditorState } from '../model/editor-state'
import type { CropRegion } from '../model/framing'
import { normalizeCropRegion } from '../model/framing'
import { isNonBlankText, isRecord, recordOrEmpty } from '../model/values'
import type { LookPreferences } from './editor-preferences'
import { normalizeEditorPreferences, readStoredValue, writeStoredValue } from './editor-preferences'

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
    customAspectWidth: _1, customAspectHeight: _2, customWallpapers: _3, autoApplyFreshRecordingAutoZooms: _4, ...settings
  } = normalizeEditorPreferences(stored)
  return {
    ...settings,
    cropRegion: normalizeCropRegion(stored.cropRegion),
    autoCaptionSettings: normalizeAutoCaptionSettings(stored.autoCaptionSettings),
  }
}

/** Equal for equal settings. */
export const presetFingerprint = (value: unknown) => JSON.stringify(normalizePresetSnapshot(value))

/** Whether their fingerprints are equal. Wallpapers may be whole pictures as text, so they are compared last and never copied. */
export function isSameSnapshot({ wallpaper, ...a }: EditorPresetSnapshot, { wallpaper: other, ...b }: EditorPresetSnapshot): boolean {
  return deepEqual(a, b) && wallpaper === other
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

const presetsKey = 'tavrix.editor.presets'

export const loadEditorPresets = () => normalizeEditorPresets(readStoredValue(presetsKey))

/** Whether the list has been kept anywhere. */
export const saveEditorPresets = (presets: readonly EditorPreset[]) => writeStoredValue(presetsKey, normalizeEditorPresets(presets))

