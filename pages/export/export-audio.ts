import type { ExportAudioMuxOptions } from '../../bridge/export-records'
import type { ExportMuxer, MuxedAudio } from './export-muxer'
import type { SourceVideoMetadata } from './streaming-video-decoder'

/** How the sound of an export is made; decided before anything is written. */
export interface ExportAudioPlan {
  audioMode: ExportAudioMuxOptions['audioMode']
  strategy?: ExportAudioMuxOptions['editedTrackStrategy']
  /** How the page's own MP4 takes it. */
  muxing: MuxedAudio
}

/** What an export needs of its sound, whichever way it is made. Everything ends soon after `cancel`, its temporary files too. */
export interface ExportAudio<Plan extends ExportAudioPlan = ExportAudioPlan> {
  /** Names of files whose sound cannot be read, once that is known: the film goes without them. */
  readonly missingMedia: readonly string[]
  plan(source: SourceVideoMetadata): Promise<Plan>
  /** How long the sound goes on after the picture has ended, in seconds. */
  tailPastVideoSec(videoDurationSec: number): number
  /** Writes the finished sound into the page's own MP4. */
  writeInto(muxer: ExportMuxer, plan: Plan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<void>
  /** What the host's FFmpeg is told about the sound, which lies cut, mixed and encoded in a file of the host by then. */
  hostOptions(plan: Plan, outputDurationSec: number, onProgress: (fraction: number) => void): Promise<ExportAudioMuxOptions>
  cancel(): void
}
