// What a page and its waveform worker say to each other. The worker reads sounds by their addresses, piece by piece.

/** How loud a sound is over its length. Peak i stands for the time from i / count to (i + 1) / count of the duration. */
export interface WaveformPeaks {
  /** 0 to 1, where 1 is as loud as the sound mostly gets. */
  peaks: Float32Array<ArrayBuffer>
  /** While a sound is still being read, the length of what has come. */
  durationMs: number
}

export interface WaveformRequest {
  requestId: number
  /** Where the host's FFmpeg gives the sound as a plain WAV. */
  url: string
  /** How many peaks a short sound gets; longer ones get more. */
  samples: number
}

export type WaveformReply = { requestId: number } & (WaveformPeaks & { isWhole: boolean } | { error: string })
