// What pages and host tell each other to have a narration script written from a recording's steps, and an issue filed.
// The host takes the steps itself: those of the recording that the editor shows.

import * as z from 'zod/mini'
import type { TakeMark } from './records'

export type NarrationLanguage = 'hi' | 'hinglish' | 'en'
export type ScriptStyle = 'demo' | 'problem' | 'tour' | 'story'

/** Whether a script stands on its own, goes on where the last part ended, or is written anew for all parts. */
export type PartsMode = 'none' | 'continue' | 'rewrite-all'

export interface ZoomHint {
  startMs: number
  endMs: number
  depth: number
  /** The point zoomed to, as a share of the picture. */
  cx: number
  cy: number
}

/** The screen in a stretch without steps. */
export interface VisualContextFrame {
  /** In the recording. */
  tMs: number
  kind: 'lead-in' | 'idle' | 'trailing'
  /** JPEG. */
  dataUrl: string
}

/** What the AI did not understand at a place that the user marked. */
export interface NoteQuestion {
  id: string
  /** The marked element. */
  label: string
  question: string
  options: string[]
  /** In the recording. */
  tMs: number
}

export interface NoteFrame {
  /** Of the question. */
  id: string
  /** JPEG. */
  dataUrl: string
}

export interface NoteAnswer {
  /** Of the question. */
  label: string
  answer: string
}

/** `degraded`: the AI could not finish, and asked nothing. */
export interface NoteQuestions {
  questions: NoteQuestion[]
  degraded: string | null
}

/** How scripts are written, as the user has chosen it last. */
export const scriptWish = z.object({
  lang: z.optional(z.enum(['hi', 'hinglish', 'en'])),
  /** The narrator for whom the script is written. */
  gender: z.optional(z.enum(['male', 'female'])),
  style: z.optional(z.enum(['demo', 'problem', 'tour', 'story'])),
})
export type ScriptWish = z.infer<typeof scriptWish>

/** Under which setting pages keep it for the script that is written before any of them asks. */
export const scriptWishKey = 'tavrix.script.wish'

interface ScriptVoice extends ScriptWish {
  /** Of the edited film. */
  durationSec?: number
  zooms?: ZoomHint[]
}

export interface ScriptRequest extends ScriptVoice {
  noteAnswers?: NoteAnswer[]
  visualContext?: VisualContextFrame[]
  partsMode?: PartsMode
}

export interface WrittenScript {
  script: string
  /** The AI's name. */
  model: string | null
}

export interface ChatLine {
  role: 'user' | 'assistant'
  content: string
}

export interface RefineRequest extends ScriptVoice {
  /** The whole chat; its last line is the new wish. */
  messages: ChatLine[]
  currentScript: string
}

/** Without a script the AI only said something. */
export interface RefinedScript {
  reply: string
  script: string | null
}

/** A script that the service wrote by itself after a recording. */
export interface ReadyScript extends TakeMark {
  /** Of the capture session. */
  sessionId: string
  script: string
}

/** An earlier recording of the same walkthrough. */
export interface ScriptPartSummary {
  sessionId: string
  title: string | null
  durationSec: number | null
  /** Length of its script. */
  chars: number
  finishedAt: number
}

/** `continuing`: the user began this recording as the next part. */
export interface ScriptParts {
  parts: ScriptPartSummary[]
  continuing: boolean
}

export interface IssueRequest {
  title: string
  /** Markdown. */
  body: string
}

export interface CreatedIssue {
  issueUrl: string
  issueNumber: number
}

/** Lines for an issue about a recording. */
export interface IssueContext {
  details: string[]
  editorLog: string[]
  debugLog: string[]
}
