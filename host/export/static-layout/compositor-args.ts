// The command lines of the two programs that compose a whole film on a graphics card.

import { join } from 'node:path'
import type { StaticLayoutExportRequest } from '../../../bridge/static-layout-records'
import { normalizeCardColor } from '../../../pages/model/cards'
import { clampRange, clampUnit, isFiniteNumber } from '../../../pages/model/values'
import { resolvePath } from '../../storage/paths'
import { compactDecimal } from './compact-decimal'

/**
 * Up to and including this size the Windows compositor gets a pool of 12 surfaces, above it 8:
 * 1920 × 1080 gives 12, 3840 × 2160 gives 8.
 */
const FULL_HD_PIXELS = 1920 * 1080
/**
 * The Windows compositor takes shadows as whole numbers up to this: an intensity of 0.5 becomes
 * 32.
 */
const STRONGEST_SHADOW = 64
const DEFAULT_CURSOR_SIZE = 84

type Value = string | number | null | undefined
/**
 * Null and undefined become "0". Halves go up: 12.5 gives "13" and -2.5 gives "-2".
 */
const whole = (value: Value) => String(Math.round(Number(value ?? 0)))
/**
 * A missing value counts as 0 before the lower limit applies. Without a limit negative values
 * pass, which the webcam's time offset needs to point either way.
 */
const compact = (value: number | undefined, least = -Infinity) => compactDecimal(Math.max(least, value ?? 0))

/**
 * A crop counts only when all four numbers are finite, so one that starts at 0, 0 is valid. The
 * sides are measured before they are rounded: a width of 1.9 means no crop at all.
 */
export function hasCrop({ sourceCropX, sourceCropY, sourceCropWidth, sourceCropHeight }: StaticLayoutExportRequest): boolean {
  return [sourceCropX, sourceCropY, sourceCropWidth, sourceCropHeight].every(isFiniteNumber) && sourceCropWidth! >= 2 && sourceCropHeight! >= 2
}

/**
 * Both programs know these flags by the same names. A part that isn't wanted leaves its flags out
 * altogether, rather than passing an empty value.
 */
const backgroundAndCrop = (request: StaticLayoutExportRequest) => [
  ...(request.backgroundImagePath ? ['--background-image', request.backgroundImagePath] : []),
  ...(hasCrop(request) ? [
    '--source-crop-x', whole(request.sourceCropX), '--source-crop-y', whole(request.sourceCropY),
    '--source-crop-width', whole(request.sourceCropWidth), '--source-crop-height', whole(request.sourceCropHeight),
  ] : []),
  ...((request.backgroundBlurPx ?? 0) > 0 ? ['--background-blur', compact(request.backgroundBlurPx)] : []),
]

const cameraAndCuts = ({ zoomTelemetryPath, timelineMapPath }: StaticLayoutExportRequest) => [
  ...(zoomTelemetryPath ? ['--zoom-telemetry', zoomTelemetryPath] : []),
  ...(timelineMapPath ? ['--timeline-map', timelineMapPath] : []),
]

const contentBox = ({ contentWidth, contentHeight }: StaticLayoutExportRequest) =>
  ['--content-width', whole(contentWidth), '--content-height', whole(contentHeight)]

/**
 * Each array item is one argument, so paths need no quoting. The webcam is mirrored unless the
 * request says false, so a missing value mirrors it, too. The cursor's atlas goes along only with
 * its metadata, and only when there is telemetry to place it.
 */
export function buildWindowsGpuCompositorArgs(request: StaticLayoutExportRequest, outputPath: string): string[] {
  const { width, height, webcamInputPath, cursorTelemetryPath, cursorAtlasPath, cursorAtlasMetadataPath } = request
  return [
    '--input', request.inputPath, '--output', outputPath, '--width', String(width), '--height', String(height),
    '--fps', String(request.frameRate), '--seconds', compact(request.durationSec), '--bitrate', String(request.bitrate),
    '--shader-composite', '--radius', compact(request.borderRadius, 0), '--shadow', whole(clampUnit(request.shadowIntensity ?? 0) * STRONGEST_SHADOW),
    '--content-left', whole(request.offsetX), '--content-top', whole(request.offsetY), ...contentBox(request),
    '--background-color', request.backgroundColor, '--surface-pool-size', width * height <= FULL_HD_PIXELS ? '12' : '8',
    ...backgroundAndCrop(request),
    ...(webcamInputPath ? [
      '--webcam-input', webcamInputPath, '--webcam-left', whole(request.webcamLeft), '--webcam-top', whole(request.webcamTop),
      '--webcam-size', whole(request.webcamSize), '--webcam-radius', compact(request.webcamRadius, 0),
      '--webcam-shadow', whole(clampUnit(request.webcamShadowIntensity ?? 0) * STRONGEST_SHADOW),
      '--webcam-time-offset-ms', compact(request.webcamTimeOffsetMs),
      ...(request.webcamMirror === false ? [] : ['--webcam-mirror']),
    ] : []),
    ...(cursorTelemetryPath ? [
      '--cursor-telemetry', cursorTelemetryPath, '--cursor-size', compact(request.cursorSize ?? DEFAULT_CURSOR_SIZE, 1),
      ...(cursorAtlasPath && cursorAtlasMetadataPath ? ['--cursor-atlas', cursorAtlasPath, '--cursor-atlas-metadata', cursorAtlasMetadataPath] : []),
    ] : []),
    ...cameraAndCuts(request),
  ]
}

/** Limited-range BT.601. */
export function hexColorToYuv(color: string): { y: number; u: number; v: number } {
  // The parsing needs "#" and six hex digits. The fallback #101010 comes out as y 30, u 128, v
  // 128.
  const rgb = Number.parseInt(normalizeCardColor(color, '#101010').slice(1), 16)
  // One number holds all three channels, red on top: #ff8000 splits into 255, 128 and 0.
  const [red, green, blue] = [rgb >> 16, (rgb >> 8) & 255, rgb & 255]
  const byte = (value: number) => clampRange(value, 0, 255)
  // The weights are in 256ths, and adding 128 before the shift rounds to the nearest. Pure red
  // gives y (16830 + 128 >> 8) + 16 = 82, u 90 and v 240. For the negative sum in u the shift
  // rounds down, -37.4 to -38, as this needs.
  return {
    y: byte(((66 * red + 129 * green + 25 * blue + 128) >> 8) + 16),
    u: byte(((-38 * red - 74 * green + 112 * blue + 128) >> 8) + 128),
    v: byte(((112 * red - 94 * green - 18 * blue + 128) >> 8) + 128),
  }
}

/** The CUDA compositor takes over the sound where that is the recording's own, uncut. */
export const carriesSound = ({ audioOptions, inputPath }: StaticLayoutExportRequest) =>
  audioOptions?.audioMode === 'copy-source' && Boolean(audioOptions.audioSourcePath) && resolvePath(audioOptions.audioSourcePath!) === resolvePath(inputPath)

/**
 * This program gets coarser numbers than the Windows one: a frame rate of 29.97 becomes 30, and
 * 7,600,000 bits per second become 8 Mbit, with 1 as the least for both. Its working files go into
 * a folder inside the given one. The caller decides about the sound through isVideoOnly.
 */
export function buildCudaCompositorArgs(request: StaticLayoutExportRequest, outputPath: string, folder: string, isVideoOnly: boolean): string[] {
  // A webcam without a size counts as 0 and is left out below, even when its file is named.
  const { height, webcamInputPath, webcamSize = 0, cursorTelemetryPath, cursorAtlasPath, cursorAtlasMetadataPath } = request
  // An unset or empty prewarm value falls back to 500, and GPU sampling is on for exactly "1".
  const { TAVRIX_NVIDIA_CUDA_PREWARM_MS: prewarmMs, TAVRIX_NVIDIA_CUDA_SAMPLE_GPU: samplesGpu } = process.env
  const background = hexColorToYuv(request.backgroundColor)
  // Rounded before it is tested: an intensity of 0.004 gives 0 percent and no shadow flags.
  // Otherwise the offset follows the height, so 1080 lines give 12.96, passed as 13.
  const shadowPercent = Math.round(clampUnit(request.shadowIntensity ?? 0) * 100)
  return [
    '--input', request.inputPath, '--output', outputPath, '--work-dir', join(folder, 'nvidia-cuda-work'),
    '--width', String(request.width), '--height', String(height), '--fps', whole(Math.max(1, request.frameRate)),
    '--bitrate-mbps', whole(Math.max(1, request.bitrate / 1_000_000)), '--encoding-mode', request.encodingMode,
    '--duration-sec', compact(request.durationSec), '--stream-sync', '--prewarm-ms', prewarmMs || '500',
    '--content-x', whole(request.offsetX), '--content-y', whole(request.offsetY), ...contentBox(request),
    '--radius', whole(Math.max(0, request.borderRadius ?? 0)),
    '--background-y', String(background.y), '--background-u', String(background.u), '--background-v', String(background.v),
    ...(isVideoOnly ? ['--video-only'] : []),
    ...backgroundAndCrop(request),
    ...(shadowPercent > 0 ? ['--shadow-offset-y', whole(Math.max(1, height * 0.012)), '--shadow-intensity-pct', String(shadowPercent)] : []),
    ...(webcamInputPath && webcamSize > 0 ? [
      '--webcam-input', webcamInputPath, '--webcam-x', whole(request.webcamLeft), '--webcam-y', whole(request.webcamTop),
      '--webcam-size', whole(webcamSize), '--webcam-radius', whole(Math.max(0, request.webcamRadius ?? 0)),
      '--webcam-time-offset-ms', compact(request.webcamTimeOffsetMs), '--webcam-stream',
      ...(request.webcamMirror === false ? [] : ['--webcam-mirror']),
    ] : []),
    ...(cursorTelemetryPath ? [
      '--cursor-json', cursorTelemetryPath, '--cursor-height', whole(Math.max(1, request.cursorSize ?? DEFAULT_CURSOR_SIZE)), '--cursor-style', 'external',
      ...(cursorAtlasPath && cursorAtlasMetadataPath ? ['--cursor-atlas-png', cursorAtlasPath, '--cursor-atlas-metadata', cursorAtlasMetadataPath] : []),
    ] : []),
    ...cameraAndCuts(request),
    ...(samplesGpu === '1' ? ['--sample-gpu'] : []),
  ]
}
