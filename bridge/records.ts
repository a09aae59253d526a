// Records that cross between host and pages. The rooms that own an operation own its records here. Those that pages send
// and the host trusts are written as checks, from which their types follow.

import * as z from 'zod/mini'
import type { RecordedStretch } from './recorded-time'

export type Bytes = Uint8Array | ArrayBuffer
export const isBytes = (value: unknown): value is Bytes => value instanceof Uint8Array || value instanceof ArrayBuffer
export const asBytes = (bytes: Bytes): Uint8Array => (bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes)
export type JsonRecord = Record<string, unknown>

/** Answer of the file, media, recording, export, project, picker, permission, settings and updater operations. */
export type SuccessResult<Data = JsonRecord> = {
  success: boolean
  /** The caught failure as text. */
  error?: string
  /** A sentence for the user. */
  message?: string
  /** The user dismissed a dialog. */
  canceled?: boolean
} & Data

/** Answer of the companion-service, extension, narration and window-switch operations. */
export type OkResult<Data = JsonRecord> = {
  ok: boolean
  error?: string
  /** A short cause word such as "signed-out". */
  reason?: string
} & Data

/** What the recording bar's page shows, measured in its own pixels. */
export const hudShape = z.object({
  width: z.number(),
  height: z.number(),
  /** The point of the content that stays where it is on the screen when the content grows or shrinks: the bar's bottom centre. */
  anchor: z.object({ x: z.number(), y: z.number() }),
  /** The bar, its open popover, the webcam preview: rounded rectangles outside which the desktop shows and takes clicks. */
  outline: z.array(z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number(), radius: z.number() })),
})
export type HudShape = z.infer<typeof hudShape>

/** What the recorder in the recording bar's page is doing. `finishing` lasts until everything of the take is stored. */
export type RecorderPhase = 'idle' | 'starting' | 'recording' | 'paused' | 'finishing'

export const captureSourceQuery = z.object({
  types: z.optional(z.array(z.enum(['screen', 'window']))),
  thumbnailSize: z.optional(z.object({ width: z.number(), height: z.number() })),
  fetchWindowIcons: z.optional(z.boolean()),
})
export type CaptureSourceQuery = z.infer<typeof captureSourceQuery>

export const captureSource = z.object({
  id: z.string(),
  name: z.string(),
  originalName: z.optional(z.string()),
  display_id: z.string(),
  /** PNG data URL. */
  thumbnail: z.nullable(z.string()),
  appIcon: z.nullable(z.string()),
  appName: z.optional(z.string()),
  windowTitle: z.optional(z.string()),
  sourceType: z.enum(['screen', 'window']),
  /** Of the screens one. */
  isPrimary: z.optional(z.boolean()),
})
export type CaptureSource = z.infer<typeof captureSource>

export const nativeRecordingOptions = z.object({
  /** As the host has named the take; the name of its files without their endings. */
  takeName: z.optional(z.string().check(z.regex(/^recording-\d+$/))),
  capturesSystemAudio: z.optional(z.boolean()),
  capturesMicrophone: z.optional(z.boolean()),
  microphoneDeviceId: z.optional(z.string()),
  microphoneLabel: z.optional(z.string()),
})
export type NativeRecordingOptions = z.infer<typeof nativeRecordingOptions>

export interface RecordingStateChange {
  recording: boolean
  sourceName: string
}

export interface RecordingInterruption {
  reason: string
  message: string
}

export const recordingSession = z.object({
  videoPath: z.string(),
  webcamPath: z.optional(z.nullable(z.string())),
  timeOffsetMs: z.optional(z.number()),
  hideOverlayCursorByDefault: z.optional(z.boolean()),
  nativeCaptureUnavailable: z.optional(z.boolean()),
  /** What the user must know of a take that has just ended; not kept. */
  notice: z.optional(z.string()),
})
export type RecordingSession = z.infer<typeof recordingSession>

/** What belongs to a take and is stored after its picture. */
export type ArrivingPart = 'webcam' | 'microphone'

export const currentVideoOptions = z.object({
  preserveProjectPath: z.optional(z.boolean()),
  hideOverlayCursorByDefault: z.optional(z.boolean()),
  nativeCaptureUnavailable: z.optional(z.boolean()),
  notice: z.optional(z.string()),
})
export type CurrentVideoOptions = z.infer<typeof currentVideoOptions>

/** Answer of everything that stores a recording: its path, or why it is not usable. */
export type StoredRecordingResult = SuccessResult<{ path?: string; systemAudioInterrupted?: boolean; isEndMissing?: boolean }>

/** A recording that the page writes to disk while it records. */
export type PageRecordingResult = SuccessResult<{ recordingId?: string; path?: string }>

export interface RecordingListEntry {
  path: string
  name: string
  sizeBytes: number
  mtimeMs: number
}

export interface RecordingList {
  /** Where new recordings go. */
  recordingsDir: string
  /** It is not there, as with a drive that has been pulled out. */
  isUnreachable?: boolean
  entries: RecordingListEntry[]
}

export interface ProjectListEntry {
  path: string
  name: string
  updatedAt: number
  thumbnailPath: string | null
  isCurrent: boolean
  isInProjectsDirectory: boolean
}

/** `revision` stands for what the file held then. A save names it, so that what others have written since is not lost. */
export type ProjectOpenResult = SuccessResult<{ path?: string; project?: unknown; revision?: string }>
/** `keptVersion`: where the version of somebody else now lies who had written the file meanwhile. */
export type ProjectSaveResult = SuccessResult<{ path?: string; projectId?: string; revision?: string; keptVersion?: string }>
export type NotesSaveResult = SuccessResult<{ keptVersion?: string }>
/** With a path when the recording's edits have gone on in a named project; `keptBroken` is what could not be understood. */
export type RecordingProjectResult = ProjectOpenResult & {
  keptBroken?: string
  /** The user has taken the recording's camera away. */
  isWebcamRemoved?: boolean
  /** The named project in which these edits have gone on, on a disk that is missing now. */
  projectOutOfReach?: string
}

/** A project's file as the editor knows it: without a path that beside the recording, without a revision one it has never seen. */
export interface KnownProjectFile {
  path: string | null
  revision?: string | null
}

export interface FinishedPageRecording {
  durationMs?: number
}

/** How the page recorded its microphone track; elapsed times count from that track's start. */
export interface MicrophoneSidecarMeta {
  /** From the start of the video to the start of the track. */
  startDelayMs?: number
  /** How much was heard before the video's first picture; it is cut off. */
  leadMs?: number
  /** What belongs to the video, by the recorder's own time, which begins with its start. */
  stretches?: RecordedStretch[]
  browserMicrophoneProfile?: string
  requestedBrowserMicrophoneProfile?: string
  requestedConstraints?: JsonRecord
  mediaTrackSettings?: JsonRecord
  audioInputDevices?: { deviceId: string; groupId?: string; label: string }[]
  mediaRecorder?: { mimeType?: string; audioBitsPerSecond?: number; timesliceMs?: number }
  chunkEvents?: MicrophoneChunkEvent[]
  pauseIntervals?: { startElapsedMs: number; endElapsedMs?: number; durationMs?: number }[]
}

export interface MicrophoneChunkEvent {
  index: number
  size: number
  elapsedMs: number
  deltaMs: number | null
  /** Without paused time, as is `recordedDeltaMs`. */
  recordedElapsedMs?: number
  recordedDeltaMs?: number | null
}

export const recordingPreferences = z.object({
  microphoneEnabled: z.boolean(),
  microphoneDeviceId: z.optional(z.string()),
  systemAudioEnabled: z.boolean(),
})
export type RecordingPreferences = z.infer<typeof recordingPreferences>

export interface RecordingAudioLabConfig {
  browserMicrophoneProfile: 'processed' | 'no-agc' | 'no-echo' | 'no-noise-suppression' | 'raw'
  requestedBrowserMicrophoneProfile: string | null
}

export interface FrameWriteResult {
  success: boolean
  error?: string
}

const optionalText = z.catch(z.optional(z.string()), undefined)
const optionalMs = z.catch(z.optional(z.number()), undefined)

/** One step in the browser as the companion extension tells it; fields that only others read stay as they came. */
export const capturedEvent = z.looseObject({
  /** First from the start of the capture session, in the end from the start of the film; ms. */
  t: z.number(),
  /** Such as "click", "navigate" or "input". */
  type: z.string(),
  /** What was acted on: a control's name, a page's title, a key. */
  label: optionalText,
  url: optionalText,
  /** Typed text. */
  preview: optionalText,
  tag: optionalText,
  note: optionalText,
  durationMs: optionalMs,
  restMs: optionalMs,
  /** The browser profile in which it happened. */
  client: optionalText,
})
export type CapturedEvent = z.infer<typeof capturedEvent>

/** What is known of a recording when it stops; the extensions get it too. Lengths count for the film. */
export interface CaptureSessionMeta {
  /** The recording never began or was cancelled: nothing that was captured beside it is kept. */
  discarded?: true
  cutRanges?: { startMs: number; endMs: number }[]
  originalDurationMs?: number
  finalDurationMs?: number
}

/** For which recording something was captured or written. */
export interface TakeMark {
  /** What its files are called, without their endings. Records of earlier versions do not say. */
  takeName?: string | null
  /** Wall clock. */
  videoStartedAt: number | null
}

export interface CapturedEventsResult extends TakeMark {
  events: CapturedEvent[]
  sessionId: string | null
}

/** A browser profile whose extension is connected now. */
export interface ConnectedBrowserExtension {
  extensionId: string
  buildId: string
  /** Empty when nobody is signed in to the browser, null when the extension has not said. */
  profileEmail: string | null
  /** Where the browser has the extension from. */
  kind: 'store' | 'downloads' | 'dev' | 'unpacked'
  tester: string | null
}

/** Where extensions connect. `failure` says why they cannot. */
export interface BridgeStatus {
  listening: boolean
  failure: string | null
}

export interface McpServerStatus {
  listening: boolean
  url: string
}

export interface TesterSetupInfo {
  appVersion: string
  platform: string
  arch: string
  installerUrl: string
}

/** The copy of the companion extension that lies in the Downloads folder. */
export interface BrowserExtensionState {
  installedPath: string | null
  installedVersion: string | null
  /** Null when the download server does not say. */
  availableVersion: string | null
}

export type ExtensionDownload =
  | { ok: true; path: string; version: string; movedFromLegacy: boolean }
  | { ok: false; error: string }
