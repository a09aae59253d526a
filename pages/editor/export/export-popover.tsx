import { CheckCircleIcon, ExportIcon, FilmSlateIcon, WarningCircleIcon } from '@phosphor-icons/react'
import { Popover } from 'radix-ui'
import { useEffect, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { clockLabel, pathBaseName } from '../../model/wording'
import type { ExportProgress } from '../../export/export-progress'
import { qualityOutputSize, type Size } from '../../export/output-size'
import { findSupportedExportSize } from '../../export/supported-size'
import type { EditorState } from '../../model/editor-state'
import type { ExportEncodingMode, ExportQuality, Mp4FrameRate } from '../../model/export-settings'
import { useI18n } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { PopoverContent } from '../../shell/ui/popover'
import { Choice } from '../../shell/ui/choice'
import type { CardBand } from '../../model/cards'
import type { EditorExport, EditorExportState } from './editor-export'
import { isRunning } from './export-stage'
import { deriveExportStatus } from './export-status'
import { whatFilmLacks } from './film-lacks'
import { IntroOutroExportSummary } from './intro-outro-export-summary'

export interface ExportPopoverProps {
  run: EditorExport
  /** A part of the recording is still being stored. */
  isWaiting: boolean
  settings: Pick<EditorState, 'exportQuality' | 'exportEncodingMode' | 'mp4FrameRate' | 'introOutro'>
  onSettingsChange: (settings: Partial<EditorState>) => void
  onOpenStudio: (side: CardBand) => void
  /** The finished picture at full size; null while it is unknown. */
  frameSize: Size | null
  onStart: () => void
  onShowInFolder: (path: string) => void
}

/** The header's export button and everything that it opens: settings, progress, result. */
export function ExportPopover({ run, isWaiting, onStart, onShowInFolder, ...panel }: ExportPopoverProps) {
  const { t } = useI18n()
  const state = useStore(run.store)
  const { stage, progress, isOpen } = state
  const close = () => run.dismiss()
  return (
    <Popover.Root open={isOpen} onOpenChange={(open) => (open ? run.open() : run.close())}>
      <Popover.Trigger asChild>
        <Button>
          <ExportIcon size={16} weight="bold" />
          {t('common.actions.export')}
          {isRunning(stage) && <RunningBadge progress={progress} />}
        </Button>
      </Popover.Trigger>
      <PopoverContent align="end" sideOffset={8} className="w-84">
        {stage === 'settings' && <SettingsPane {...panel} onStart={onStart} />}
        {isRunning(stage) && <ProgressPane progress={progress} drawnCards={state.drawnCards} isWaiting={isWaiting && !progress} onCancel={() => run.cancel()} />}
        {stage === 'failed' && <IssuePane state={state} onClose={close} />}
        {(stage === 'unsaved' || stage === 'saving-again') && <IssuePane state={state} onClose={close} onSaveAgain={() => void run.saveAgain()} />}
        {stage === 'saved' && <SavedPane state={state} onShowInFolder={onShowInFolder} onDone={close} />}
      </PopoverContent>
    </Popover.Root>
  )
}

/** Keeps the progress in sight while the popover is closed. */
function RunningBadge({ progress }: { progress: ExportProgress | null }) {
  const { percent } = deriveExportStatus(progress)
  return <span className="tabular text-accent-foreground/80">{percent === null ? '…' : `${percent}%`}</span>
}

const qualities = [
  { value: 'medium', key: 'low' },
  { value: 'good', key: 'medium' },
  { value: 'high', key: 'high' },
  { value: 'source', key: 'original' },
] as const satisfies readonly { value: ExportQuality; key: string }[]
const encodingModes: readonly ExportEncodingMode[] = ['fast', 'balanced', 'quality']
const frameRates = ['24', '30', '60'] as const

function SettingsPane({ settings, onSettingsChange, onOpenStudio, frameSize, onStart }: Omit<ExportPopoverProps, 'run' | 'isWaiting' | 'onShowInFolder'>) {
  const { t } = useI18n()
  const { exportQuality, exportEncodingMode, mp4FrameRate } = settings
  const fullSize = useSupportedSize(frameSize, mp4FrameRate)
  return (
    <div className="grid gap-4">
      <Heading title={t('settings.export.title')} />
      <Choice
        label={t('settings.export.qualityTitle')}
        value={exportQuality}
        onChange={(quality) => onSettingsChange({ exportQuality: quality })}
        options={qualities.map(({ value, key }) => {
          const size = fullSize && qualityOutputSize(fullSize, value)
          return { value, label: t(`settings.export.quality.${key}`), detail: size ? `${size.width} × ${size.height}` : ' ' }
        })}
      />
      <Choice
        label={t('settings.export.encodingTitle')}
        value={exportEncodingMode}
        onChange={(mode) => onSettingsChange({ exportEncodingMode: mode })}
        options={encodingModes.map((value) => ({ value, label: t(`settings.export.encoding.${value}`) }))}
      />
      <Choice
        label={t('settings.export.fpsTitle')}
        value={String(mp4FrameRate) as (typeof frameRates)[number]}
        onChange={(rate) => onSettingsChange({ mp4FrameRate: Number(rate) as Mp4FrameRate })}
        options={frameRates.map((rate) => ({ value: rate, label: rate }))}
      />
      <IntroOutroExportSummary config={settings.introOutro} onChange={(introOutro) => onSettingsChange({ introOutro })} onOpenStudio={onOpenStudio} />
      <Button size="lg" onClick={onStart}>
        <FilmSlateIcon size={18} weight="bold" />
        {t('settings.export.exportVideo', undefined, { format: 'Video' })}
      </Button>
    </div>
  )
}

/** The largest size that can be encoded here; until that is known, the one that is wanted. */
function useSupportedSize(wanted: Size | null, frameRate: number): Size | null {
  const { width = 0, height = 0 } = wanted ?? {}
  const key = [width, height, frameRate].join(' ')
  const [found, setFound] = useState<{ key: string; size: Size } | null>(null)
  useEffect(() => {
    if (!width || !height) return
    let isCurrent = true
    findSupportedExportSize({ width, height }, frameRate).then(
      (size) => isCurrent && setFound({ key, size }),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [width, height, frameRate, key])
  return found?.key === key ? found.size : wanted
}

interface ProgressPaneProps extends Pick<EditorExportState, 'progress' | 'drawnCards'> {
  isWaiting: boolean
  onCancel: () => void
}

function ProgressPane({ progress, drawnCards, isWaiting, onCancel }: ProgressPaneProps) {
  const { t } = useI18n()
  const { percent, activity, remainingSec, renderFps, runtimeLabel, isMixing } = deriveExportStatus(progress)
  const speed = isMixing
    ? t('editor.export.processingAudioEdits')
    : renderFps && t('editor.exportStatus.renderSpeed', undefined, { fps: renderFps })
  return (
    <div className="grid gap-4">
      <Heading title={t('editor.exportStatus.exporting')} detail={t('editor.exportStatus.renderingFile')} />
      <div className="grid gap-2">
        {drawnCards !== null ? (
          <CardProgress drawn={drawnCards} />
        ) : (
          <>
            <ProgressBar percent={percent} />
            <div className="tabular flex justify-between text-xs text-muted-foreground">
              <span role="status">{t(`editor.exportStatus.${isWaiting ? 'waitingForRecording' : activity}`, undefined, { percent: percent ?? 100 })}</span>
              {remainingSec !== null && <TimeLeft key={remainingSec} seconds={remainingSec} />}
            </div>
          </>
        )}
      </div>
      <p className="tabular min-h-8 text-xs text-faint-foreground">
        {speed}
        {speed && <br />}
        {runtimeLabel && `Path: ${runtimeLabel}`}
      </p>
      <Button variant="secondary" onClick={onCancel}>{t('common.actions.cancel')}</Button>
    </div>
  )
}

/** The cards are drawn while the film waits to be saved, and joined to it on its way. */
function CardProgress({ drawn }: { drawn: number }) {
  const { t } = useI18n()
  const percent = Math.floor(drawn * 100)
  return (
    <>
      <ProgressBar percent={drawn < 1 ? percent : null} />
      <span role="status" className="tabular text-xs text-muted-foreground">
        {drawn < 1 ? t('editor.exportStatus.drawingCards', undefined, { percent }) : t('editor.exportStatus.joiningCards')}
      </span>
    </>
  )
}

/** Goes on by itself between two reports: writing a long film sends none. */
function TimeLeft({ seconds }: { seconds: number }) {
  const { t } = useI18n()
  const [passed, setPassed] = useState(0)
  useEffect(() => {
    const timer = setInterval(() => setPassed((before) => before + 1), 1000)
    return () => clearInterval(timer)
  }, [])
  const left = Math.ceil(seconds) - passed
  return left > 0 && <span>{t('editor.exportStatus.timeLeft', undefined, { time: clockLabel(left) })}</span>
}

function ProgressBar({ percent }: { percent: number | null }) {
  return (
    <div
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent ?? undefined}
      className="h-1.5 overflow-hidden rounded-full bg-muted"
    >
      {percent === null ? (
        <div className="h-full w-1/3 animate-slide-along rounded-full bg-accent" />
      ) : (
        <div className="h-full rounded-full bg-accent transition-[width] duration-200" style={{ width: `${percent}%` }} />
      )}
    </div>
  )
}

function IssuePane({ state, onSaveAgain, onClose }: {
  state: EditorExportState
  /** Where the film is finished and only lies nowhere yet. */
  onSaveAgain?: () => void
  onClose: () => void
}) {
  const { t } = useI18n()
  return (
    <div className="grid gap-4">
      <Heading icon={<WarningCircleIcon size={20} weight="fill" className="text-destructive" />} title={t('editor.exportStatus.issue')} />
      <p className="max-h-60 overflow-y-auto text-xs leading-relaxed break-words whitespace-pre-wrap text-muted-foreground select-text">{state.error}</p>
      <RoadLine progress={state.progress} />
      {state.drawnCards !== null && <div className="grid gap-2"><CardProgress drawn={state.drawnCards} /></div>}
      <div className="flex justify-end gap-2">
        <Button variant="secondary" onClick={onClose}>{t('common.actions.close')}</Button>
        {/* Return, pressed on after the save dialog, must not let go of the film. */}
        {onSaveAgain && <Button autoFocus onClick={onSaveAgain}>{t('editor.actions.saveAgain')}</Button>}
      </div>
    </div>
  )
}

function SavedPane({ state, onShowInFolder, onDone }: {
  state: EditorExportState
  onShowInFolder: (path: string) => void
  onDone: () => void
}) {
  const { t } = useI18n()
  const { savedPath } = state
  return (
    <div className="grid gap-4">
      <Heading
        icon={<CheckCircleIcon size={20} weight="fill" className="text-success" />}
        title={t('editor.exportStatus.complete')}
        detail={t('editor.exportStatus.savedSuccessfully')}
      />
      <p className="rounded-lg bg-muted px-3 py-2 text-xs break-all select-text">{pathBaseName(savedPath)}</p>
      <RoadLine progress={state.progress} />
      {whatFilmLacks(state, t).map((text) => <p key={text} className="text-xs text-warning">{text}</p>)}
      <div className="flex justify-end gap-2">
        <Button variant="secondary" onClick={() => onShowInFolder(savedPath)}>{t('editor.actions.showInFolder')}</Button>
        <Button onClick={onDone}>{t('common.actions.done')}</Button>
      </div>
    </div>
  )
}

/** What drew and encoded the video: for whoever compares or reports. */
function RoadLine({ progress }: { progress: ExportProgress | null }) {
  const { runtimeLabel } = deriveExportStatus(progress)
  return runtimeLabel && <p className="text-xs text-faint-foreground">{`Path: ${runtimeLabel}`}</p>
}

function Heading({ icon, title, detail }: { icon?: ReactNode; title: string; detail?: string }) {
  return (
    <div className="flex items-start gap-2.5">
      {icon}
      <div>
        <h2 className="text-sm font-semibold">{title}</h2>
        {detail && <p className="mt-0.5 text-xs text-muted-foreground">{detail}</p>}
      </div>
    </div>
  )
}
