/*
 * Answers the page's calls to make a static layout film, to cancel one and to ask what the machine
 * can do. A request gets a session id and an entry in a shared table, is approved, and goes to
 * exportStaticLayout, whose progress is sent back to the page. The entry holds the cancel function
 * that the cancel call, the loss of the page and quitting all use. Failures of the export come
 * back as results with success false.
 */
import { randomUUID } from 'node:crypto'
import { errorText } from '../../../bridge/error-text'
import { appApiOperations as operations } from '../../../bridge/operations'
import type { StaticLayoutExportMetrics, StaticLayoutExportRequest, StaticLayoutExportResult } from '../../../bridge/static-layout-records'
import type { DesktopWindow } from '../../../desktop/desktop'
import { handle, send } from '../../bridge'
import { whenPageIsGone } from '../../windows/page-gone'
import { onQuit } from '../../quit'
import { discardExportTemp, givenTo, registerExportTemp } from '../export-temps'
import { approveStaticLayoutRequest } from './approve-request'
import { readNativeExportCapabilities } from './gpu-compositors'
import { exportStaticLayout } from './static-layout-export'

interface StaticLayoutJob {
  cancel: () => void
  ended: Promise<unknown>
}

/**
 * Keyed by session id. An entry stays until its export has settled, also after a cancel, so the id
 * cannot be reused while files are still being removed.
 */
const staticLayoutJobs = new Map<string, StaticLayoutJob>()
export const isStaticLayoutRunning = () => staticLayoutJobs.size > 0

/**
 * The backend is looked at first because chunkCount is only the plan: a compositor makes a 250
 * second film whole although three chunks were planned.
 */
function encoderNameOf({ chunks, chunkCount }: StaticLayoutExportMetrics): string {
  const backend = chunks.at(0)?.backend
  if (backend === 'nvidia-cuda-compositor' || backend === 'windows-d3d11-compositor') return backend
  return chunkCount > 1 ? 'chunked-h264-nvenc' : 'static-layout-h264-nvenc'
}

/** The session's id names files. */
const isPlainFileName = (text: string) => /^[\w.-]{1,120}$/.test(text) && text !== '.' && text !== '..'

async function handleNativeStaticLayoutExport(page: DesktopWindow, request: StaticLayoutExportRequest): Promise<StaticLayoutExportResult> {
  const sessionId = request.sessionId ?? `tavrix-static-layout-${Date.now()}-${randomUUID().slice(0, 6)}`
  // The id becomes a folder and a file name, so one with a slash, such as a/b, is refused.
  if (!isPlainFileName(sessionId)) return { success: false, error: `The session id is no plain file name: ${sessionId}` }
  if (staticLayoutJobs.has(sessionId)) return { success: false, error: `There is an export with this session id already: ${sessionId}` }
  const cancelling = new AbortController()
  const cancel = () => cancelling.abort(new Error('Native static layout export was cancelled'))
  // The callback reads exporting, which gets its value just below, so it must not run before then.
  const release = whenPageIsGone(page, () => {
    cancel()
    // The page would have let go of it.
    void exporting.then(() => discardExportTemp(request.backgroundImagePath))
  })
  // The finally callback runs in a later microtask at the earliest, so the entry is set before it
  // can be deleted.
  const exporting = makeStaticLayout(page, request, sessionId, cancelling.signal).finally(() => {
    release()
    staticLayoutJobs.delete(sessionId)
  })
  staticLayoutJobs.set(sessionId, { cancel, ended: exporting })
  return givenTo(page, exporting)
}

async function makeStaticLayout(page: DesktopWindow, request: StaticLayoutExportRequest, sessionId: string, signal: AbortSignal): Promise<StaticLayoutExportResult> {
  try {
    // Approval happens inside the try, so a refused request also becomes an answer to the page.
    const { outputPath, metrics } = await exportStaticLayout(await approveStaticLayoutRequest(request), {
      sessionId, signal, onProgress: (progress) => send(page, operations.onNativeStaticLayoutExportProgress, progress),
    })
    registerExportTemp(outputPath)
    return { success: true, tempPath: outputPath, encoderName: encoderNameOf(metrics), metrics }
  } catch (error) {
    // After a cancel, the error of a stopped program says little; the signal's reason tells the
    // page that the export was cancelled.
    const reason = signal.aborted ? signal.reason : error
    console.error('[native-static-layout-export] Failed:', reason)
    return { success: false, error: errorText(reason) }
  }
}

export function registerStaticLayoutIpc(): void {
  handle(operations.getNativeExportCapabilities, async () => {
    try {
      return { success: true, capabilities: await readNativeExportCapabilities() }
    } catch (error) {
      console.error('[native-export-capabilities] Failed:', error)
      return { success: false, error: errorText(error) }
    }
  })
  handle(operations.nativeStaticLayoutExport, handleNativeStaticLayoutExport)
  handle(operations.nativeStaticLayoutExportCancel, (_page, sessionId) => {
    // An unknown or finished id is no error, since an export may end just before the cancel
    // arrives.
    staticLayoutJobs.get(sessionId)?.cancel()
    return { success: true }
  })
  // Each job is cancelled first and then waited for, so its cleanup can finish.
  onQuit('the exports of static layouts', () => Promise.all([...staticLayoutJobs.values()].map(({ cancel, ended }) => {
    cancel()
    return ended
  })))
}
