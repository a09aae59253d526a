/*
 * Swaps the file paths in a static layout request for real paths that may be read. The input is
 * required, while a table lists the optional files and whether each must be approved media. The
 * first refusal throws, and the caller's request stays unchanged, because the results go into a
 * copy.
 */
import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { approveNativeInputPath } from '../native-input-path'

const optionalFiles = [
  ['backgroundImagePath', 'Native background image', { isMedia: true }],
  ['webcamInputPath', 'Native webcam input', { isMedia: true }],
  ['cursorAtlasPath', 'Native cursor atlas', { isMedia: true }],
  ['cursorTelemetryPath', 'Native cursor telemetry', { isMedia: false }],
  ['cursorAtlasMetadataPath', 'Native cursor atlas metadata', { isMedia: false }],
  ['zoomTelemetryPath', 'Native zoom telemetry', { isMedia: false }],
  ['timelineMapPath', 'Native timeline map', { isMedia: false }],
] as const

/** The request with the real paths of its files, all of them such as the page may have. */
export async function approveStaticLayoutRequest(request: StaticLayoutExportRequest): Promise<StaticLayoutExportRequest> {
  const approved = { ...request, inputPath: await approveNativeInputPath(request.inputPath, 'Native input') }
  for (const [field, label, kind] of optionalFiles) {
    const path = request[field]
    // An empty string counts as no file and becomes null below; one of blanks alone is refused.
    if (path && !path.trim()) throw new Error(`${label} must be a file path`)
    approved[field] = path ? await approveNativeInputPath(path, label, kind) : null
  }
  const { audioOptions } = request
  if (audioOptions?.audioSourcePath) {
    // The nested options are copied as well, since the spread above shares them with the caller's
    // request.
    approved.audioOptions = { ...audioOptions, audioSourcePath: await approveNativeInputPath(audioOptions.audioSourcePath, 'Native audio source') }
  }
  return approved
}
