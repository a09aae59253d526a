// Records of the operation that has a script spoken.

import * as z from 'zod/mini'

const { number, optional, string } = z

export const narrationOptions = z.object({
  /** Default "sarvam", the companion service's voices. Others are for development. */
  engine: optional(string()),
  lang: optional(string()),
  voice: optional(string()),
  /** Counts without a `voice`. */
  speaker: optional(string()),
  pace: optional(number()),
  /** The recording that the take is for: it is kept there when the page has gone. */
  recordingPath: optional(string()),
})
export type NarrationOptions = z.infer<typeof narrationOptions>

/** A part of the script that belongs to a moment of the video, and where in the sound it is spoken. */
export interface NarrationSegment {
  atSec: number
  spokenSec: number
}

/** A WAV file. The service's voices also tell its length, and where they speak what. */
export type NarrationResult = { ok: true; path: string; durationSec?: number; segments?: NarrationSegment[] } | { ok: false; error: string }

/** Where the page server has the page on which local voices are tried, with the files beside it. */
export const narrationTesterRoot = '/narration-tester'
