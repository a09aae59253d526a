import { parseSmokeExportConfig } from './smoke-export'
import type { OpeningRequest } from '../session/open-content'

/** What the address of the editor's window asks to open in place of the host's current recording. */
export function readOpeningRequest(query: string): OpeningRequest {
  const { enabled, projectPath, inputPath, webcamInputPath, webcamShadow, webcamSize } = parseSmokeExportConfig(query)
  if (enabled) {
    return { automated: true, projectPath, videoPath: inputPath, webcamPath: webcamInputPath, webcamShadow, webcamSize }
  }
  const parameters = new URLSearchParams(query)
  const videoPath = parameters.get('devOpenInput') || null
  return { automated: false, projectPath: null, videoPath, webcamPath: videoPath && (parameters.get('devOpenWebcam') || null) }
}
