import type { ChunkData } from '../../workers/codec-protocol'
import { pageObjects } from '../shell/page-objects'
import type { ExportAudio, ExportAudioPlan } from './export-audio'
import type { EncodeBackend } from './export-progress'

/** How a road wants the pictures that it takes. */
export interface PictureEncoding {
  config: VideoEncoderConfig
  /** In pictures. */
  keyFrameInterval: number
  /** Pictures on their way through the encoder into the road, at most. */
  maxInside: number
}

export interface PlannedSound {
  audio: ExportAudio
  plan: ExportAudioPlan
  /** Of the whole film. */
  durationSec: number
}

/** In a temporary folder of the host or, where there is no host, in memory. */
export interface FinishedFile {
  tempFilePath?: string
  blob?: Blob
  /** Whoever made it draws no motion blur, cursor sway and cursor shadow, though the project has some. */
  isWithoutSoftness?: boolean
}

/** What becomes of the encoded pictures of an export: one way to a finished film with its sound. */
export interface ExportRoad {
  /** Of MP4 files. */
  readonly encodeBackend?: EncodeBackend
  /** What encodes, for progress, reports and error texts. */
  readonly encoderName: string
  readonly encoding: PictureEncoding
  /** Most batches on their way to the host at once. */
  readonly peakWritesInFlight: number
  /** Begins the film. Its sound is worked on while pictures are still drawn. */
  start(sound: PlannedSound): Promise<void>
  /**
   * Takes the pictures in their order, whoever has encoded them, and keeps their bytes. Settles when the next one may come.
   * They come as plain data: the engine's own chunks would hold a long film's memory until garbage is collected.
   */
  take(chunk: ChunkData, meta?: EncodedVideoChunkMetadata): Promise<void>
  /** All pictures are there. */
  finish(): Promise<FinishedFile>
  /** Ends all that the road has started and deletes what it has written. Harmless after the end. */
  cancel(): void
}

/** Lets go of a file that nobody will save. */
export const discardFile = async ({ tempFilePath }: FinishedFile) => {
  if (tempFilePath) await pageObjects.appApi?.discardExportedTemp(tempFilePath).catch(() => {})
}

/** The host's answer to a request that finishes a film. */
export function finishedFileOf(answer: { success: boolean; error?: string; tempPath?: unknown }, failure: string): FinishedFile {
  if (!answer.success) throw new Error(answer.error ?? failure)
  if (typeof answer.tempPath !== 'string') throw new Error('Devido export did not return a temp path')
  return { tempFilePath: answer.tempPath }
}
