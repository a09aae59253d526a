/*
 * Holds the choices for exporting a film as MP4 or GIF and turns stored values of unknown shape
 * into complete settings. Frozen lists serve twice: the union types are derived from them, and the
 * normalisers check stored values against them. A value outside its list gives way to the default
 * of that field alone, so one bad entry leaves the others intact.
 */
import { frozen } from './frozen'
import type { UnknownRecord } from './values'
import { booleanOr, oneOfOrDefault } from './values'

/**
 * `frozen` takes a const type parameter, so the literals survive and the types below become unions
 * instead of plain `string` or `number`.
 */
const exportFormats = frozen(['mp4', 'gif'])
export const exportQualities = frozen(['medium', 'good', 'high', 'source'])
export const exportEncodingModes = frozen(['fast', 'balanced', 'quality'])
export const exportBackendPreferences = frozen(['auto', 'webcodecs', 'devido'])
export const exportPipelineModels = frozen(['modern', 'legacy'])
export const mp4FrameRates = frozen([24, 30, 60])
const gifFrameRates = frozen([15, 20, 25, 30])

export type ExportFormat = (typeof exportFormats)[number]
export type ExportQuality = (typeof exportQualities)[number]
export type ExportEncodingMode = (typeof exportEncodingModes)[number]
export type ExportBackendPreference = (typeof exportBackendPreferences)[number]
export type ExportPipelineModel = (typeof exportPipelineModels)[number]
export type Mp4FrameRate = (typeof mp4FrameRates)[number]
export type GifFrameRate = (typeof gifFrameRates)[number]
/**
 * Written by hand, not derived from a list. The record below must have an entry for each name, but
 * the list in `normalizeExportSettings` is separate: a name missing there falls back to "medium"
 * when settings are read.
 */
export type GifSizePreset = 'medium' | 'large' | 'original'

/**
 * `Infinity` sets no upper limit: the smaller of any height and it is that height.
 */
export const gifSizePresets: Readonly<Record<GifSizePreset, { readonly maxHeight: number; readonly label: string }>> = frozen({
  medium: { maxHeight: 720, label: 'Medium (720p)' },
  large: { maxHeight: 1080, label: 'Large (1080p)' },
  original: { maxHeight: Infinity, label: 'Original' },
})

/**
 * The type rejects a rate that `gifFrameRates` lacks, but does not notice one left out here.
 */
export const gifFrameRateOptions: readonly { readonly value: GifFrameRate; readonly label: string }[] = frozen([
  { value: 15, label: '15 FPS - Balanced' },
  { value: 20, label: '20 FPS - Smooth' },
  { value: 25, label: '25 FPS - Very smooth' },
  { value: 30, label: '30 FPS - Maximum' },
])

export interface ExportSettings {
  readonly exportFormat: ExportFormat
  readonly exportQuality: ExportQuality
  readonly exportEncodingMode: ExportEncodingMode
  readonly exportBackendPreference: ExportBackendPreference
  readonly exportPipelineModel: ExportPipelineModel
  readonly mp4FrameRate: Mp4FrameRate
  readonly gifFrameRate: GifFrameRate
  readonly gifLoop: boolean
  readonly gifSizePreset: GifSizePreset
}

const normalizeEncodingMode = (value: unknown) => oneOfOrDefault(value, exportEncodingModes, 'balanced')
export const normalizeBackendPreference = (value: unknown) => oneOfOrDefault(value, exportBackendPreferences, 'auto')
export const normalizePipelineModel = (value: unknown) => oneOfOrDefault(value, exportPipelineModels, 'modern')
/**
 * The GIF rates are a different list: 25 is valid there, but here it becomes 30.
 */
export const normalizeMp4FrameRate = (value: unknown) => oneOfOrDefault(value, mp4FrameRates, 30)

/**
 * Reads each field by name, so unknown keys are dropped. An empty record gives MP4 at 30 frames,
 * source quality and a looping GIF at 15.
 */
export const normalizeExportSettings = (stored: UnknownRecord): ExportSettings => ({
  exportFormat: oneOfOrDefault(stored.exportFormat, exportFormats, 'mp4'),
  exportQuality: oneOfOrDefault(stored.exportQuality, exportQualities, 'source'),
  exportEncodingMode: normalizeEncodingMode(stored.exportEncodingMode),
  exportBackendPreference: normalizeBackendPreference(stored.exportBackendPreference),
  exportPipelineModel: normalizePipelineModel(stored.exportPipelineModel),
  mp4FrameRate: normalizeMp4FrameRate(stored.mp4FrameRate),
  gifFrameRate: oneOfOrDefault(stored.gifFrameRate, gifFrameRates, 15),
  gifLoop: booleanOr(stored.gifLoop, true),
  gifSizePreset: oneOfOrDefault(stored.gifSizePreset, ['medium', 'large', 'original'] as const, 'medium'),
})
