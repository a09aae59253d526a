// Records that cross between host and pages. The rooms that own an operation own its records here.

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
export interface HudShape {
  width: number
  height: number
  /** The point of the content that stays where it is on the screen when the content grows or shrinks: the bar's bottom centre. */
  anchor: { x: number; y: number }
  /** The bar, its open popover, the webcam preview: rounded rectangles outside which the desktop shows and takes clicks. */
  outline: { x: number; y: number; width: number; height: number; radius: number }[]
}

/** What the recorder in the recording bar's page is doing. `finishing` lasts until everything of the take is stored. */
export type RecorderPhase = 'idle' | 'starting' | 'recording' | 'paused' | 'finishing'

export interface CaptureSourceQuery {
  types?: ('screen' | 'window')[]
  thumbnailSize?: { width: number; height: number }
  fetchWindowIcons?: boolean
}

export interface CaptureSource {
  id: string
  name: string
  originalName?: string
  display_id: string
  /** PNG data URL. */
  thumbnail: string | null
  appIcon: string | null
  appName?: string
  windowTitle?: string
  sourceType: 'screen' | 'window'
}

export interface NativeRecordingOptions {
  capturesSystemAudio?: boolean
  capturesMicrophone?: boolean
  microphoneDeviceId?: string
  microphoneLabel?: string
}

export interface RecordingStateChange {
  recording: boolean
  sourceName: string
}

export interface RecordingInterruption {
  reason: string
  message: string
}

export interface RecordingSession {
  videoPath: string
  webcamPath?: string | null
  timeOffsetMs?: number
  hideOverlayCursorByDefault?: boolean
  nativeCaptureUnavailable?: boolean
}

export interface CurrentVideoOptions {
  preserveProjectPath?: boolean
  hideOverlayCursorByDefault?: boolean
  nativeCaptureUnavailable?: boolean
}

/** Answer of everything that stores a recording: its path, or why it is not usable. */
export type StoredRecordingResult = SuccessResult<{ path?: string }>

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

export interface RecordingPreferences {
  microphoneEnabled: boolean
  microphoneDeviceId?: string
  systemAudioEnabled: boolean
}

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
