/*
 * Runs one film export from start to finish without a user, steered by the settings parsed from
 * the window's address. It first waits until the session has loaded, failed or run out of time,
 * and in the last two cases reports why and closes the window. Otherwise it applies the wanted
 * shadow, fills the gaps in the settings with defaults and starts the export, sampling progress as
 * it goes. The report is awaited before the window closes, because closing could cut off the
 * writing.
 */
import type { Editor } from '../editor'
import type { EditorSession, SessionState } from '../session/editor-session'
import { createExportProgressSampler } from '../export/export-status'
import { isNvidiaCudaExportWanted } from '../export/nvidia-cuda-export'
import { writeExportReport, type SmokeExportConfig } from './smoke-export'

/**
 * Counts from the call of `settled`, and appears in the error text of a late session.
 */
const READY_LIMIT_MS = 30_000

/**
 * A preview alone is not enough: the length and size of the video must be known too.
 */
const isReady = ({ loading, videoUrl, isPreviewReady, durationSec, videoSize }: SessionState) =>
  !loading && videoUrl !== null && isPreviewReady && durationSec > 0 && videoSize !== null

/**
 * Resolves once and never rejects, so the caller has to tell the three outcomes apart.
 */
function settled(session: EditorSession): Promise<'ready' | 'failed' | 'late'> {
  return new Promise((resolve) => {
    // Uses `timer` and `stop`, which are declared further down, so it must not run before both
    // have their values.
    const finish = (outcome: 'ready' | 'failed' | 'late') => {
      clearTimeout(timer)
      stop()
      resolve(outcome)
    }
    const look = (state: SessionState) => {
      // An error is looked at first, so a state that has one counts as failed even if it otherwise
      // seems ready.
      if (state.loadError) finish('failed')
      else if (isReady(state)) finish('ready')
    }
    const timer = setTimeout(() => finish('late'), READY_LIMIT_MS)
    const stop = session.store.subscribe(look)
    // The session may have settled before the subscription, and then no further change need come.
    // This look has to stay last, since it can call `finish` at once.
    look(session.state)
  })
}

/** Exports what the window was opened with, writes the report and closes the window. Saves nothing else. */
export async function runAutomatedExport({ session, filmExport }: Pick<Editor, 'session' | 'filmExport'>, config: SmokeExportConfig): Promise<void> {
  const { outputPath } = config
  const report = (content: Record<string, unknown>) => writeExportReport(outputPath, content)
  const outcome = await settled(session)
  const { state } = session
  // Taken before the outcome is judged, so that a failed report shows which condition was not met.
  const readyState = {
    cursorTelemetrySourcePath: state.cursorTelemetrySourcePath,
    duration: state.durationSec,
    hasVideoPath: state.videoUrl !== null,
    isPreviewReady: state.isPreviewReady,
    loading: state.loading,
    projectPath: config.projectPath,
    videoSourcePath: state.work?.sourcePath ?? null,
  }
  if (outcome !== 'ready') {
    const failed = outcome === 'failed'
    const error = failed ? state.loadError : `Smoke export did not become ready within ${READY_LIMIT_MS}ms.`
    await report({ success: false, phase: failed ? 'load' : 'ready', error, readyState })
    window.close()
    return
  }

  if (config.shadowIntensity !== undefined) session.change({ shadowIntensity: config.shadowIntensity })
  // Read from the session again, because `state` dates from before the shadow change. The report
  // then names the shadow that the document has at the start of the export.
  const { document } = session.state
  const encodingMode = config.encodingMode ?? 'balanced'
  const pipelineModel = config.pipelineModel ?? 'modern'
  // The legacy pipeline gets webcodecs whatever else was asked for. Otherwise an explicit
  // preference wins, and only without one does `useNativeExport` decide: 'devido' if set,
  // webcodecs if not.
  const backendPreference = pipelineModel === 'legacy' ? 'webcodecs' : config.backendPreference ?? (config.useNativeExport ? 'devido' : 'webcodecs')
  const sampler = createExportProgressSampler()
  const result = await filmExport.start(
    {
      format: 'mp4',
      pipelineModel,
      quality: config.quality ?? 'good',
      encodingMode,
      frameRate: config.fps ?? document.mp4FrameRate,
      backendPreference,
      renderBackend: config.renderBackend,
      experimentalNativeExport: config.useNativeExport,
      experimentalNvidiaCudaExport: await isNvidiaCudaExportWanted(),
      maxEncodeQueue: config.maxEncodeQueue,
      maxDecodeQueue: config.maxDecodeQueue,
      maxPendingFrames: config.maxPendingFrames,
    },
    { outputPath, onProgress: (progress) => sampler.record(progress) },
  )
  const { missingMedia, leftOutCards } = filmExport.store.getState()
  const { phase, elapsedMs, error, outputPath: savedPath, metrics } = result!
  // An exception gets a short report without settings, samples or metrics. In the others, only the
  // phase 'saved' counts as success, and the two lists of missing things appear only when they
  // have entries.
  await report(
    phase === 'exception'
      ? { success: false, phase, format: 'mp4', elapsedMs, error }
      : {
          success: phase === 'saved', phase, format: 'mp4', pipelineModel, backendPreference, encodingMode,
          shadowIntensity: document.shadowIntensity, elapsedMs, error, outputPath: savedPath,
          ...(missingMedia.length > 0 && { missingMedia }), ...(leftOutCards.length > 0 && { leftOutCards }), progressSamples: sampler.samples, metrics,
        },
  )
  // Without an output path the user was asked, and a dialog that was put off leaves the window with its video.
  if (phase !== 'save' || outputPath) window.close()
}
