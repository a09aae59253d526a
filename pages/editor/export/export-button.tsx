/*
 * Connects the export popover to the open editor. Settings are read from the session's document
 * and written back as session changes, while the run itself lives in filmExport, which the popover
 * gets whole. Starting turns the current settings into an ExportChoice.
 */
import { useStore } from 'zustand'
import type { ExportSettings } from '../../model/export-settings'
import { useEditor } from '../editor'
import { exportFrameSize, type ExportChoice } from './export-job'
import { showInFolder } from './export-notices'
import { ExportPopover } from './export-popover'
import { useNvidiaCudaExportToggle } from './nvidia-cuda-export'

/**
 * Each format has its own frame rate in the settings: a GIF takes gifFrameRate, an MP4
 * mp4FrameRate. The CUDA switch is kept outside the settings and goes into MP4 choices only.
 */
const choiceOf = (settings: ExportSettings, experimentalNvidiaCudaExport: boolean): ExportChoice =>
  settings.exportFormat === 'gif'
    ? { format: 'gif', frameRate: settings.gifFrameRate, loop: settings.gifLoop, sizePreset: settings.gifSizePreset }
    : {
        format: 'mp4', pipelineModel: settings.exportPipelineModel, quality: settings.exportQuality, encodingMode: settings.exportEncodingMode,
        frameRate: settings.mp4FrameRate, experimentalNvidiaCudaExport,
      }

export function ExportButton() {
  const editor = useEditor()
  const { session, filmExport } = editor
  const document = useStore(session.store, (state) => state.document)
  const videoSize = useStore(session.store, (state) => state.videoSize)
  // False as long as any part is still arriving, which the popover shows as waiting.
  const isWhole = useStore(session.store, (state) => state.arriving.length === 0)
  // Enabling CUDA also moves the document to the modern pipeline.
  const nvidiaCuda = useNvidiaCudaExportToggle({ onEnabled: () => session.change({ exportPipelineModel: 'modern' }) })
  return (
    <ExportPopover
      run={filmExport}
      isWaiting={!isWhole}
      settings={document}
      onSettingsChange={(settings) => session.change(settings)}
      frameSize={videoSize && exportFrameSize(videoSize, document)}
      nvidiaCuda={nvidiaCuda}
      onStart={() => void filmExport.start(choiceOf(document, nvidiaCuda.experimentalNvidiaCudaExport))}
      onOpenStudio={(side) => {
        filmExport.close()
        editor.openCardStudio(side)
      }}
      onShowInFolder={(path) => void showInFolder(path)}
    />
  )
}
