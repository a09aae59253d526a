import { useEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import { deepEqual } from '../../model/deep-equal'
import type { ExportSettings } from '../../model/export-settings'
import { useI18n, type Translator } from '../../shell/i18n'
import { pageObjects } from '../../shell/page-objects'
import { useEditor } from '../editor'
import { storedStateOf } from '../session/editor-session'
import { takeExportContent } from './export-content'
import { exportFrameSize, type ExportChoice } from './export-job'
import { ExportPopover } from './export-popover'
import { isRunning } from './export-stage'
import { EditorExport, type ExportNotices } from './editor-export'
import { whatFilmLacks } from './film-lacks'
import { useNvidiaCudaExportToggle } from './nvidia-cuda-export'

const choiceOf = (settings: ExportSettings): ExportChoice =>
  settings.exportFormat === 'gif'
    ? { format: 'gif', frameRate: settings.gifFrameRate, loop: settings.gifLoop, sizePreset: settings.gifSizePreset }
    : {
        format: 'mp4', pipelineModel: settings.exportPipelineModel, quality: settings.exportQuality, encodingMode: settings.exportEncodingMode,
        frameRate: settings.mp4FrameRate,
      }

const ERROR_NOTICE_MS = 20_000

function showErrorToast(text: string): void {
  const title = text.split('\n').find((line) => line.trim()) ?? text
  // The popover beside it has the whole text to read.
  const details = { description: text, classNames: { description: 'line-clamp-3' } }
  toast.error(title, { duration: ERROR_NOTICE_MS, ...(title === text ? {} : details) })
}

async function showInFolder(path: string): Promise<void> {
  const answer = await pageObjects.appApi?.revealInFolder(path).catch((error) => ({ success: false, error: String(error), message: undefined }))
  if (!answer?.success) toast.error(answer?.error ?? answer?.message ?? 'Failed to reveal item in folder.')
}

const noticesIn = (t: Translator): ExportNotices => ({
  info: (text) => void toast.info(text),
  error: showErrorToast,
  withoutClipLooks: () => void toast.warning(t('editor.clipLook.notInThisExport')),
  saved: (path, lacks) =>
    void toast.success(`Exported successfully to ${path}`, {
      action: { label: 'Show in Folder', onClick: () => void showInFolder(path) },
      description: whatFilmLacks(lacks, t).join('\n') || undefined,
    }),
})

export interface ExportButtonProps {
  /** The preview stands still while frames are drawn for the file. */
  onRunningChange?: (running: boolean) => void
}

export function ExportButton({ onRunningChange }: ExportButtonProps) {
  const editor = useEditor()
  const { session, transport } = editor
  const { t } = useI18n()
  const [run] = useState(() => new EditorExport(noticesIn(t)))
  const document = useStore(session.store, (state) => state.document)
  const videoSize = useStore(session.store, (state) => state.videoSize)
  const isWhole = useStore(session.store, (state) => state.arriving.length === 0)
  const nvidiaCuda = useNvidiaCudaExportToggle({ onEnabled: () => session.change({ exportPipelineModel: 'modern' }) })
  const isExporting = useStore(run.store, (state) => isRunning(state.stage))

  useEffect(() => onRunningChange?.(isExporting), [isExporting, onRunningChange])
  useEffect(() => {
    editor.exportState = run.store.getState
    const end = () => run.end()
    window.addEventListener('pagehide', end)
    return () => {
      window.removeEventListener('pagehide', end)
      end()
    }
  }, [editor, run])

  const current = () => ({ work: session.state.work, project: storedStateOf(session.state.document) })
  const filmed = useRef<ReturnType<typeof current>>(null)
  const hasChanged = () => {
    const { work, project } = current()
    return work !== filmed.current?.work || !deepEqual(project, filmed.current.project)
  }

  const start = async () => {
    const content = takeExportContent(session)
    if (!content) return void toast.error(t('editor.export.notReady'))
    filmed.current = current()
    const { plays } = transport
    transport.pause()
    const choice = choiceOf(document)
    const { experimentalNvidiaCudaExport } = nvidiaCuda
    await run.start(content, choice.format === 'mp4' ? { ...choice, experimentalNvidiaCudaExport } : choice)
    if (plays) transport.play()
  }

  return (
    <ExportPopover
      run={run}
      isWaiting={!isWhole}
      settings={document}
      onSettingsChange={(settings) => session.change(settings)}
      frameSize={videoSize && exportFrameSize(videoSize, document)}
      nvidiaCuda={nvidiaCuda}
      onOpen={() => run.open(hasChanged())}
      onStart={() => void start()}
      onOpenStudio={(side) => {
        run.close()
        editor.openCardStudio(side)
      }}
      onShowInFolder={(path) => void showInFolder(path)}
    />
  )
}
