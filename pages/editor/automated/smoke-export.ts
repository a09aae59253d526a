// The export that runs without a user: what the window's address asks for, and the report beside the finished file.

import type { ExportBackendPreference, ExportEncodingMode, ExportPipelineModel, ExportQuality, Mp4FrameRate } from '../../model/export-settings'
import { exportBackendPreferences, exportEncodingModes, exportPipelineModels, exportQualities, mp4FrameRates } from '../../model/export-settings'
import { pageObjects } from '../../shell/page-objects'

/**
 * Paths that were not given are null and options that were not given are undefined, so a caller
 * can supply its own defaults with `??`. When `enabled` is false, nothing else is set either.
 */
export interface SmokeExportConfig {
  enabled: boolean
  inputPath: string | null
  outputPath: string | null
  projectPath: string | null
  useNativeExport: boolean
  encodingMode?: ExportEncodingMode
  quality?: ExportQuality
  fps?: Mp4FrameRate
  pipelineModel?: ExportPipelineModel
  backendPreference?: ExportBackendPreference
  renderBackend?: 'webgl' | 'webgpu'
  shadowIntensity?: number
  webcamInputPath: string | null
  webcamShadow?: number
  webcamSize?: number
  maxEncodeQueue?: number
  maxDecodeQueue?: number
  maxPendingFrames?: number
}

export function parseSmokeExportConfig(query: string): SmokeExportConfig {
  const parameters = new URLSearchParams(query)
  const enabled = parameters.get('smokeExport') === '1'
  // Everything below reads through this, so without `smokeExport=1` the other parameters are
  // ignored. An empty parameter counts as one not given.
  const value = (key: string) => (enabled ? parameters.get(key) || null : null)
  const oneOf = <Choice extends string | number>(key: string, choices: readonly Choice[]) => {
    const wanted = value(key)
    // Returns the entry of the list itself, which gives the result its narrow type; an unlisted
    // value gives undefined. Numbers are compared after `parseInt`, and a missing one becomes NaN,
    // which equals no choice.
    return choices.find((choice) => (typeof choice === 'number' ? choice === Number.parseInt(wanted ?? '', 10) : choice === wanted))
  }
  // Makes a reader for numbers with a lower limit. Missing or unreadable text parses to NaN, which
  // fails the comparison and so gives undefined, just like a number that is too small.
  const atLeast = (least: number, read: (text: string) => number) => (key: string) => {
    const number = read(value(key) ?? '')
    return number >= least ? number : undefined
  }
  // Zero is a valid answer here, so callers must test for undefined and not for falsiness.
  const decimal = atLeast(0, Number.parseFloat)
  // Whole numbers from 1: '2.7' is read as 2, while '0' gives undefined.
  const count = atLeast(1, (text) => Number.parseInt(text, 10))
  return {
    enabled,
    inputPath: value('smokeInput'),
    outputPath: value('smokeOutput'),
    projectPath: value('smokeProject'),
    useNativeExport: value('smokeUseNativeExport') === '1',
    encodingMode: oneOf('smokeEncodingMode', exportEncodingModes),
    quality: oneOf('smokeQuality', exportQualities),
    fps: oneOf('smokeFps', mp4FrameRates),
    pipelineModel: oneOf('smokePipelineModel', exportPipelineModels),
    backendPreference: oneOf('smokeBackendPreference', exportBackendPreferences),
    renderBackend: oneOf('smokeRenderBackend', ['webgl', 'webgpu'] as const),
    shadowIntensity: decimal('smokeShadowIntensity'),
    webcamInputPath: value('smokeWebcamInput'),
    webcamShadow: decimal('smokeWebcamShadow'),
    webcamSize: decimal('smokeWebcamSize'),
    maxEncodeQueue: count('smokeMaxEncodeQueue'),
    maxDecodeQueue: count('smokeMaxDecodeQueue'),
    maxPendingFrames: count('smokeMaxPendingFrames'),
  }
}

/** Writes the report beside the output. A report that cannot be written changes nothing about the export. */
export async function writeExportReport(outputPath: string | null, report: Record<string, unknown>): Promise<void> {
  // An export without a set path has no place for a report, so none is written.
  if (!outputPath) return
  // Fields that are undefined vanish in the JSON, while null ones stay.
  const bytes = new TextEncoder().encode(JSON.stringify(report, null, 2))
  // The host's call for writing videos takes any bytes, so it serves for the report too:
  // `/out/a.mp4` gets `/out/a.mp4.report.json`. Without a host this does nothing.
  await pageObjects.appApi?.writeExportedVideoToPath(bytes, `${outputPath}.report.json`).catch(() => {})
}
