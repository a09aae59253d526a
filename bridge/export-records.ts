// What a page tells the host about the sound of an export.

export interface KeptSourceSegment {
  startMs: number
  endMs: number
}

export interface SpeedSegment extends KeptSourceSegment {
  speed: number
}

export interface ExportAudioMuxOptions {
  audioMode: 'none' | 'copy-source' | 'trim-source' | 'edited-track'
  /** Local path of the one file whose sound is taken. */
  audioSourcePath?: string | null
  audioSourceCodec?: string
  /** For "trim-source": the kept stretches of the recording. */
  trimSegments?: KeptSourceSegment[]
  /** For "edited-track": FFmpeg cuts and paces one file, or the page has mixed the whole track. */
  editedTrackStrategy?: 'filtergraph-fast-path' | 'offline-render-fallback'
  editedTrackSegments?: SpeedSegment[]
  audioSourceSampleRate?: number
  /** The page's mix: a WAV written through an export stream. */
  editedAudioTempPath?: string
  outputDurationSec?: number
}

export interface NativeExportStartOptions {
  width: number
  height: number
  frameRate: number
  bitrate: number
  encodingMode?: string
  /** "h264-stream": encoded by the page, Annex B. Raw RGBA frames when absent. */
  inputMode?: 'rawvideo' | 'h264-stream'
}

/** A finished export in the host's temporary folder; `metrics` are timings of the audio mux. */
export interface ExportedTemp {
  tempPath?: string
  metrics?: Record<string, number>
}

export interface FinalizeExportRequest {
  tempPath: string
  /** The name that the dialog suggests. */
  fileName: string
  /** Saves there without a dialog. */
  outputPath?: string | null
  introOutro?: unknown
  introOutroFrameDirs?: { intro?: string; outro?: string } | null
}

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
  hasAudio: boolean
  audioCodec?: string
  audioSampleRate?: number
}
