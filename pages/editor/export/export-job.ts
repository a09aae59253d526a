import type { ExportQuality, ExportEncodingMode, Mp4FrameRate, ExportBackendPreference } from '../../model/export-settings'
import { speedRegionsOfClips, trimsFromClips } from '../../model/clip-tracks'
import type { CursorTelemetrySample } from '../../model/cursor'
import { clipSpeed } from '../../model/clip'
import type { EditorState } from '../../model/editor-state'
import { packTimeline } from '../../model/packed-timeline'
import { sourceAudioOfClip } from '../../model/source-audio-edits'
import type { ExportProgress } from '../../export/export-progress'
import { ModernFrameRenderer } from '../../export/modern-frame-renderer'
import { computeAspectOutputSize, computeExportBitrate, qualityOutputSize, type Size } from '../../export/output-size'
import { RecordingSound } from '../../export/sound/recording-sound'
import type { AddedSound } from '../../export/sound/mixdown'
import { findSupportedExportSize } from '../../export/supported-size'
import { VideoExporter } from '../../export/video-exporter'
import { clampVolume, normalizeAudioGain } from '../../media/source-audio'
import { sceneProjectOf } from '../../render/scene/project'

export interface ExportChoice {
  quality: ExportQuality
  encodingMode: ExportEncodingMode
  frameRate: Mp4FrameRate
  backendPreference?: ExportBackendPreference
  renderBackend?: 'webgl' | 'webgpu'
  maxEncodeQueue?: number
  maxDecodeQueue?: number
  maxPendingFrames?: number
}

/** What of the session goes into an export, taken when the user presses the button. */
export interface ExportContent {
  document: EditorState
  videoUrl: string
  /** The recording's own size. */
  videoSize: Size
  durationSec: number
  cursorTelemetry: readonly CursorTelemetrySample[]
  showCursor: boolean
  /** The zoom row is muted. */
  hidesZooms?: boolean
  companionPaths: readonly string[]
  companionStartDelayMsByPath: Readonly<Record<string, number>>
}

/** An MP4 export of the edited recording, ready to run. Fails when nothing here encodes H.264. */
export async function createMp4Export(
  content: ExportContent,
  choice: ExportChoice,
  onProgress: (progress: ExportProgress) => void,
): Promise<VideoExporter> {
  const { document, videoUrl, durationSec } = content
  const { quality, encodingMode, frameRate } = choice
  const supported = await findSupportedExportSize(computeAspectOutputSize(content.videoSize, document.aspectRatio), frameRate)
  const size = qualityOutputSize(supported, quality)

  const packed = packTimeline({ clipRegions: document.clipRegions, audioRegions: document.audioRegions, avatarRegions: [] })
  const state: EditorState = {
    ...document,
    ...packed,
    showCursor: content.showCursor,
    ...(content.hidesZooms ? { zoomRegions: [] } : {}),
  }
  // Regions lie on the timeline as it is stored, gaps included; only what is heard needs the packed one.
  const project = sceneProjectOf({ ...state, clipRegions: document.clipRegions }, { cursorTelemetry: content.cursorTelemetry })
  const trimRegions = trimsFromClips(document.clipRegions, durationSec * 1000)
  const speedRegions = speedRegionsOfClips(document.clipRegions)

  return new VideoExporter({
    videoUrl,
    ...size,
    frameRate,
    encodingMode,
    bitrate: computeExportBitrate({ ...size, frameRate, quality, encodingMode, useModernNativeStaticLayout: true }),
    preferredEncoderPath: supported.encoderPath,
    backendPreference: choice.backendPreference ?? 'auto',
    maxEncodeQueue: choice.maxEncodeQueue,
    maxDecodeQueue: choice.maxDecodeQueue,
    maxPendingFrames: choice.maxPendingFrames,
    trimRegions,
    speedRegions,
    createRenderer: () => new ModernFrameRenderer({ ...size, project, preferredRenderBackend: choice.renderBackend }),
    createAudio: () =>
      new RecordingSound({
        videoUrl,
        trimRegions,
        speedRegions,
        clips: packed.clipRegions.map((clip) => ({
          startMs: clip.startMs,
          endMs: clip.endMs,
          muted: clip.muted,
          tracks: sourceAudioOfClip(document, clip.id),
        })),
        sounds: addedSounds(state, editedDurationSec(packed.clipRegions, durationSec)),
        companionPaths: content.companionPaths,
        companionStartDelayMsByPath: content.companionStartDelayMsByPath,
      }),
    onProgress,
  })
}

const editedDurationSec = (clips: EditorState['clipRegions'], durationSec: number) =>
  clips.length === 0 ? durationSec : Math.max(...clips.filter((clip) => clipSpeed(clip) > 0).map((clip) => clip.endMs)) / 1000

function addedSounds({ audioRegions, backgroundMusic }: EditorState, endSec: number): AddedSound[] {
  const sounds: AddedSound[] = audioRegions.map((audio) => ({
    path: audio.audioPath,
    startSec: audio.startMs / 1000,
    endSec: audio.endMs / 1000,
    gain: clampVolume(audio.volume * (audio.normalize ? normalizeAudioGain : 1), 1),
  }))
  if (!backgroundMusic) return sounds
  const { audioPath, volume, loopCrossfadeMs } = backgroundMusic
  return [...sounds, { path: audioPath, startSec: 0, endSec, gain: clampVolume(volume, 1), loop: true, loopCrossfadeSec: loopCrossfadeMs / 1000 }]
}
