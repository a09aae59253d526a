// What a page and its waveform worker say to each other.

/** How loud a sound is over its length. Peak i stands for the time from i / count to (i + 1) / count of the duration. */
export interface WaveformPeaks {
  /** 0 to 1, where 1 is as loud as the sound mostly gets. */
  peaks: Float32Array<ArrayBuffer>
  /** While a sound is still being read, the length of what has come. */
  durationMs: number
}

export interface WaveformRequest {
  requestId: number
  /** Where the host tells how loud the sound is. */
  url: string
}

export type WaveformReply = { requestId: number } & (WaveformPeaks & { isWhole: boolean } | { error: string })
