// The channels by which pages have captions made and keep a speech model.

import { once } from 'node:events'
import type { CaptionsRequest, CaptionsResult, WhisperModelProgress } from '../../bridge/caption-records'
import { errorText } from '../../bridge/error-text'
import { appApiOperations as operations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { allFiles, pickFile } from '../library/media-pickers'
import { loadRecordingNotes, saveRecordingNotes } from '../library/recording-notes'
import { whenPageIsGone } from '../windows/page-gone'
import { onQuit } from '../quit'
import { rm } from '../storage/answering-files'
import { plainFailure } from '../storage/plain-failure'
import { makeQueue } from '../storage/queue'
import { generateCaptionCues } from './auto-captions'
import { NobodySpeaks } from './speech-sound'
import { pickedProgram } from './whisper-runtime'
import { downloadSmallModel, hasSmallModel, isSmallModelLoading, WHISPER_SMALL_MODEL_PATH as modelPath } from './whisper-model'

export function registerCaptionsIpc(): void {
  registerModel()
  registerPickers()
  registerCaptions()
}

function registerModel(): void {
  // Progress goes to the page that asked, beside the answer to its request.
  const tell = (page: DesktopWindow, progress: WhisperModelProgress) => send(page, operations.onWhisperSmallModelDownloadProgress, progress)

  handle(operations.getWhisperSmallModelStatus, async () => {
    const exists = await hasSmallModel()
    return { success: true, exists, path: exists ? modelPath : null, isLoading: isSmallModelLoading() }
  })

  handle(operations.downloadWhisperSmallModel, async (page) => {
    // The event is sent here as well, so a page that follows only the progress also ends at 100.
    if (await hasSmallModel()) {
      tell(page, { status: 'downloaded', progress: 100, path: modelPath })
      return { success: true, path: modelPath, alreadyDownloaded: true }
    }
    try {
      tell(page, { status: 'downloading', progress: 0, path: null })
      await downloadSmallModel((progress) => tell(page, { status: 'downloading', progress, path: null }))
      tell(page, { status: 'downloaded', progress: 100, path: modelPath })
      return { success: true, path: modelPath }
    } catch (error) {
      console.error('Failed to download Whisper small model:', error)
      // The page gets the same reason twice, as an event and as the answer. The handler does not
      // reject.
      const reason = plainFailure(errorText(error))
      tell(page, { status: 'error', progress: 0, path: null, error: reason })
      return { success: false, error: reason }
    }
  })

  handle(operations.deleteWhisperSmallModel, async (page) => {
    try {
      // With force, a model that is already gone counts as deleted.
      await rm(modelPath, { force: true })
      tell(page, { status: 'idle', progress: 0, path: null })
      return { success: true }
    } catch (error) {
      console.error('Failed to delete Whisper small model:', error)
      tell(page, { status: 'error', progress: 0, path: null, error: errorText(error) })
      return { success: false, error: errorText(error) }
    }
  })
}

function registerPickers(): void {
  handle(operations.openWhisperExecutablePicker, async (page) => {
    try {
      // Windows knows programs by their extension; elsewhere they usually have none, so nothing is
      // filtered.
      const extensions = process.platform === 'win32' ? ['exe', 'cmd', 'bat'] : ['*']
      const picked = await pickFile({ parent: page, title: 'Select Whisper Executable', filters: [{ name: 'Executables', extensions }, allFiles] })
      // The choice is stored by the host itself. A path that merely arrives in a request does not
      // make a program the picked one.
      if (picked.success) await pickedProgram.merge({ path: picked.path })
      return picked
    } catch (error) {
      console.error('Failed to open Whisper executable picker:', error)
      return { success: false, error: errorText(error) }
    }
  })
  handle(operations.openWhisperModelPicker, async (page) => {
    try {
      // Unlike the program, the model is not remembered here: its path comes back with each
      // request for captions.
      return await pickFile({ parent: page, title: 'Select Whisper Model', filters: [{ name: 'Whisper Models', extensions: ['bin'] }, allFiles] })
    } catch (error) {
      console.error('Failed to open Whisper model picker:', error)
      return { success: false, error: errorText(error) }
    }
  })
}

interface Job {
  /** The window that has the recording open and hears of the job, if there is one. */
  page: DesktopWindow | null
  /**
   * Aborting it ends the job, whether it runs or still waits for its turn.
   */
  run: AbortController
  /**
   * The last percent told, kept so that a page which joins later can be shown it at once.
   */
  heardPercent: number
  /**
   * Settles after the captions have been stored, if no page was there to take them.
   */
  result: Promise<CaptionsResult>
}

/** The captions that are being made, by the path of their recording. */
const jobs = new Map<string, Job>()
/** Two speech programs at once would keep each other from the processor. */
const inTurn = makeQueue()

function registerCaptions(): void {
  // Only signals the jobs; each one takes itself out of the map when it finishes.
  const cancel = (isMeant: (job: Job) => boolean) => [...jobs.values()].filter(isMeant).forEach(({ run }) => run.abort())
  onQuit('the captions', () => cancel(() => true))
  handle(operations.cancelAutoCaptions, async (page) => {
    // Jobs whose window has closed have no page, so no window's cancel reaches them until one
    // resumes them.
    cancel((job) => job.page === page)
    return { success: true }
  })
  // A second request for the same recording joins the running job, and its own model and language
  // are not looked at.
  handle(operations.generateAutoCaptions, (page, request) => tell(page, jobs.get(request.videoPath) ?? startJob(request)))
  handle(operations.resumeAutoCaptions, async (page, videoPath) => {
    const job = jobs.get(videoPath)
    if (!job) return null
    // The next report may be long in coming, so the page first gets the last known percent.
    send(page, operations.onAutoCaptionsProgress, job.heardPercent)
    return tell(page, job)
  })
}

/** The page hears of the job for as long as it is there. */
function tell(page: DesktopWindow, job: Job): Promise<CaptionsResult> {
  // The newest page takes the job over. An earlier one hears no more progress, but still gets the
  // result it waits for.
  job.page = page
  const stopListening = whenPageIsGone(page, () => {
    // By then another window may have taken the job, and it must not lose it because this one
    // closes.
    if (job.page === page) job.page = null
  })
  return job.result.finally(stopListening)
}

/** Captions go on being made when their window closes: long speech takes minutes, in which its recording may be left. */
function startJob(request: CaptionsRequest): Job {
  const { videoPath } = request
  const run = new AbortController()
  // Stays pending unless the job is aborted, so it decides the race below only for a cancel.
  const canceled = once(run.signal, 'abort').then((): CaptionsResult => ({ success: false, canceled: true }))
  // Begins a microtask later, so that the job is in the map and has its page before any of its
  // work runs.
  const job: Job = { page: null, run, heardPercent: 0, result: Promise.resolve().then(finish) }
  jobs.set(videoPath, job)
  return job

  async function finish(): Promise<CaptionsResult> {
    const made = inTurn(() => makeCaptions(request, run.signal, (percent) => {
      // A program that is being ended may still report; a canceled job shows no more progress.
      if (run.signal.aborted) return
      job.heardPercent = percent
      send(job.page, operations.onAutoCaptionsProgress, percent)
    }))
    // Whoever cancels what still waits for its turn is not kept waiting as well.
    const result = await Promise.race([made, canceled])
    // Looked at only now, since the page may have come or gone while the speech was heard.
    // Failures are kept like captions, a cancel is not.
    if (!job.page && !result.canceled) {
      await keepCaptions(videoPath, result)
      // A recording that was opened again in this very moment gets its captions from here.
      if (job.page) await keepCaptions(videoPath, null)
    }
    // Must come after the storing. If the job left the map earlier, a page opened during the write
    // would find neither the job nor the finished captions.
    jobs.delete(videoPath)
    return result
  }
}

async function makeCaptions(request: CaptionsRequest, signal: AbortSignal, onProgress: (percent: number) => void): Promise<CaptionsResult> {
  try {
    // A job canceled in the queue still gets its turn later, and ends here before any sound is
    // extracted.
    signal.throwIfAborted()
    const { cues, sourceLabel } = await generateCaptionCues(request, { signal, onProgress })
    return { success: true, cues, message: `Generated ${cues.length} caption cues${sourceLabel ? ` from the ${sourceLabel}` : ''}.` }
  } catch (error) {
    // Asks the signal and not the error, because an abort can surface as various errors from the
    // programs and files below.
    if (signal.aborted) return { success: false, canceled: true }
    console.error('Failed to generate auto captions:', error)
    return {
      success: false, error: plainFailure(errorText(error)), message: 'Failed to generate auto captions',
      ...(error instanceof NobodySpeaks && { hasNoSpeech: true }),
    }
  }
}

/** The editor takes the captions, or tells why there are none, when their recording is opened again. */
async function keepCaptions(videoPath: string, newCaptions: CaptionsResult | null): Promise<void> {
  const { notes } = await loadRecordingNotes(videoPath)
  // Null takes back what was stored a moment before. A failed write is only logged, so the job can
  // still finish and answer.
  const kept = await saveRecordingNotes(videoPath, { newCaptions }, notes)
  if (!kept.success) console.warn('Captions could not be kept with their recording:', kept.error)
}
