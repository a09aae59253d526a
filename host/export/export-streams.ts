// Files that a page writes piece by piece, at any position: an export is larger than one message or a page's memory.

import { randomUUID } from 'node:crypto'
import { open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { asBytes, type Bytes } from '../../bridge/records'
import { getDesktop } from '../running-desktop'
import { writeAll } from '../storage/write-all'
import { createExportFolder, deleteExportTemp, registerExportTemp } from './export-temps'

interface ExportTempStream {
  tempPath: string
  file: FileHandle
  /** The file's length: pieces may be written over each other. */
  highestWatermark: number
  writing: Promise<unknown>
  aborted: boolean
  /** Left alone, the machine would fall asleep in the middle of a long film. */
  letSleep: () => void
}

const streams = new Map<string, ExportTempStream>()

function findStream(streamId: string): ExportTempStream {
  const stream = streams.get(streamId)
  if (!stream) throw new Error(`Export stream not found: ${streamId}`)
  return stream
}

export async function openExportTempStream({ extension = 'mp4' }: { extension?: string } = {}): Promise<{ streamId: string; tempPath: string }> {
  if (!/^[a-z0-9]{1,8}$/.test(extension)) throw new Error(`Invalid export stream extension: ${extension}`)
  const streamId = `tavrix-export-stream-${randomUUID()}`
  const tempPath = join(await createExportFolder(), `${streamId}.${extension}`)
  const file = await open(tempPath, 'wx+', 0o600)
  streams.set(streamId, { tempPath, file, highestWatermark: 0, writing: Promise.resolve(), aborted: false, letSleep: getDesktop().system.keepAwake('Exporting a video') })
  registerExportTemp(tempPath)
  return { streamId, tempPath }
}

/** Pieces are written in the order in which they came; a failed one does not stop the next. */
export async function writeExportTempStream(streamId: string, position: number, piece: Bytes): Promise<void> {
  const stream = findStream(streamId)
  if (stream.aborted) throw new Error('Export stream was aborted')
  const write = stream.writing.catch(() => {}).then(async () => {
    if (stream.aborted) return
    await writeAll(stream.file, asBytes(piece), position)
    stream.highestWatermark = Math.max(stream.highestWatermark, position + piece.byteLength)
  })
  stream.writing = write
  await write
}

export async function closeExportTempStream(
  streamId: string, { abort = false }: { abort?: boolean } = {},
): Promise<{ tempPath: string | null; bytesWritten: number }> {
  const stream = findStream(streamId)
  if (abort === true) stream.aborted = true
  await stream.writing.catch(() => {})
  streams.delete(streamId)
  stream.letSleep()
  await stream.file.close().catch(() => {})
  if (!stream.aborted) return { tempPath: stream.tempPath, bytesWritten: stream.highestWatermark }
  await deleteExportTemp(stream.tempPath)
  return { tempPath: null, bytesWritten: 0 }
}

export async function closeAllExportStreams(): Promise<void> {
  await Promise.all([...streams.keys()].map((streamId) => closeExportTempStream(streamId, { abort: true }).catch(() => {})))
}
