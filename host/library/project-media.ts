// Which media files a project document names. Opening approves them for the pages; pruning keeps their takes.

import { isJsonObject, type JsonObject } from '../json-file'
import { toLocalPath } from '../paths'

const record = (value: unknown): JsonObject => (isJsonObject(value) ? value : {})
const records = (value: unknown): JsonObject[] => (Array.isArray(value) ? value.map(record) : [])

export function mediaFilesOfProject(document: unknown): string[] {
  const { videoPath, editor: stored } = record(document)
  const editor = record(stored)
  const { intro, outro } = record(editor.introOutro)
  const named = [
    videoPath,
    editor.wallpaper,
    record(editor.webcam).sourcePath,
    ...records(editor.audioTracks).map((track) => track.sourcePath),
    ...records(editor.audioRegions).map((region) => region.audioPath),
    record(editor.backgroundMusic).audioPath,
    ...[intro, outro].map((side) => record(side).videoPath),
  ]
  return named.map(toLocalPath).filter((path) => path !== null)
}
