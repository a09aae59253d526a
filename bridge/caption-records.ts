// Records of the operations that make captions.

import * as z from 'zod/mini'
import type { SuccessResult } from './records'

export const captionsRequest = z.object({
  videoPath: z.string(),
  whisperExecutablePath: z.optional(z.nullable(z.string())),
  whisperModelPath: z.string(),
  /** A language's short name; by default the speech tells. */
  language: z.optional(z.string()),
})
export type CaptionsRequest = z.infer<typeof captionsRequest>

export interface HeardWord {
  text: string
  startMs: number
  endMs: number
  /** A blank goes before the word. */
  leadingSpace?: true
}

/** A stretch of speech, in the recording's time. */
export interface HeardCue {
  id: string
  startMs: number
  endMs: number
  text: string
  words?: HeardWord[]
}

export type CaptionsResult = SuccessResult<{
  cues?: readonly HeardCue[]
  /** There was no sound to listen to, or nobody speaks in it. */
  hasNoSpeech?: boolean
}>

export interface WhisperModelProgress {
  status: 'idle' | 'downloading' | 'downloaded' | 'error'
  /** In per cent. */
  progress: number
  path: string | null
  error?: string
}
