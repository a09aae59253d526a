// What agents ask of the editor's narration studio, by way of the host.

import type { NarrationLanguage } from './script-records'

export type StudioAction = 'state' | 'generate-script' | 'set-script' | 'generate-audio' | 'add-audio-to-video'

export interface StudioArgs {
  /** Becomes the studio's language first. */
  lang?: NarrationLanguage
  /** For "generate-script"; without it the studio's own choice counts. */
  parts?: 'continue' | 'rewrite-all'
  /** For "set-script". */
  text?: string
  /** For "add-audio-to-video"; default 0. */
  startSec?: number
}

/** The same `id` may come several times; it is one request. */
export interface StudioRequest {
  id: string
  action: StudioAction
  args: StudioArgs
}

/** Its facts depend on the action; agents read them as they are. */
export type StudioAnswer = { ok: true; [fact: string]: unknown } | { ok: false; error: string }
