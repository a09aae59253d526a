// After a capture program has ended by itself its file is still there. This makes a stored recording of it.

import type { StoredRecordingResult } from '../../bridge/records'
import { errorText } from '../../bridge/error-text'
import { finaliseRecording, type LateTake } from './finalise-recording'
import { lastNativeCaptureDiagnostics, recordNativeCaptureDiagnostics, type NativeCaptureDiagnostics } from './native-diagnostics'
import { fileSize } from '../media/recording-files'

/** What the recorder still knows of the take. */
export interface BrokenOffTake {
  videoPath: string | null
  systemAudioPath: string | null
  microphonePath: string | null
  processOutput?: string
}

/**
 * Finalises the last native recording that can still be found; null when there is none. `placeSideTracks` moves the
 * sound tracks beside the video.
 */
export async function recoverNativeRecording(
  take: BrokenOffTake,
  backend: NativeCaptureDiagnostics['backend'],
  placeSideTracks: (videoPath: string, systemAudioPath: string | null, microphonePath: string | null) => Promise<unknown>,
  late?: LateTake,
): Promise<StoredRecordingResult | null> {
  const last = lastNativeCaptureDiagnostics()
  const previous = last?.backend === backend ? last : null
  const videoPath = take.videoPath ?? previous?.outputPath
  if (!videoPath) return null
  const systemAudioPath = take.systemAudioPath ?? previous?.systemAudioPath ?? null
  const microphonePath = take.microphonePath ?? previous?.microphonePath ?? null
  try {
    if (systemAudioPath || microphonePath) {
      await placeSideTracks(videoPath, systemAudioPath, microphonePath).catch((error) => {
        console.warn('Failed to mux audio during recovery:', error)
      })
    }
    return await finaliseRecording(videoPath, { late })
  } catch (error) {
    recordNativeCaptureDiagnostics({
      backend,
      phase: 'stop',
      outputPath: videoPath,
      systemAudioPath,
      microphonePath,
      processOutput: take.processOutput,
      fileSizeBytes: await fileSize(videoPath),
      error: errorText(error),
    })
    return null
  }
}
