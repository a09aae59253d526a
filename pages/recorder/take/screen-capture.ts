// One take of a screen or window, whoever records it: a program of the host, or the page itself.

import type { RecordingSession } from '../../../bridge/records'

/** What the editor must know of the cursor in the picture. */
export type CursorInPicture = Required<Pick<RecordingSession, 'hideOverlayCursorByDefault' | 'nativeCaptureUnavailable'>>

export interface ScreenCapture {
  /** Where the take is written; null where that is known only at its end. */
  readonly videoPath: string | null
  /** The moment of the take's first picture. */
  readonly startedAtMs: number
  readonly cursor: CursorInPicture
  /** A program of the host records; its takes always get a session. */
  readonly native: boolean
  /** The microphone is wanted, but whoever records the screen cannot record it. */
  readonly needsMicrophoneTrack: boolean
  /** Answers the moment from which on the picture stands still; null when it goes on. */
  pause(): Promise<number | null>
  /** The same for the moment from which on it goes on. */
  resume(): Promise<number | null>
  /** Ends the take and answers the stored file; null when there was nothing to store. */
  store(): Promise<string | null>
  /** What the stored take lacks, in a sentence for the user. */
  readonly lack?: string | null
  /** What may be done to the stored take while the editor opens. */
  complete(activeMs: number): Promise<void>
  /** What is left of a take that ended by itself. */
  recover(): Promise<string | null>
  discard(): Promise<void>
}

/** Records the screen and the chosen sound. */
export interface CaptureSettings {
  microphoneEnabled: boolean
  microphoneDeviceId?: string
  systemAudioEnabled: boolean
}

/** A start that failed over something with which the page's own recorder would fail as well. */
export class StartRefused extends Error {}

/** What was to be recorded is no longer there; the user has to choose anew. */
export class SourceGone extends StartRefused {}

/** One after which the host has told the user why. */
export class StartAlreadyExplained extends StartRefused {}
