import { extname } from 'node:path'
import { basePath, fileSize, moveFile } from '../media/recording-files'

/** Moves the sound tracks of a take beside its video. They stay files of their own; one that fails leaves the other. */
export async function placeSideTracks(videoPath: string, systemAudioPath: string | null, microphonePath: string | null): Promise<void> {
  const place = async (track: string | null, kind: string) => {
    if (!track || !await fileSize(track)) return
    const target = `${basePath(videoPath)}.${kind}${extname(track).toLowerCase() || '.m4a'}`
    if (target !== track) await moveFile(track, target)
  }
  await place(systemAudioPath, 'system').catch((error) => console.warn('[mac-mux] Failed to handle system audio:', error))
  await place(microphonePath, 'mic').catch((error) => console.warn('[mac-mux] Failed to handle mic audio:', error))
}
