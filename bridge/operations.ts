// Every operation between host and pages, once: its form, its channel, its argument and answer types.
// The page objects, the host's typed registration and its typed sends all follow from these two tables.
// Some operations are kept though no page uses them today: a line above their group says which.

import { event, frameWrite, message, reply, request, saveHandler, signal, sync, type PageObject } from './operation'
import type { AvatarAccountAnswer, AvatarGroup, AvatarJobRequest, AvatarLook, AvatarResult } from './avatar-records'
import type { CaptionsRequest, CaptionsResult, WhisperModelProgress } from './caption-records'
import type { ExtensionInstallation, InstalledExtension } from './extension-records'
import type {
  ExportAudioMuxOptions, ExportedTemp, FinalizeExportRequest, IntroOutroCardClipRequest, LeftOutCard, NativeExportStartOptions,
  NativeVideoMetadata,
} from './export-records'
import type { NarrationOptions, NarrationResult } from './narration-records'
import type { RecordedStretch } from './recorded-time'
import type {
  ArrivingPart, BridgeStatus, BrowserExtensionState, Bytes, CapturedEvent, CapturedEventsResult, CaptureSessionMeta, CaptureSource,
  CaptureSourceQuery, ConnectedBrowserExtension, CurrentVideoOptions, ExtensionDownload, FinishedPageRecording, HudShape,
  KnownProjectFile, McpServerStatus, MicrophoneSidecarMeta, NativeRecordingOptions, NotesSaveResult, OkResult, PageRecordingResult, ProjectListEntry, ProjectOpenResult, ProjectSaveResult,
  RecorderPhase, RecordingAudioLabConfig, RecordingInterruption, RecordingList, RecordingPreferences, RecordingProjectResult, RecordingSession,
  RecordingStateChange, StoredRecordingResult, SuccessResult, TesterSetupInfo,
} from './records'
import type {
  AssistReply, AssistTurn, FiledReport, PendingReport, ReportSessionInfo, ReportSubmission, SimilarIssueMatch,
} from './report-records'
import type {
  CreatedIssue, IssueContext, IssueRequest, NoteFrame, NoteQuestions, ReadyScript, RefinedScript, RefineRequest, ScriptParts, ScriptRequest,
  WrittenScript,
} from './script-records'
import type { AiAccessResult, AuthStatus, ReporterChange, ServiceAnswer, ServiceRepo } from './service-records'
import type { CursorTelemetrySample } from '../pages/model/cursor'
import type {
  NativeExportCapabilities, StaticLayoutExportProgress, StaticLayoutExportRequest, StaticLayoutExportResult,
} from './static-layout-records'
import type { UpdateStatusSummary, UpdateToastPayload } from './update-records'
import type { StudioAnswer, StudioRequest } from './studio-records'

export const appApiOperations = {
  // HUD window.
  // Unused today, and kept: hudOverlayDrag.
  hudOverlaySetIgnoreMouse: message<[ignore: boolean]>('hud-overlay-set-ignore-mouse'),
  hudOverlaySetSourceSelectionActive: message<[active: boolean]>('hud-overlay-set-source-selection-active'),
  hudOverlayDrag: message<[phase: 'start' | 'move' | 'end', screenX: number, screenY: number]>('hud-overlay-drag'),
  hudOverlayHide: message<[]>('hud-overlay-hide'),
  hudOverlayClose: message<[]>('hud-overlay-close'),
  hudOverlayRendererReady: message<[]>('hud-overlay-renderer-ready'),
  /** What the page shows now; the window follows it and is cut to the outline. */
  hudOverlaySetShape: message<[shape: HudShape]>('hud-overlay-set-shape'),
  /** Sent at each change. A bar that is not idle is never closed by the host before its take is stored. */
  hudOverlaySetRecorderPhase: message<[phase: RecorderPhase]>('hud-overlay-set-recorder-phase'),
  hudOverlaySetWebcamPreviewVisible: message<[visible: boolean]>('hud-overlay-set-webcam-preview-visible'),
  getHudOverlayCaptureProtection: request<[], SuccessResult<{ enabled?: boolean }>>('get-hud-overlay-capture-protection'),
  getHudOverlayMousePassthroughSupported: request<[], SuccessResult<{ supported?: boolean }>>('get-hud-overlay-mouse-passthrough-supported'),
  setHudOverlayCaptureProtection: request<[enabled: boolean], SuccessResult<{ enabled?: boolean }>>('set-hud-overlay-capture-protection'),

  // Windows and navigation.
  getSources: request<[query?: CaptureSourceQuery], CaptureSource[]>('get-sources'),
  switchToEditor: request<[], OkResult>('switch-to-editor'),
  openRecorder: request<[byKey?: boolean], OkResult>('open-recorder'),
  openHome: request<[], OkResult>('open-home'),
  isEditorFullScreen: request<[], boolean>('editor-is-fullscreen'),
  onEditorFullScreenChanged: event<boolean>('editor-fullscreen-changed'),
  writeClipboard: request<[text: string], OkResult>('clipboard-write-text'),
  setHasUnsavedChanges: message<[hasUnsavedChanges: boolean]>('set-has-unsaved-changes'),
  onRequestSaveBeforeClose: saveHandler('request-save-before-close', 'save-before-close-done'),
  /** The user is asked whether to keep the changes: until the answer, nothing may be written. */
  onCloseQuestion: event<boolean>('close-question'),
  /** Another window has chosen what the editor, which is open already, is to show. */
  onCurrentContentChosen: signal('current-content-chosen', { kept: true }),
  onMenuLoadProject: signal('menu-load-project', { kept: true }),
  onMenuSaveProject: signal('menu-save-project', { kept: true }),
  onMenuSaveProjectAs: signal('menu-save-project-as', { kept: true }),

  // Capture sources.
  // Unused today, and kept: showSourceHighlight.
  openSourceSelector: request<[], void>('open-source-selector'),
  selectSource: request<[source: CaptureSource], CaptureSource | null>('select-source'),
  showSourceHighlight: request<[source: CaptureSource], SuccessResult>('show-source-highlight'),
  getSelectedSource: request<[], CaptureSource | null>('get-selected-source'),
  onSelectedSourceChanged: event<CaptureSource | null>('selected-source-changed'),

  // Recording and cursor telemetry.
  // Unused today, and kept: storeRecordedVideo, getRecordedVideoPath, onRecordingStateChanged, startFfmpegRecording,
  // stopFfmpegRecording, getSystemCursorAssets, onCursorStateChanged, hideOsCursor.
  nameTake: request<[], SuccessResult<{ takeName?: string }>>('name-take'),
  /** Loads what records, while the seconds are counted. The start that names the same take, as the answer does, then begins at once. */
  prepareNativeScreenRecording: request<[source: CaptureSource, options: NativeRecordingOptions], SuccessResult<{ takeName?: string; microphoneFallbackRequired?: boolean }>>('prepare-native-screen-recording'),
  callOffNativeScreenRecording: request<[], SuccessResult>('call-off-native-screen-recording'),
  startNativeScreenRecording: request<[source: CaptureSource, options?: NativeRecordingOptions], SuccessResult>('start-native-screen-recording'),
  /** `isCancelled`: the page deletes the take next. */
  stopNativeScreenRecording: request<[isCancelled?: boolean], SuccessResult>('stop-native-screen-recording'),
  recoverNativeScreenRecording: request<[], SuccessResult>('recover-native-screen-recording'),
  getLastNativeCaptureDiagnostics: request<[], SuccessResult>('get-last-native-capture-diagnostics'),
  pauseNativeScreenRecording: request<[], SuccessResult<{ atMs?: number }>>('pause-native-screen-recording'),
  resumeNativeScreenRecording: request<[], SuccessResult<{ atMs?: number }>>('resume-native-screen-recording'),
  isNativeWindowsCaptureAvailable: request<[], SuccessResult<{ available?: boolean }>>('is-native-windows-capture-available'),
  storeRecordedVideo: request<[video: Bytes, fileName: string], StoredRecordingResult>('store-recorded-video'),
  // A page's own recording goes to disk piece by piece: opened before it starts, so that a bad folder is told at once.
  // Each piece tells what is to be left of the recording until then, if not all, so that whoever closes the file knows.
  openPageRecording: request<[fileName: string], PageRecordingResult>('page-recording-open'),
  appendPageRecording: request<[recordingId: string, bytes: Bytes, stretches?: RecordedStretch[]], SuccessResult>('page-recording-append'),
  finishPageRecording: request<[recordingId: string, options?: FinishedPageRecording], StoredRecordingResult>('page-recording-finish'),
  discardPageRecording: request<[recordingId: string], SuccessResult>('page-recording-discard'),
  getRecordedVideoPath: request<[], StoredRecordingResult>('get-recorded-video-path'),
  setRecordingState: request<[recording: boolean], void>('set-recording-state'),
  getVideoAudioFallbackPaths: request<[videoPath: string], SuccessResult<{ paths: string[]; startDelayMsByPath: Record<string, number> }>>('get-video-audio-fallback-paths'),
  onRecordingStateChanged: event<RecordingStateChange>('recording-state-changed'),
  onRecordingInterrupted: event<RecordingInterruption>('recording-interrupted'),
  /** The take has ended, and its disk is slow: told again and again until that has everything. */
  onTakeWriting: event<{ restBytes: number }>('take-writing'),
  storeMicrophoneSidecar: request<[audio: Bytes, videoPath: string, meta?: MicrophoneSidecarMeta], SuccessResult<{ path?: string }>>('store-microphone-sidecar'),
  // The microphone beside a running capture program goes to disk as it comes, by `appendPageRecording` and `discardPageRecording`.
  openMicrophoneRecording: request<[meta: MicrophoneSidecarMeta], PageRecordingResult>('microphone-recording-open'),
  /** Keeps beside it what is known by now of its place in the video, should nobody be there to say it at its end. */
  noteMicrophoneRecording: request<[recordingId: string, meta: MicrophoneSidecarMeta], SuccessResult>('microphone-recording-note'),
  /** Without a video the sound is kept beside what is left of the take. */
  finishMicrophoneRecording: request<[recordingId: string, videoPath: string | null, meta?: MicrophoneSidecarMeta], SuccessResult<{ path?: string }>>('microphone-recording-finish'),
  muxNativeWindowsRecording: request<[expectedDurationMs?: number], StoredRecordingResult>('mux-native-windows-recording'),
  startFfmpegRecording: request<[source: CaptureSource], SuccessResult>('start-ffmpeg-recording'),
  stopFfmpegRecording: request<[], SuccessResult>('stop-ffmpeg-recording'),
  pauseCursorCapture: request<[atMs?: number], SuccessResult>('pause-cursor-capture'),
  resumeCursorCapture: request<[atMs?: number], SuccessResult>('resume-cursor-capture'),
  getCursorTelemetry: request<[videoPath?: string], SuccessResult<{ samples?: CursorTelemetrySample[] }>>('get-cursor-telemetry'),
  setCursorTelemetry: request<[videoPath: string | undefined, samples: CursorTelemetrySample[]], SuccessResult>('set-cursor-telemetry'),
  getSystemCursorAssets: request<[], SuccessResult>('get-system-cursor-assets'),
  onCursorStateChanged: event<{ cursorType: string }>('cursor-state-changed'),
  onStopRecordingFromTray: signal('stop-recording-from-tray'),
  hideOsCursor: request<[], SuccessResult>('hide-cursor'),

  // Current recording, recordings folder and projects.
  // Unused today, and kept: clearCurrentVideoPath, loadProjectFile, getProjectsDirectory, openProjectsDirectory,
  // openRecordingsFolder, getRecordingsDirectory.
  setCurrentVideoPath: request<[videoPath: string, options?: CurrentVideoOptions], SuccessResult<{ webcamPath?: string | null }>>('set-current-video-path'),
  setCurrentRecordingSession: request<[session: RecordingSession | null, options?: { preserveProjectPath?: boolean }], SuccessResult>('set-current-recording-session'),
  /** Keeps beside a take that still runs what its next opening must know, should nobody be there to say it at its end. */
  noteRunningTake: request<[session: RecordingSession], SuccessResult>('note-running-take'),
  getArrivingParts: request<[videoPath: string], SuccessResult<{ parts?: ArrivingPart[] }>>('get-arriving-parts'),
  onArrivingPartsChanged: event<{ videoPath: string; parts: ArrivingPart[] }>('arriving-parts-changed'),
  onRecordingSessionChanged: event<RecordingSession | null>('recording-session-changed'),
  getCurrentRecordingSession: request<[], SuccessResult<{ session?: RecordingSession }>>('get-current-recording-session'),
  getCurrentVideoPath: request<[], SuccessResult<{ path?: string }>>('get-current-video-path'),
  clearCurrentVideoPath: request<[], SuccessResult>('clear-current-video-path'),
  deleteRecordingFile: request<[videoPath: string], SuccessResult>('delete-recording-file'),
  getLocalMediaUrl: request<[mediaPath: string], SuccessResult<{ url?: string }>>('get-local-media-url'),
  /** Quietly: without asking anybody for another place. */
  saveProjectFile: request<
    [project: unknown, suggestedName?: string, currentProjectPath?: string, preview?: string | null, options?: { revision?: string | null; quietly?: boolean }],
    ProjectSaveResult
  >('save-project-file'),
  saveProjectFileNamed: request<[project: unknown, projectName: string, preview?: string | null, currentFile?: KnownProjectFile | null], ProjectSaveResult>('save-project-file-named'),
  loadProjectFile: request<[], ProjectOpenResult>('load-project-file'),
  loadCurrentProjectFile: request<[], ProjectOpenResult>('load-current-project-file'),
  saveRecordingProject: request<[videoPath: string, project: unknown, revision?: string | null], ProjectSaveResult>('save-recording-project'),
  loadRecordingProject: request<[videoPath: string], RecordingProjectResult>('load-recording-project'),
  /** What belongs to a recording beside its edits. A note that is null is taken away; known are those last read or written. */
  loadRecordingNotes: request<[videoPath: string], SuccessResult<{ notes?: Record<string, unknown> }>>('load-recording-notes'),
  saveRecordingNotes: request<[videoPath: string, notes: Record<string, unknown>, known?: Record<string, unknown>], NotesSaveResult>('save-recording-notes'),
  getProjectsDirectory: request<[], SuccessResult<{ path?: string }>>('get-projects-directory'),
  listProjectFiles: request<[], SuccessResult<{ projectsDir: string | null; entries: ProjectListEntry[] }>>('list-project-files'),
  listRecordings: request<[], SuccessResult<RecordingList>>('list-recordings'),
  getRecordingThumbnail: request<[videoPath: string], SuccessResult<{ thumbnailPath?: string }>>('get-recording-thumbnail'),
  getRecordingUses: request<[videoPath: string], SuccessResult<{ names: string[] }>>('get-recording-uses'),
  deleteRecording: request<[videoPath: string], SuccessResult>('delete-recording'),
  deleteProject: request<[projectPath: string], SuccessResult>('delete-project'),
  openProjectFileAtPath: request<[projectPath: string], ProjectOpenResult>('open-project-file-at-path'),
  openProjectsDirectory: request<[], SuccessResult<{ path?: string }>>('open-projects-directory'),
  revealInFolder: request<[path: string], SuccessResult>('reveal-in-folder'),
  openRecordingsFolder: request<[], SuccessResult>('open-recordings-folder'),
  getRecordingsDirectory: request<[], SuccessResult<{ path: string; isDefault: boolean }>>('get-recordings-directory'),
  chooseRecordingsDirectory: request<[], SuccessResult<{ path?: string; isDefault?: boolean }>>('choose-recordings-directory'),

  // Packaged assets.
  getAssetBasePath: request<[], string | null>('get-asset-base-path'),
  listAssetDirectory: request<[folder: string], SuccessResult<{ files?: string[] }>>('list-asset-directory'),
  readLocalFile: request<[path: string], SuccessResult<{ data?: Bytes }>>('read-local-file'),
  generateWallpaperThumbnail: request<[imagePath: string], SuccessResult<{ data?: Bytes }>>('generate-wallpaper-thumbnail'),

  // Pickers and captions.
  // Unused today, and kept: openWhisperExecutablePicker.
  openVideoFilePicker: request<[], SuccessResult<{ path?: string }>>('open-video-file-picker'),
  openAudioFilePicker: request<[], SuccessResult<{ path?: string }>>('open-audio-file-picker'),
  openWhisperExecutablePicker: request<[], SuccessResult<{ path?: string }>>('open-whisper-executable-picker'),
  openWhisperModelPicker: request<[], SuccessResult<{ path?: string }>>('open-whisper-model-picker'),
  getWhisperSmallModelStatus: request<[], SuccessResult<{ exists: boolean; path: string | null; isLoading?: boolean }>>('get-whisper-small-model-status'),
  downloadWhisperSmallModel: request<[], SuccessResult<{ path?: string; alreadyDownloaded?: boolean }>>('download-whisper-small-model'),
  deleteWhisperSmallModel: request<[], SuccessResult>('delete-whisper-small-model'),
  onWhisperSmallModelDownloadProgress: event<WhisperModelProgress>('whisper-small-model-download-progress'),
  generateAutoCaptions: request<[captionsRequest: CaptionsRequest], CaptionsResult>('generate-auto-captions'),
  /** The captions that an earlier window has asked for, once they are there; null when none are being made. */
  resumeAutoCaptions: request<[videoPath: string], CaptionsResult | null>('resume-auto-captions'),
  cancelAutoCaptions: request<[], SuccessResult>('cancel-auto-captions'),
  /** In per cent. */
  onAutoCaptionsProgress: event<number>('auto-captions-progress'),

  // Export.
  // Unused today, and kept: nativeVideoExportWriteFrame, muxExportedVideoAudio, saveExportedVideo.
  probeNativeVideoMetadata: request<[videoPath: string], SuccessResult<{ metadata?: NativeVideoMetadata }>>('probe-native-video-metadata'),
  getNativeExportCapabilities: request<[], SuccessResult<{ capabilities?: NativeExportCapabilities }>>('get-native-export-capabilities'),
  nativeStaticLayoutExport: request<[staticLayoutExportRequest: StaticLayoutExportRequest], StaticLayoutExportResult>('native-static-layout-export'),
  nativeStaticLayoutExportCancel: request<[sessionId: string], SuccessResult>('native-static-layout-export-cancel'),
  onNativeStaticLayoutExportProgress: event<StaticLayoutExportProgress>('native-static-layout-export-progress'),
  nativeVideoExportStart: request<[startOptions: NativeExportStartOptions], SuccessResult<{ sessionId?: string; encoderName?: string }>>('native-video-export-start'),
  nativeVideoExportWriteFrame: frameWrite<[sessionId: string, frame: Bytes]>('native-video-export-write-frame-async'),
  nativeVideoExportWriteFrames: frameWrite<[sessionId: string, frames: Bytes[]]>('native-video-export-write-frames-async'),
  nativeVideoExportFinish: request<[sessionId: string, options?: ExportAudioMuxOptions], SuccessResult<ExportedTemp & { encoderName?: string }>>('native-video-export-finish'),
  nativeVideoExportCancel: request<[sessionId: string], SuccessResult>('native-video-export-cancel'),
  muxExportedVideoAudio: request<[video: Bytes, options: ExportAudioMuxOptions], SuccessResult<ExportedTemp>>('mux-exported-video-audio'),
  muxExportedVideoAudioFromPath: request<[tempPath: string, options: ExportAudioMuxOptions], SuccessResult<ExportedTemp>>('mux-exported-video-audio-from-path'),
  /** Writes the sound of a media file into an export's temporary WAV. */
  decodeExportSound: request<[mediaPath: string, tempPath: string], SuccessResult>('decode-export-sound'),
  /** Makes the film's sound in an export's temporary M4A, and answers what is then left to do. */
  encodeExportSound: request<[options: ExportAudioMuxOptions, tempPath: string], SuccessResult<{ options?: ExportAudioMuxOptions }>>('encode-export-sound'),
  openExportStream: request<[options?: { extension?: string }], SuccessResult<{ streamId?: string; tempPath?: string }>>('export-stream-open'),
  writeExportStreamChunk: request<[streamId: string, position: number, bytes: Bytes], SuccessResult>('export-stream-write'),
  closeExportStream: request<[streamId: string, options?: { abort?: boolean }], SuccessResult<{ tempPath?: string | null; bytesWritten?: number }>>('export-stream-close'),
  /** The place of a film is chosen, and it is on its way there: to a slow disk for minutes. */
  onExportPlaced: signal('export-placed'),
  finalizeExportedVideo: request<[finalizeRequest: FinalizeExportRequest], SuccessResult<{ path?: string; leftOutCards?: LeftOutCard[] }>>('finalize-exported-video'),
  /** A batch of a card's frames, in order: PNGs as bytes or data URLs. The first answer names the folder for the batches after it. */
  stageIntroOutroFrames: request<[frames: (Bytes | string)[], dir?: string], SuccessResult<{ dir?: string }>>('stage-intro-outro-frames'),
  /** Lets go of staged frames. A clip that is being made of them is given up. */
  discardIntroOutroFrames: request<[dir: string], SuccessResult>('discard-intro-outro-frames'),
  exportIntroOutroCard: request<[cardClipRequest: IntroOutroCardClipRequest], SuccessResult<{ path?: string }>>('export-intro-outro-card'),
  discardExportedTemp: request<[exportTempPath: string], SuccessResult>('discard-exported-temp'),
  saveExportedVideo: request<[file: Bytes, fileName: string], SuccessResult<{ path?: string }>>('save-exported-video'),
  writeExportedVideoToPath: request<[file: Bytes, path: string], SuccessResult<{ path?: string }>>('write-exported-video-to-path'),

  // Links and permissions.
  openExternalUrl: request<[url: string], SuccessResult>('open-external-url'),
  getAccessibilityPermissionStatus: request<[], SuccessResult<{ trusted?: boolean; prompted?: boolean }>>('get-accessibility-permission-status'),
  requestAccessibilityPermission: request<[], SuccessResult<{ trusted?: boolean; prompted?: boolean }>>('request-accessibility-permission'),
  getScreenRecordingPermissionStatus: request<[], SuccessResult<{ status?: string }>>('get-screen-recording-permission-status'),
  openScreenRecordingPreferences: request<[], SuccessResult>('open-screen-recording-preferences'),
  openAccessibilityPreferences: request<[], SuccessResult>('open-accessibility-preferences'),

  // Application information, settings and the countdown.
  getAppVersion: request<[], string>('app:getVersion'),
  getPlatform: request<[], string>('get-platform'),
  getAppSetting: sync<[key: string], unknown>('app-settings:get'),
  setAppSetting: sync<[key: string, value: unknown], boolean>('app-settings:set'),
  getShortcuts: request<[], unknown>('get-shortcuts'),
  saveShortcuts: request<[shortcuts: unknown], SuccessResult>('save-shortcuts'),
  /** In no order. */
  listEditorPresets: request<[], unknown[]>('editor-presets:list'),
  /** The preset names its picture, whose content is kept once for all that name it. */
  saveEditorPreset: request<[id: string, preset: unknown, picture?: { name: string; content: string }], void>('editor-presets:save'),
  deleteEditorPreset: request<[id: string], void>('editor-presets:delete'),
  readPresetPicture: request<[name: string], string>('editor-presets:read-picture'),
  getRecordingPreferences: request<[], SuccessResult<RecordingPreferences>>('get-recording-preferences'),
  setRecordingPreferences: request<[preferences: Partial<RecordingPreferences>], SuccessResult>('set-recording-preferences'),
  getRecordingAudioLabConfig: request<[], RecordingAudioLabConfig>('get-recording-audio-lab-config'),
  getCountdownDelay: request<[], SuccessResult<{ delay?: number }>>('get-countdown-delay'),
  setCountdownDelay: request<[delaySec: number], SuccessResult>('set-countdown-delay'),
  startCountdown: request<[seconds: number], SuccessResult<{ cancelled?: boolean }>>('start-countdown'),
  cancelCountdown: request<[], SuccessResult>('cancel-countdown'),
  getActiveCountdown: request<[], SuccessResult<{ seconds?: number | null }>>('get-active-countdown'),
  onCountdownTick: event<number>('countdown-tick', { kept: true }),

  // Updates.
  // Unused today, and kept: skipUpdateVersion, previewUpdateToast.
  checkForAppUpdates: request<[options?: { inline?: boolean }], SuccessResult<{ logPath?: string }>>('check-for-app-updates'),
  downloadAvailableUpdate: request<[installAfterDownload: boolean], SuccessResult>('download-available-update'),
  installDownloadedUpdate: request<[], SuccessResult>('install-downloaded-update'),
  deferDownloadedUpdate: request<[delayMs?: number], SuccessResult>('defer-downloaded-update'),
  dismissUpdateToast: request<[], SuccessResult>('dismiss-update-toast'),
  skipUpdateVersion: request<[], SuccessResult>('skip-update-version'),
  getCurrentUpdateToastPayload: request<[], UpdateToastPayload | null>('get-current-update-toast-payload'),
  getUpdateStatusSummary: request<[], UpdateStatusSummary>('get-update-status-summary'),
  previewUpdateToast: request<[], SuccessResult>('preview-update-toast'),
  onUpdateToastStateChanged: event<UpdateToastPayload | null>('update-toast-state', { kept: true }),

  // Companion connection status.
  testerSetupInfo: request<[], TesterSetupInfo>('tester-setup-info'),
  mcpStatus: request<[], McpServerStatus>('tavrix:mcp-status'),
  bridgeStatus: request<[], BridgeStatus>('corvane:bridge-status'),
  connectedExtensions: request<[], ConnectedBrowserExtension[]>('corvane:connected-extensions'),
  /** Also sent when the bridge itself begins or fails to listen. */
  onExtensionsChanged: event<ConnectedBrowserExtension[]>('corvane:extensions-changed'),
  testerExtensionState: request<[], BrowserExtensionState>('tester-extension-state'),
  testerDownloadExtension: request<[], ExtensionDownload>('tester-download-extension'),
  testerRevealExtension: request<[], SuccessResult>('tester-reveal-extension'),

  // Narration and avatars.
  generateNarration: request<[scriptText: string, options?: NarrationOptions], NarrationResult>('generate-narration'),
  onNarrationProgress: event<string>('narration-progress'),
  generateAvatar: request<[avatarRequest: AvatarJobRequest], AvatarResult>('avatar:generate'),
  /** The clip that an earlier window has asked for, once it is there; null when there is none to come. */
  resumeAvatar: request<[recordingPath: string], AvatarResult | null>('avatar:resume'),
  onAvatarProgress: event<string>('avatar-progress'),
  avatarKeyStatus: request<[], { hasKey: boolean }>('avatar:key-status'),
  avatarClipCreatedAt: request<[clipPath: string], { createdMs: number | null }>('avatar:clip-created-at'),
  heygenMcpStatus: request<[], { connected: boolean }>('heygen-mcp:status'),
  heygenMcpConnect: request<[], AvatarAccountAnswer>('heygen-mcp:connect'),
  heygenMcpUser: request<[], AvatarAccountAnswer>('heygen-mcp:user'),
  heygenMcpDisconnect: request<[], { ok: true }>('heygen-mcp:disconnect'),
  searchAvatarGroups: request<[searchText: string], { ok: true; groups: AvatarGroup[] } | { ok: false; error: string }>('avatar:search-groups'),
  listGroupLooks: request<[avatarGroupId: string], { ok: true; looks: AvatarLook[] } | { ok: false; error: string }>('avatar:group-looks'),
  pickAvatarPhoto: request<[], { path: string | null }>('avatar:pick-photo'),
  openNarrationTester: request<[], OkResult>('open-narration-tester'),
  /** Its page is there only where voices are developed. */
  hasNarrationTester: request<[], boolean>('has-narration-tester'),

  // Extensions.
  // Unused today, and kept: extensionsList, extensionsGet, extensionsGetDirectory.
  /** Reads the folders anew. */
  extensionsDiscover: request<[], InstalledExtension[]>('extensions:discover'),
  extensionsList: request<[], InstalledExtension[]>('extensions:list'),
  extensionsGet: request<[extensionId: string], InstalledExtension | null>('extensions:get'),
  /** Whether the extension is known. */
  extensionsEnable: request<[extensionId: string], boolean>('extensions:enable'),
  extensionsDisable: request<[extensionId: string], boolean>('extensions:disable'),
  extensionsInstallFromFolder: request<[], ExtensionInstallation>('extensions:install-from-folder'),
  extensionsUninstall: request<[extensionId: string], { success: boolean; canceled?: boolean }>('extensions:uninstall'),
  extensionsGetDirectory: request<[], string>('extensions:get-directory'),
  extensionsOpenDirectory: request<[], { success: boolean }>('extensions:open-directory'),
}

export const wrenlowOperations = {
  // Companion-service sign-in and bug reports.
  /** Opens the service's page in the browser. The host itself shows why it cannot. */
  login: request<[], ServiceAnswer>('wrenlow:login'),
  status: request<[], AuthStatus>('wrenlow:status'),
  getRepos: request<[], ServiceRepo[]>('wrenlow:get-repos'),
  setRepo: request<[repositoryId: string, repositoryName: string], ServiceAnswer>('wrenlow:set-repo'),
  logout: request<[], ServiceAnswer>('wrenlow:logout'),
  testerLogout: request<[], ServiceAnswer>('wrenlow:tester-logout'),
  reportPayload: request<[], ReportSessionInfo>('wrenlow:report-payload'),
  /** PNG data URL of the asking window. */
  captureSelf: request<[], string | null>('wrenlow:capture-self'),
  takePendingReport: request<[], PendingReport | null>('wrenlow:take-pending-report'),
  onOpenReport: event<Partial<PendingReport>>('wrenlow:open-report-inline'),
  submitReport: request<[submission: ReportSubmission], FiledReport>('wrenlow:submit-report'),
  assistReport: request<[turn: AssistTurn & { repoId: string }], AssistReply>('wrenlow:assist-report'),
  /** Null when the service does not say. */
  findSimilarIssues: request<[search: { repoId: string; text: string }], SimilarIssueMatch[] | null>('wrenlow:find-similar-issues'),
  onReporterChanged: event<ReporterChange>('wrenlow:reporter-changed'),
  onAuthChanged: event<AuthStatus>('wrenlow:auth-changed'),

  // HUD focus.
  setHudFocusable: message<[focusable: boolean]>('hud-overlay-set-focusable'),

  // Remote record and editor automation.
  onRemoteRecord: event<{ id: string; action: 'start' | 'stop' }>('corvane:remote-record'),
  remoteRecordAck: reply<{ recording: boolean }>('corvane:remote-record-ack'),
  onOpenWrenlowPanel: signal('corvane:open-wrenlow-panel', { kept: true }),
  onAutomation: event<StudioRequest>('corvane:automation'),
  automationResult: reply<StudioAnswer>('corvane:automation-result'),

  // Bridge capture sessions and the debug log.
  recordingStart: request<[], string>('corvane:recording-start'),
  recordingStop: request<[captureSessionId: string, meta: CaptureSessionMeta], void>('corvane:recording-stop'),
  logEditorAction: message<[action: string, detail?: unknown]>('corvane:log-editor-action'),
  logRecording: message<[text: string]>('corvane:log-recording'),
  onLiveEvent: event<CapturedEvent>('corvane:live-event'),
  getEvents: request<[], CapturedEventsResult>('corvane:get-events'),
  onEventsReady: event<{ sessionId: string; count: number }>('corvane:events-ready'),
  onSessionReset: signal('corvane:session-reset'),

  // AI script writer and issues.
  getParts: request<[], ScriptParts>('corvane:get-parts'),
  clearParts: request<[], ServiceAnswer>('corvane:clear-parts'),
  /** Keeps what the editor shows as a part that the next recording continues. */
  startNextPart: request<[part: { script?: string }], ServiceAnswer>('corvane:start-next-part'),
  aiAccess: request<[], AiAccessResult>('corvane:ai-access'),
  noteQuestions: request<[frames?: NoteFrame[]], ServiceAnswer<NoteQuestions>>('corvane:note-questions'),
  generateScript: request<[scriptRequest: ScriptRequest], ServiceAnswer<WrittenScript>>('corvane:generate-script'),
  refineScript: request<[refineRequest: RefineRequest], ServiceAnswer<RefinedScript>>('corvane:refine-script'),
  createIssue: request<[issue: IssueRequest], ServiceAnswer<CreatedIssue>>('corvane:create-issue'),
  getIssueContext: request<[], IssueContext>('corvane:issue-context'),
  /** The editor may show another recording, or still load. */
  onScriptReady: event<ReadyScript>('corvane:script-ready', { kept: true }),
}

export type AppApi = PageObject<typeof appApiOperations>
export type WrenlowApi = PageObject<typeof wrenlowOperations>

declare global {
  interface Window {
    /** Absent in a page that was opened outside the application. */
    appApi?: AppApi
    wrenlow?: WrenlowApi
  }
}
