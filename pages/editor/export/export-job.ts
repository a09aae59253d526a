/*
 * Turns a snapshot of the editor session and the user's choice into an exporter that has yet to be
 * started, together with the pixel size of its pictures. createExport branches on the format. Both
 * branches get their size from exportFrameSize and their cuts from playedTimeline, but the MP4
 * branch first asks which size can be encoded. Pictures, and for MP4 also the sound, are handed
 * over as factory functions that share this size and these cuts. Nothing is rendered until the
 * caller runs the returned exporter.
 */
import type {
  ExportBackendPreference, ExportEncodingMode, ExportPipelineModel, ExportQuality, GifFrameRate, GifSizePreset, Mp4FrameRate,
} from '../../model/export-settings'
import type { EditorState } from '../../model/editor-state'
import { heardSounds, type HeardSound, type Voices } from '../../model/heard-sounds'
import { playedTimeline } from '../../model/played-timeline'
import { sourceAudioOfClip } from '../../model/source-audio-edits'
import type { ExportProgress } from '../../export/export-progress'
import type { FilmConfig } from '../../export/export-run'
import type { FilmExporter } from '../../export/film-exporter'
import type { FilmPictures } from '../../export/film-pictures'
import { earlierScene } from '../../export/earlier-scene'
import { GifExporter } from '../../export/gif-exporter'
import { LegacyVideoExporter } from '../../export/legacy-video-exporter'
import { ExtensionLayer } from '../../export/extension-layer'
import { ModernFrameRenderer } from '../../export/modern-frame-renderer'
import { computeExportBitrate, gifOutputSize, qualityOutputSize, roomyOutputSize } from '../../export/output-size'
import { PagePictures } from '../../export/page-pictures'
import { SegmentedPictures } from '../../export/segments/segmented-pictures'
import { RecordingSound } from '../../export/sound/recording-sound'
import type { AddedSound } from '../../export/sound/mixdown'
import { findSupportedExportSize } from '../../export/supported-size'
import { VideoExporter } from '../../export/video-exporter'
import { hasGraphicsCard } from '../../render/graphics-card/graphics-card'
import type { Size } from '../../render/scene/layout'
import type { SceneProject } from '../../render/scene/scene'

/**
 * Told apart by `format`: createExport and isEarlierExport both test it for 'gif' and take the
 * rest for MP4, so a third format would need its own case in each.
 */
export type ExportChoice = Mp4Choice | GifChoice

export interface GifChoice {
  format: 'gif'
  frameRate: GifFrameRate
  loop: boolean
  sizePreset: GifSizePreset
}

/**
 * createMp4Export fills in the defaults, and there an undefined field counts as not chosen:
 * backendPreference becomes 'auto' and experimentalNativeExport becomes true.
 */
export interface Mp4Choice {
  format: 'mp4'
  pipelineModel: ExportPipelineModel
  quality: ExportQuality
  encodingMode: ExportEncodingMode
  frameRate: Mp4FrameRate
  backendPreference?: ExportBackendPreference
  /**
   * A value here makes picturesOf use PagePictures even where hasGraphicsCard() is false; without
   * one, the card decides.
   */
  renderBackend?: 'webgl' | 'webgpu'
  /** Whether the host may use the compositors of Windows. Default true. */
  experimentalNativeExport?: boolean
  /** The user wants the compositor for NVIDIA cards, and the host has it. */
  experimentalNvidiaCudaExport?: boolean
  /**
   * The three limits go to the exporter as they are, also when undefined, so no default is set for
   * them here.
   */
  maxEncodeQueue?: number
  maxDecodeQueue?: number
  maxPendingFrames?: number
}

/** What of the session goes into an export, taken when the user presses the button. */
export interface ExportContent {
  /**
   * Gives the shape, the crop, the clips and the source audio edits. It has to be of the same
   * moment as `scene`, or the pictures would not fit the cuts and sounds.
   */
  document: EditorState
  /** The same that the preview shows. */
  scene: SceneProject
  videoUrl: string
  /** The recording's own size. */
  videoSize: Size
  /**
   * In seconds, while the timeline counts in milliseconds: 12.5 reaches playedTimeline as 12500.
   */
  durationSec: number
  voices: Voices
  companionPaths: readonly string[]
  companionStartDelayMsByPath: Readonly<Record<string, number>>
}

/** GIFs and the earlier pipeline have no clip looks, transitions and avatar. */
export const isEarlierExport = (choice: ExportChoice): boolean => choice.format === 'gif' || choice.pipelineModel === 'legacy'

/** The finished picture at the recording's own resolution. In its own shape, it is as large as what the crop leaves. */
export function exportFrameSize({ width, height }: Size, { aspectRatio, cropRegion }: Pick<EditorState, 'aspectRatio' | 'cropRegion'>): Size {
  // cropRegion holds fractions of the recording. A 1920 × 1080 recording with a crop of 0.5 by 1
  // gives 960 × 1080 in its native shape. With another aspect ratio the crop is left out of the
  // sum and the full 1920 × 1080 is passed on.
  const source = aspectRatio === 'native' ? { width: width * cropRegion.width, height: height * cropRegion.height } : { width, height }
  return roomyOutputSize(source, aspectRatio)
}

/** An export that is ready to run, and the size of its pictures. */
export interface ExportJob {
  exporter: FilmExporter<FilmConfig>
  /**
   * The size after the GIF preset or the MP4 quality was applied, the same that the exporter was
   * given.
   */
  size: Size
}

/** Fails when an MP4 is wanted and nothing here encodes H.264. */
export async function createExport(content: ExportContent, choice: ExportChoice, onProgress: (progress: ExportProgress) => void): Promise<ExportJob> {
  // The GIF branch is synchronous; because this function is async, what it throws still reaches
  // the caller as a rejected promise.
  return choice.format === 'gif' ? createGifExport(content, choice, onProgress) : createMp4Export(content, choice, onProgress)
}

function createGifExport(content: ExportContent, { frameRate, loop, sizePreset }: GifChoice, onProgress: (progress: ExportProgress) => void): ExportJob {
  const { document, scene, videoUrl, durationSec } = content
  // No encoder is asked about a GIF's size, so the preset works directly on the full frame.
  const size = gifOutputSize(exportFrameSize(content.videoSize, document), sizePreset)
  const { trimRegions, speedRegions } = playedTimeline(document.clipRegions, durationSec * 1000)
  const exporter = new GifExporter({
    videoUrl, ...size, frameRate, loop, trimRegions, speedRegions, onProgress,
    // Where colours are reduced by several workers, these had best draw, too.
    createPictures: () => new SegmentedPictures({ ...size, project: earlierScene(scene) }),
  })
  return { exporter, size }
}

async function createMp4Export(content: ExportContent, choice: Mp4Choice, onProgress: (progress: ExportProgress) => void): Promise<ExportJob> {
  const { document, scene, videoUrl, durationSec } = content
  const { quality, encodingMode, frameRate, pipelineModel, backendPreference = 'auto', experimentalNativeExport = true } = choice
  const isLegacy = pipelineModel === 'legacy'
  // Needs both switches: with experimentalNativeExport false this is false too, whatever the
  // choice says, and undefined counts as no.
  const experimentalNvidiaCudaExport = experimentalNativeExport && choice.experimentalNvidiaCudaExport === true
  // The frame rate is part of the question, so another rate can lead to another size. The answer
  // also names the encoder path that the exporter is told to prefer below.
  const supported = await findSupportedExportSize(exportFrameSize(content.videoSize, document), frameRate)
  // The quality is applied to the supported size, not to the wanted one. The settings panel works
  // in the same order, which keeps the size it shows in step with this one.
  const size = qualityOutputSize(supported, quality)

  // Kept whole, since the sound needs its clips as well as the regions taken from it.
  const played = playedTimeline(document.clipRegions, durationSec * 1000)
  const { trimRegions, speedRegions } = played

  // Both classes take the same options. staticLayout is present just for the 'devido' backend or
  // the CUDA switch; otherwise the spread of false adds no key at all.
  const exporter = new (isLegacy ? LegacyVideoExporter : VideoExporter)({
    videoUrl,
    ...size,
    frameRate,
    encodingMode,
    bitrate: computeExportBitrate({ ...size, frameRate, quality, encodingMode, useModernNativeStaticLayout: !isLegacy }),
    preferredEncoderPath: supported.encoderPath,
    backendPreference,
    ...((backendPreference === 'devido' || experimentalNvidiaCudaExport) && {
      staticLayout: { project: scene, experimentalNativeExport, experimentalNvidiaCudaExport },
    }),
    maxEncodeQueue: choice.maxEncodeQueue,
    maxDecodeQueue: choice.maxDecodeQueue,
    maxPendingFrames: choice.maxPendingFrames,
    trimRegions,
    speedRegions,
    // The legacy pipeline gets the scene reduced by earlierScene, as GIFs do.
    createPictures: () => picturesOf({ ...size, project: isLegacy ? earlierScene(scene) : scene }, choice.renderBackend),
    // The sound gets the same trim and speed regions as the video, so that both are cut alike.
    // Clips stay in milliseconds here, while addedSound turns the added sounds into seconds.
    createAudio: () =>
      new RecordingSound({
        videoUrl,
        trimRegions,
        speedRegions,
        clips: played.clips.map(({ startMs, endMs, clip }) => ({
          startMs,
          endMs,
          muted: clip.muted,
          tracks: sourceAudioOfClip(document, clip.id),
        })),
        sounds: heardSounds(document, played, content.voices).map(addedSound),
        companionPaths: content.companionPaths,
        companionStartDelayMsByPath: content.companionStartDelayMsByPath,
      }),
    onProgress,
  })
  return { exporter, size }
}

/** Without a graphics card the processor draws by itself, far faster than it can stand in for one. */
const picturesOf = (film: Size & { project: SceneProject }, preferredRenderBackend: Mp4Choice['renderBackend']): FilmPictures =>
  preferredRenderBackend || hasGraphicsCard() ? new PagePictures(new ModernFrameRenderer({ ...film, preferredRenderBackend, extensions: ExtensionLayer.of(film.project) })) : new SegmentedPictures(film)

/**
 * Times change from milliseconds to seconds: 1500 becomes 1.5. A sound loops when loopCrossfadeMs
 * is defined, so 0 still means a loop, with no crossfade; undefined leaves both loop fields out.
 */
const addedSound = ({ audioPath, startMs, endMs, gain, loopCrossfadeMs }: HeardSound): AddedSound => ({
  path: audioPath,
  startSec: startMs / 1000,
  endSec: endMs / 1000,
  gain,
  ...(loopCrossfadeMs !== undefined && { loop: true, loopCrossfadeSec: loopCrossfadeMs / 1000 }),
})
