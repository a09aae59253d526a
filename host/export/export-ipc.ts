// The channels by which a page makes a file of its export.

import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ExportAudioMuxOptions, ExportedTemp } from '../../bridge/export-records'
import { appApiOperations as operations } from '../../bridge/operations'
import { asBytes, isBytes, type Bytes, type SuccessResult } from '../../bridge/records'
import type { DesktopWindow } from '../../desktop/desktop'
import { answerFrames, handle, listenFrames, type FrameMessage } from '../bridge'
import { whenPageIsGone } from '../windows/page-gone'
import { whyNotMade } from '../storage/plain-failure'
import { onQuit } from '../quit'
import { approveMediaFile } from '../media/approved-media'
import { decodeSound, encodeExportSound, muxExportTemp } from './audio-mux'
import { exportIntroOutroCard } from './card-download'
import { discardAllIntroOutroFrames, discardIntroOutroFrames, stageIntroOutroFrames } from './card-frames'
import { EncodeSession } from './encode-session'
import { closeAllExportStreams, closeExportTempStream, openExportTempStream, writeExportTempStream } from './export-streams'
import {
  createExportFolder, deleteAllExportTemps, discardExportTemp, givenTo, hasExportTemps, hasUnplacedExportTemps, isAppManagedExportTemp, registerExportTemp,
} from './export-temps'
import { whenArrived } from './into-place'
import { probeNativeVideoMetadata } from './media-probe'
import { finalizeExportedVideo, MAX_IN_MEMORY_BYTES, saveExportedVideo, TOO_LARGE, writeExportedVideoToPath } from './save-export'

const UNKNOWN_SESSION = 'Invalid native export session'
/**
 * A cancel takes its session out before FFmpeg has ended, a finish only afterwards, so that a
 * running finish can still be cancelled.
 */
const sessions = new Map<string, EncodeSession>()

/** An export runs, or its film waits to be saved. */
export const hasUnsavedExport = () => sessions.size > 0 || hasExportTemps()
/** The same, but for a film that arrives whatever becomes of its page. */
export const isExportHeldByPage = () => sessions.size > 0 || hasUnplacedExportTemps()

/** A failure travels to the page as text. */
async function answering<Answer extends object>(work: () => Promise<Answer>): Promise<SuccessResult<Partial<Answer>>> {
  try {
    return { success: true, ...(await work()) }
  } catch (error) {
    // String(error) keeps the "Error: " in front, which the page therefore sees in these answers,
    // but not in those to frame writes.
    return { success: false, error: whyNotMade(String(error)) } as SuccessResult<Partial<Answer>>
  }
}

/** Answers each well-formed write exactly once; the page keeps a few of them on their way. */
function writeFrames(page: DesktopWindow, { sessionId, requestId }: FrameMessage, pieces: Uint8Array[]): void {
  // Without both ids an answer could not be matched to its write, so such a message is dropped in
  // silence, as is one without pieces.
  if (typeof sessionId !== 'string' || typeof requestId !== 'number' || pieces.length === 0) return
  const answer = (error?: string) => answerFrames(page, { sessionId, requestId, success: error === undefined, ...(error !== undefined && { error }) })
  const session = sessions.get(sessionId)
  if (!session) return answer(UNKNOWN_SESSION)
  // Both outcomes are handlers of the same then. With a catch behind it, an answer that throws
  // would be followed by a second one for the same request.
  session.write(pieces).then(() => answer(), (error: Error) => answer(error.message))
}

async function finishSession(
  sessionId: string, options: ExportAudioMuxOptions = { audioMode: 'none' },
): Promise<SuccessResult<ExportedTemp & { encoderName?: string }>> {
  const session = sessions.get(sessionId)
  if (!session) return { success: false, error: UNKNOWN_SESSION }
  try {
    // The await keeps the session in the map until finish has settled. Returned without it, the
    // promise would let the finally run at once, and a cancel during the mux would find nothing to
    // end.
    return await answering(async () => ({ ...(await session.finish(options)), encoderName: session.encoderName }))
  } finally {
    sessions.delete(sessionId)
  }
}

async function cancelSession(sessionId: string): Promise<void> {
  const session = sessions.get(sessionId)
  // Removed before the wait: writes that come meanwhile are answered with UNKNOWN_SESSION, and a
  // second cancel finds no session and does nothing.
  sessions.delete(sessionId)
  await session?.cancel()
}

async function muxInMemoryVideo(video: Bytes, options: ExportAudioMuxOptions): Promise<ExportedTemp> {
  // Checked before a folder is made, so a refusal leaves nothing to delete.
  if (video.byteLength > MAX_IN_MEMORY_BYTES) throw new Error(TOO_LARGE)
  const tempPath = join(await createExportFolder(), `tavrix-export-video-${randomUUID()}.mp4`)
  // Registered before the first byte is written, because discardExportTemp refuses a path that it
  // doesn't know, and a failed write must be able to take its folder away.
  registerExportTemp(tempPath)
  const startedAt = performance.now()
  try {
    await writeFile(tempPath, asBytes(video))
  } catch (error) {
    await discardExportTemp(tempPath)
    throw error
  }
  const tempVideoWriteMs = performance.now() - startedAt
  const muxed = await muxExportTemp(tempPath, options)
  // The mux's own metrics are spread first and kept; the time and size of this write are added to
  // them.
  return { ...muxed, metrics: { ...muxed.metrics, tempVideoWriteMs, tempVideoBytes: video.byteLength } }
}

/** Writes one of an export's files for a page. When the page has gone, so has the file. */
async function writingTemp<Answer extends object>(page: DesktopWindow, tempPath: string, write: () => Promise<Answer>): Promise<SuccessResult<Partial<Answer>>> {
  return answering(async () => {
    // Thrown inside answering, so the page gets a refusal as text and write never starts.
    if (!isAppManagedExportTemp(tempPath)) throw new Error('Temp path is not an app-managed export temp')
    // The watch lasts as long as the write, and finally ends it after success and failure alike.
    const release = whenPageIsGone(page, () => void discardExportTemp(tempPath))
    return write().finally(release)
  })
}

/** Ends every FFmpeg of an export; their files go with them. */
export async function killAllNativeExports(): Promise<void> {
  // The keys are copied into an array first, because cancelSession deletes from the map while it
  // is being gone through.
  await Promise.all([...sessions.keys()].map(cancelSession))
}

export function registerExportIpc(): void {
  handle(operations.nativeVideoExportStart, (page, options) => answering(async () => {
    // Logged here with the whole error, then thrown on, because answering passes only text to the
    // page.
    const session = await EncodeSession.start(options).catch((error) => {
      console.error('[native-export] Failed to start native video export session:', error)
      throw error
    })
    // Stored before the page is watched, since cancelSession finds a session only through the map.
    sessions.set(session.id, session)
    whenPageIsGone(page, () => void cancelSession(session.id))
    return { sessionId: session.id, encoderName: session.encoderName }
  }))
  listenFrames(operations.nativeVideoExportWriteFrame, (page, message) => {
    if (isBytes(message.frameData)) writeFrames(page, message, [asBytes(message.frameData)])
  })
  listenFrames(operations.nativeVideoExportWriteFrames, (page, message) => {
    // Anything but an array becomes an empty list. That passes the check of every piece, and
    // writeFrames then drops it unanswered.
    const list = Array.isArray(message.frameDataList) ? message.frameDataList : []
    // One piece that is not bytes drops the whole message, so a batch is never written in part for
    // that reason.
    if (list.every(isBytes)) writeFrames(page, message, list.map(asBytes))
  })
  // From here the finished film belongs to the page: if the page goes before it is saved, givenTo
  // discards it.
  handle(operations.nativeVideoExportFinish, (page, sessionId, options) => givenTo(page, finishSession(sessionId, options)))
  handle(operations.nativeVideoExportCancel, async (_page, sessionId) => {
    await cancelSession(sessionId)
    return { success: true }
  })

  handle(operations.probeNativeVideoMetadata, (_page, path) => probeNativeVideoMetadata(path))
  // The path comes from the page, so it is checked before FFmpeg is given it. Without options the
  // film is muxed with no sound.
  handle(operations.muxExportedVideoAudioFromPath, async (page, tempPath, options) =>
    typeof tempPath === 'string' && isAppManagedExportTemp(tempPath)
      ? givenTo(page, answering(() => muxExportTemp(tempPath, options ?? { audioMode: 'none' })))
      : { success: false, error: 'Video path is not an app-managed export temp' })
  handle(operations.muxExportedVideoAudio, (page, video, options) =>
    givenTo(page, answering(() => muxInMemoryVideo(video, options ?? { audioMode: 'none' }))))

  handle(operations.decodeExportSound, async (page, mediaPath, tempPath) => {
    // From here on the approved path is used, not the one that the page sent.
    const path = await approveMediaFile(mediaPath)
    if (!path) return { success: false, error: 'This is no media file that may be read' }
    return writingTemp(page, tempPath, async () => {
      await decodeSound(path, tempPath)
      return {}
    })
  })
  // The page gets the options back as encodeExportSound has changed them, to hand them on to the
  // mux.
  handle(operations.encodeExportSound, (page, options, tempPath) => writingTemp(page, tempPath, async () => ({ options: await encodeExportSound(options, tempPath) })))

  handle(operations.openExportStream, (page, options) => answering(async () => {
    const stream = await openExportTempStream(options)
    // A stream that was closed in the ordinary way is no longer found, and closing it again
    // rejects. The catch keeps that from becoming an unhandled rejection.
    whenPageIsGone(page, () => void closeExportTempStream(stream.streamId, { abort: true }).catch(() => {}))
    return stream
  }))
  handle(operations.writeExportStreamChunk, (_page, streamId, position, bytes) => answering(async () => {
    await writeExportTempStream(streamId, position, bytes)
    return {}
  }))
  // An aborted stream answers with a null tempPath, for which givenTo has nothing to discard.
  handle(operations.closeExportStream, (page, streamId, options) => givenTo(page, answering(() => closeExportTempStream(streamId, options))))
  handle(operations.discardExportedTemp, (_page, tempPath) => discardExportTemp(tempPath))

  handle(operations.stageIntroOutroFrames, stageIntroOutroFrames)
  handle(operations.discardIntroOutroFrames, async (_page, dir) => {
    await discardIntroOutroFrames(dir)
    return { success: true }
  })
  handle(operations.exportIntroOutroCard, exportIntroOutroCard)

  handle(operations.finalizeExportedVideo, finalizeExportedVideo)
  handle(operations.saveExportedVideo, saveExportedVideo)
  handle(operations.writeExportedVideoToPath, (_page, file, path) => writeExportedVideoToPath(file, path))

  // The order counts. Films on their way to their place arrive first, as they are read from the
  // temporary files. Then the sessions and streams that still write end, and only after them are
  // the remaining files deleted.
  onQuit('the exports', async () => {
    await whenArrived()
    await killAllNativeExports()
    await closeAllExportStreams()
    await deleteAllExportTemps()
    await discardAllIntroOutroFrames()
  })
}
