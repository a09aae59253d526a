/** What became of the video's pace when a take came. */
export type PaceOutcome =
  | { readonly became: 'paced'; readonly items: number; readonly slowest: number; readonly fastest: number; readonly sourceSec: number; readonly plannedSec: number }
  | { readonly became: 'left-as-edited' | 'failed' }

/** How far the voice of one recording's script has come. */
export interface VoiceWork {
  readonly isGenerating: boolean
  /** The settings stay open beside a take. */
  readonly isEditing: boolean
  /** When the last take was asked for, by the page's clock. */
  readonly askedAtMs: number
  /** As the host tells it. */
  readonly progress: string | null
  readonly error: string | null
  readonly pacing: PaceOutcome | null
}

export const noVoiceWork: VoiceWork = { isGenerating: false, isEditing: false, askedAtMs: 0, progress: null, error: null, pacing: null }
