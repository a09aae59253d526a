// The channels by which pages have captions made and keep a speech model.

import { rm } from 'node:fs/promises'
import type { WhisperModelProgress } from '../../bridge/caption-records'
import { errorText } from '../../bridge/error-text'
import { appApiOperations as operations } from '../../bridge/operations'
import type { DesktopWindow } from '../../desktop/desktop'
import { handle, send } from '../bridge'
import { allFiles, pickFile } from '../library/media-pickers'
import { whenPageIsGone } from '../windows/page-gone'
import { onQuit } from '../quit'
import { plainFailure } from '../storage/plain-failure'
import { generateCaptionCues } from './auto-captions'
import { pickedProgram } from './whisper-runtime'
import { downloadSmallModel, hasSmallModel, isSmallModelLoading, WHISPER_SMALL_MODEL_PATH as modelPath } from './whisper-model'

export function registerCaptionsIpc(): void {
  registerModel()
  registerPickers()
  registerCaptions()
}

function registerModel(): void {
  const tell = (page: DesktopWindow, progress: WhisperModelProgress) => send(page, operations.onWhisperSmallModelDownloadProgress, progress)

  handle(operations.getWhisperSmallModelStatus, async () => {
    const exists = await hasSmallModel()
    return { success: true, exists, path: exists ? modelPath : null, isLoading: isSmallModelLoading() }
  })

  handle(operations.downloadWhisperSmallModel, async (page) => {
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
      const reason = plainFailure(errorText(error))
      tell(page, { status: 'error', progress: 0, path: null, error: reason })
      return { success: false, error: reason }
    }
  })

  handle(operations.deleteWhisperSmallModel, async (page) => {
    try {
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
      const extensions = process.platform === 'win32' ? ['exe', 'cmd', 'bat'] : ['*']
      const picked = await pickFile({ parent: page, title: 'Select Whisper Executable', filters: [{ name: 'Executables', extensions }, allFiles] })
      if (picked.success) await pickedProgram.merge({ path: picked.path })
      return picked
    } catch (error) {
      console.error('Failed to open Whisper executable picker:', error)
      return { success: false, error: errorText(error) }
    }
  })
  handle(operations.openWhisperModelPicker, async (page) => {
    try {
      return await pickFile({ parent: page, title: 'Select Whisper Model', filters: [{ name: 'Whisper Models', extensions: ['bin'] }, allFiles] })
    } catch (error) {
      console.error('Failed to open Whisper model picker:', error)
      return { success: false, error: errorText(error) }
    }
  })
}

function registerCaptions(): void {
  const running = new Set<AbortController>()
  const cancelAll = () => running.forEach((run) => run.abort())
  onQuit('the captions', cancelAll)
  handle(operations.cancelAutoCaptions, async () => {
    cancelAll()
    return { success: true }
  })

  handle(operations.generateAutoCaptions, async (page, request) => {
    const run = new AbortController()
    running.add(run)
    const stopListening = whenPageIsGone(page, () => run.abort())
    try {
      const { cues, sourceLabel } = await generateCaptionCues(request, {
        signal: run.signal,
        onProgress: (percent) => send(page, operations.onAutoCaptionsProgress, percent),
      })
      return { success: true, cues, message: `Generated ${cues.length} caption cues${sourceLabel ? ` from the ${sourceLabel}` : ''}.` }
    } catch (error) {
      if (run.signal.aborted) return { success: false, canceled: true }
      console.error('Failed to generate auto captions:', error)
      return { success: false, error: plainFailure(errorText(error)), message: 'Failed to generate auto captions' }
    } finally {
      running.delete(run)
      stopListening()
    }
  })
}
