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
