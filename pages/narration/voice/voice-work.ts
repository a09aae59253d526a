/** How far the voice of one recording's script has come. */
export interface VoiceWork {
  readonly isGenerating: boolean
  /** As the host tells it. */
  readonly progress: string | null
  readonly error: string | null
  /** What became of the video's pace. */
  readonly pacing: string | null
}

export const noVoiceWork: VoiceWork = { isGenerating: false, progress: null, error: null, pacing: null }
