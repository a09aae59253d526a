// What a page tells the host about an export. Its types follow from the checks that the host makes at the door.

import * as z from 'zod/mini'

const keptSourceSegment = z.object({ startMs: z.number(), endMs: z.number() })
export type KeptSourceSegment = z.infer<typeof keptSourceSegment>

const speedSegment = z.extend(keptSourceSegment, { speed: z.number() })
export type SpeedSegment = z.infer<typeof speedSegment>

export const exportAudioMuxOptions = z.object({
  audioMode: z.enum(['none', 'copy-source', 'trim-source', 'edited-track']),
  /** Local path of the one file whose sound is taken. */
  audioSourcePath: z.optional(z.nullable(z.string())),
  audioSourceCodec: z.optional(z.string()),
  /** For "trim-source": the kept stretches of the recording. */
  trimSegments: z.optional(z.array(keptSourceSegment)),
  /** For "edited-track": FFmpeg cuts and paces one file, or the page has mixed the whole track. */
  editedTrackStrategy: z.optional(z.enum(['filtergraph-fast-path', 'offline-render-fallback'])),
  editedTrackSegments: z.optional(z.array(speedSegment)),
  audioSourceSampleRate: z.optional(z.number()),
  /** The page's mix: a WAV written through an export stream. */
  editedAudioTempPath: z.optional(z.string()),
  /** That file is AAC already, made by `encodeExportSound`. */
  isEncoded: z.optional(z.boolean()),
  outputDurationSec: z.optional(z.number()),
})
export type ExportAudioMuxOptions = z.infer<typeof exportAudioMuxOptions>

export const nativeExportStartOptions = z.object({
  width: z.number(),
  height: z.number(),
  frameRate: z.number(),
  bitrate: z.number(),
  encodingMode: z.optional(z.string()),
  /** "h264-stream": encoded by the page, Annex B. Raw RGBA frames when absent. */
  inputMode: z.optional(z.enum(['rawvideo', 'h264-stream'])),
})
export type NativeExportStartOptions = z.infer<typeof nativeExportStartOptions>

/** A finished export in the host's temporary folder; `metrics` are timings of the audio mux. */
export interface ExportedTemp {
  tempPath?: string
  metrics?: Record<string, number>
}

export const finalizeExportRequest = z.object({
  tempPath: z.string(),
  /** The name that the dialog suggests. */
  fileName: z.string(),
  /** Saves there without a dialog. */
  outputPath: z.optional(z.nullable(z.string())),
  /** Saves there without a dialog, under the suggested name and beside whatever has it already: an agent answers no dialog. */
  toDownloads: z.optional(z.boolean()),
  introOutro: z.optional(z.unknown()),
  introOutroFrameDirs: z.optional(z.nullable(z.object({ intro: z.optional(z.string()), outro: z.optional(z.string()) }))),
})
export type FinalizeExportRequest = z.infer<typeof finalizeExportRequest>

/** A card that its film had to be saved without, or only its sound. */
export interface LeftOutCard {
  card: 'intro' | 'outro'
  isOnlySound?: true
  reason: string
}

/** One card, saved as a clip of its own. */
export const introOutroCardClipRequest = z.object({
  /** An `IntroOutroSide`. */
  side: z.unknown(),
  /** Of its staged frames. */
  framesDir: z.optional(z.string()),
  width: z.number(),
  height: z.number(),
  fps: z.number(),
  defaultFileName: z.optional(z.string()),
  /** As with a film. */
  toDownloads: z.optional(z.boolean()),
})
export type IntroOutroCardClipRequest = z.infer<typeof introOutroCardClipRequest>

/** What FFmpeg says of a video; times in seconds. */
export interface NativeVideoMetadata {
  width: number
  height: number
  duration: number
  mediaStartTime: number
  streamStartTime: number
  streamDuration: number
  frameRate: number
  codec: string
  /** Players turn its pictures, as a phone's that was held upright. */
  isTurned?: true
  hasAudio: boolean
  audioCodec?: string
  audioSampleRate?: number
}
