// Records that cross between host and pages. The rooms that own an operation own its records here. Those that pages send
// and the host trusts are written as checks, from which their types follow.

import * as z from 'zod/mini'

export type Bytes = Uint8Array | ArrayBuffer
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
export type StoredRecordingResult = SuccessResult<{ path?: string; systemAudioInterrupted?: boolean }>

/** A recording that the page writes to disk while it records. */
export type PageRecordingResult = SuccessResult<{ recordingId?: string; path?: string }>

export interface RecordingListEntry {
  path: string
  name: string
  sizeBytes: number
  mtimeMs: number
}

export interface ProjectListEntry {
  path: string
  name: string
  updatedAt: number
  thumbnailPath: string | null
  isCurrent: boolean
  isInProjectsDirectory: boolean
}

export type ProjectOpenResult = SuccessResult<{ path?: string; project?: unknown }>
export type ProjectSaveResult = SuccessResult<{ path?: string; projectId?: string }>

/** How the page recorded its microphone track; elapsed times count from that track's start. */
export interface MicrophoneSidecarMeta {
  /** From the start of the video to the start of the track. */
  startDelayMs?: number
  /** How much was heard before the video's first picture; it is cut off. */
  leadMs?: number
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

/** One cursor sample: recording time without pauses, place as a share of the captured source. */
export interface CursorTelemetrySample {
  timeMs: number
  cx: number
  cy: number
  interactionType?: string
  cursorType?: string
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

export interface AuthStatus {
  loggedIn: boolean
  name: string | null
  userId: string | null
  selectedRepoId: string | null
  selectedRepoName: string | null
  tester: { name: string; email: string } | null
}
