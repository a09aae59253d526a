import type { AutoCaptionSettings } from '../model/captions'
import { normalizeAutoCaptionSettings } from '../model/captions'
import { deepEqual } from '../model/deep-equal'
import type { EditorState } from '../model/editor-state'
import type { CropRegion } from '../model/framing'
import { normalizeCropRegion } from '../model/framing'
import { isNonBlankText, isRecord, recordOrEmpty } from '../model/values'
import type { LookPreferences } from './editor-preferences'
import { normalizeEditorPreferences, readStoredValue, writeStoredValue } from './editor-preferences'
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

/** A preset names an uploaded background, which is megabytes of text, by its content. */
const pictureSign = 'picture-'
export const isPictureName = (wallpaper: string) => wallpaper.startsWith(pictureSign)

let lastNamed = { picture: '', name: '' }

function pictureNameOf(picture: string): string {
  if (lastNamed.picture === picture) return lastNamed.name
  let [one, other] = [0x9e3779b9, 0x85ebca6b]
  for (let index = 0; index < picture.length; index += 1) {
    const code = picture.charCodeAt(index)
    one = Math.imul(one ^ code, 0x01000193)
    other = Math.imul(other + code, 0x27d4eb2f) ^ (other >>> 15)
  }
  const name = `${pictureSign}${[picture.length, one >>> 0, other >>> 0].map((part) => part.toString(36)).join('-')}`
  lastNamed = { picture, name }
  return name
}

/** Whether a preset holds these settings. Wallpapers are compared last. */
export function isSameSnapshot({ wallpaper: kept, ...preset }: EditorPresetSnapshot, { wallpaper, ...settings }: EditorPresetSnapshot): boolean {
  return deepEqual(preset, settings) && kept === (isPictureName(kept) && wallpaper.startsWith('data:') ? pictureNameOf(wallpaper) : wallpaper)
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
  const host = pageObjects.appApi
  if (!host) throw new Error('Presets are kept by the host')
  const { wallpaper } = preset.snapshot
  if (!wallpaper.startsWith('data:')) {
    await host.saveEditorPreset(preset.id, preset)
    return preset
  }
  const name = pictureNameOf(wallpaper)
  const named = { ...preset, snapshot: { ...preset.snapshot, wallpaper: name } }
  await host.saveEditorPreset(preset.id, named, { name, content: wallpaper })
  return named
}

/** Newest first. What an earlier version has stored is taken over, and goes from its old place only when all of it has arrived. */
export async function loadEditorPresets(): Promise<EditorPreset[]> {
  const earlier = normalizeEditorPresets(readStoredValue(earlierKey))
  const left: EditorPreset[] = []
  for (const preset of earlier) await saveEditorPreset(preset).catch(() => left.push(preset))
  if (earlier.length > 0 && left.length === 0) writeStoredValue(earlierKey, null)
  return normalizeEditorPresets([...left, ...(await pageObjects.appApi?.listEditorPresets() ?? [])])
}

export async function deleteEditorPreset(id: string): Promise<void> {
  const earlier = normalizeEditorPresets(readStoredValue(earlierKey))
  if (earlier.some((preset) => preset.id === id)) writeStoredValue(earlierKey, earlier.filter((preset) => preset.id !== id))
  await pageObjects.appApi!.deleteEditorPreset(id)
}

/** A preset's settings as the editor takes them, with the picture itself. */
export async function presetSettings({ snapshot }: EditorPreset): Promise<EditorPresetSnapshot> {
  if (!isPictureName(snapshot.wallpaper)) return snapshot
  return { ...snapshot, wallpaper: await pageObjects.appApi!.readPresetPicture(snapshot.wallpaper) }
}
