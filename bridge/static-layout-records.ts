// An export whose whole look is described once: the page sends the description, the host makes the film of it alone.

import * as z from 'zod/mini'
import { exportAudioMuxOptions } from './export-records'
import type { SuccessResult } from './records'

/** Not finite where a project is broken; the host then drops the sample or refuses the request in its own words. */
const figure = z.custom<number>((value) => typeof value === 'number', 'expected number')
const optionalFigure = z.optional(figure)
const optionalPath = z.optional(z.nullable(z.string()))

const staticLayoutCursorSample = z.object({
  timeMs: figure,
  /** Fractions of the crop, or of the whole recording without one. */
  cx: figure,
  cy: figure,
  cursorType: z.optional(z.string()),
  /** 0 arrow, 1 text, 2 pointer, 3 crosshair, 4 open-hand, 5 closed-hand, 6 resize-ew, 7 resize-ns, 8 not-allowed. */
  cursorTypeIndex: optionalFigure,
  bounceScale: optionalFigure,
  /** Seen unless false. */
  visible: z.optional(z.boolean()),
})
export type StaticLayoutCursorSample = z.infer<typeof staticLayoutCursorSample>

/** The camera at a time of the output; `x` and `y` in output pixels. */
const zoomTelemetrySample = z.object({ timeMs: figure, scale: figure, x: figure, y: figure })
export type ZoomTelemetrySample = z.infer<typeof zoomTelemetrySample>

/** A stretch of the recording and where it plays in the output. */
const timelineMapSegment = z.object({
  sourceStartMs: figure, sourceEndMs: figure, outputStartMs: figure, outputEndMs: figure, speed: figure,
})
export type TimelineMapSegment = z.infer<typeof timelineMapSegment>

/** Where a cursor's picture stands in the atlas, in pixels; its hot spot as a fraction of it. */
const cursorAtlasEntry = z.object({
  index: figure, x: figure, y: figure, width: figure, height: figure, anchorX: figure, anchorY: figure, aspectRatio: figure,
})

export const staticLayoutExportRequest = z.object({
  /** A plain file name that no other export has. */
  sessionId: z.optional(z.string()),
  inputPath: z.string(),
  width: figure,
  height: figure,
  frameRate: figure,
  /** In bits per second. */
  bitrate: figure,
  encodingMode: z.enum(['fast', 'balanced', 'quality']),
  /** Of the output. */
  durationSec: figure,

  /** The recording's place in the output, in pixels. */
  contentWidth: figure,
  contentHeight: figure,
  offsetX: figure,
  offsetY: figure,
  /** In pixels of the recording; a crop is all four. */
  sourceCropX: optionalFigure,
  sourceCropY: optionalFigure,
  sourceCropWidth: optionalFigure,
  sourceCropHeight: optionalFigure,
  /** Six hexadecimal digits, with or without "#". */
  backgroundColor: z.string(),
  backgroundImagePath: optionalPath,
  backgroundBlurPx: optionalFigure,
  borderRadius: optionalFigure,
  /** 0 to 1. */
  shadowIntensity: optionalFigure,

  webcamInputPath: optionalPath,
  webcamLeft: optionalFigure,
  webcamTop: optionalFigure,
  webcamSize: optionalFigure,
  webcamRadius: optionalFigure,
  webcamShadowIntensity: optionalFigure,
  /** Mirrored unless false. */
  webcamMirror: z.optional(z.boolean()),
  webcamTimeOffsetMs: optionalFigure,

  /** A sample for each frame of the output. A cursor that rests has one, with the time of its last frame there. */
  cursorTelemetry: z.optional(z.array(staticLayoutCursorSample)),
  /** In output pixels. */
  cursorSize: optionalFigure,
  cursorAtlasPngDataUrl: z.optional(z.nullable(z.string())),
  cursorAtlasEntries: z.optional(z.array(cursorAtlasEntry)),
  zoomTelemetry: z.optional(z.array(zoomTelemetrySample)),
  /** Only for recordings that are cut or change their speed. */
  timelineSegments: z.optional(z.array(timelineMapSegment)),

  /** Input files for the compositors that are there already. */
  cursorTelemetryPath: optionalPath,
  cursorAtlasPath: optionalPath,
  cursorAtlasMetadataPath: optionalPath,
  zoomTelemetryPath: optionalPath,
  timelineMapPath: optionalPath,

  chunkDurationSec: optionalFigure,
  experimentalWindowsGpuCompositor: z.optional(z.boolean()),
  experimentalNvidiaCudaExport: z.optional(z.boolean()),
  audioOptions: z.optional(exportAudioMuxOptions),
})
export type StaticLayoutExportRequest = z.infer<typeof staticLayoutExportRequest>

export type GpuCompositorBackend = 'nvidia-cuda-compositor' | 'windows-d3d11-compositor'
export type StaticLayoutBackend = GpuCompositorBackend | 'cuda-static-composite' | 'cuda-overlay' | 'cuda-scale-cpu-pad'

/** What a compositor tells of the time since its last report. */
export const compositorIntervalFigures = [
  'averageFps', 'instantFps', 'intervalMs', 'intervalFrames', 'intervalDecodeWallMs', 'intervalEncodeMs', 'intervalPipelineWaitMs',
  'intervalCompositeMs', 'intervalNvencMs', 'intervalPacketWriteMs', 'intervalWebcamDecodeMs', 'intervalWebcamCopyMs',
  'intervalRoiCompositeFrames', 'intervalMonolithicCompositeFrames', 'intervalCopyCompositeFrames',
] as const

export interface CompositorProgress extends Partial<Record<(typeof compositorIntervalFigures)[number], number>> {
  stage?: 'preparing' | 'finalizing'
  currentFrame: number
  totalFrames: number
  /** 0 to 100. */
  percentage: number
}

export interface StaticLayoutExportProgress extends CompositorProgress {
  sessionId?: string
  backend?: StaticLayoutBackend
  elapsedMs?: number
}

/** One run that made a piece of the video, or all of it. */
export interface StaticLayoutChunkRecord {
  index: number
  startSec: number
  durationSec: number
  backend: StaticLayoutBackend
  elapsedMs: number
  outputBytes: number
  fallbackReason?: 'cuda-oom' | 'cuda-overlay-failed'
  /** What the compositor said of its work. */
  nvidiaCudaSummary?: object
  windowsGpuSummary?: object
}

export interface StaticLayoutExportMetrics {
  chunkCount: number
  chunkDurationSec: number
  /** Of the runs that made the video. */
  chunkExecMs: number
  /** How often another way had to be tried. */
  fallbackChunkCount: number
  chunks: StaticLayoutChunkRecord[]
  /** Of what had to be made before: proxies and the background. */
  staticAssetExecMs?: number
  concatExecMs?: number
  videoOnlyBytes?: number
  /** Of the audio mux. */
  ffmpegExecMs?: number
}

export type StaticLayoutExportResult = SuccessResult<{ tempPath?: string; encoderName?: string; metrics?: StaticLayoutExportMetrics }>

export interface NativeExportCapabilities {
  platform: string
  nvidiaCuda: {
    available: boolean
    skipReason: string | null
    /** Null when the machine does not tell. */
    hasNvidiaGpu: boolean | null
    /** Whether the compositor's script is there. */
    hasWrapper: boolean
    explicitEnabled: boolean
    explicitDisabled: boolean
    userOptInRequired: boolean
  }
}
