/*
 * Draws the export button and, in its popover, the pane that fits the stage of the run. The run's
 * store is the single source for what is shown: the panes read its state through props and answer
 * with calls such as cancel, dismiss and saveAgain. Closing the popover by itself leaves the run
 * alone, and a badge on the button then carries the progress. Numbers and labels come from
 * deriveExportStatus, so badge and panes agree.
 */
import { CheckCircleIcon, ExportIcon, WarningCircleIcon } from '@phosphor-icons/react'
import { Popover } from 'radix-ui'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { clockLabel, pathBaseName } from '../../model/wording'
import { requestBugReport } from '../../report/report-request'
import { useI18n } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { PopoverContent } from '../../shell/ui/popover'
import type { EditorExport, EditorExportState } from './editor-export'
import { ExportSettingsPanel, type ExportSettingsPanelProps } from './export-settings-panel'
import { isRunning } from './export-stage'
import { deriveExportStatus } from './export-status'
import { whatFilmLacks } from './film-lacks'

/**
 * earlierFilm is left out because the popover builds it from the run's state; the other settings
 * props pass through untouched.
 */
export interface ExportPopoverProps extends Omit<ExportSettingsPanelProps, 'earlierFilm'> {
  run: EditorExport
  /** A part of the recording is still being stored. */
  isWaiting: boolean
  onShowInFolder: (path: string) => void
}

/** The header's export button and everything that it opens: settings, progress, result. */
export function ExportPopover({ run, isWaiting, onShowInFolder, ...panel }: ExportPopoverProps) {
  const { t } = useI18n()
  // Subscribes to the entire state, so each progress report draws the popover anew.
  const state = useStore(run.store)
  const { stage, isOpen, isPlaced } = state
  // Puts the result away, unlike run.close(), which the popover calls when it is shut from outside
  // its panes.
  const close = () => run.dismiss()
  const trigger = useRef<HTMLButtonElement>(null)
  // Wraps the panel's own callback and is passed after the spread of `panel`, so that it replaces
  // it.
  const openStudio: typeof panel.onOpenStudio = (side) => {
    // The studio gives the keyboard back to where it was, and its own button will be gone.
    trigger.current!.focus()
    // Has to come after the focus call: the studio would otherwise remember a button inside the
    // popover.
    panel.onOpenStudio(side)
  }
  // What kept the film from being saved before is over.
  const isUnderWay = isRunning(stage) || (stage === 'saving-again' && isPlaced)
  // 'saving-again' has two faces: the issue pane with the old error until isPlaced is set, then
  // the progress pane. Cancel there dismisses, since run.cancel() is kept for stages that
  // isRunning accepts. Waiting for the recording is shown just until the first progress report
  // arrives.
  return (
    <Popover.Root open={isOpen} onOpenChange={(open) => (open ? run.open() : run.close())}>
      <Popover.Trigger asChild>
        <Button ref={trigger}>
          <ExportIcon size={16} weight="bold" />
          {t('common.actions.export')}
          {isUnderWay && <RunningBadge {...state} />}
        </Button>
      </Popover.Trigger>
      {/* Above a notice that is still there: "Export canceled" would lie on the button that starts the next one. */}
      <PopoverContent aria-label={t('common.actions.export')} align="end" sideOffset={8} className="z-[1000000000] max-h-(--radix-popover-content-available-height) w-92 scroll-pb-28 overflow-y-auto">
        {(stage === 'settings' || stage === 'outdated') && (
          <ExportSettingsPanel {...panel} onOpenStudio={openStudio} earlierFilm={stage === 'outdated' ? { project: state.earlierProject, onSave: () => void run.saveAgain() } : null} />
        )}
        {isUnderWay && <ProgressPane {...state} isWaiting={isWaiting && !state.progress} onCancel={() => (isRunning(stage) ? run.cancel() : close())} />}
        {stage === 'failed' && <IssuePane state={state} onClose={close} />}
        {!isUnderWay && ['unsaved', 'drawing-again', 'saving-again'].includes(stage) && <IssuePane state={state} onClose={close} onSaveAgain={() => void run.saveAgain()} />}
        {stage === 'saved' && <SavedPane state={state} onShowInFolder={onShowInFolder} onDone={close} />}
      </PopoverContent>
    </Popover.Root>
  )
}

type Running = Pick<EditorExportState, 'progress' | 'choice'>
type Cards = Pick<EditorExportState, 'stage' | 'hasCards' | 'drawnCards'>

/** The cards are drawn, or joined to the film. */
const isWithCards = ({ stage, hasCards }: Cards) => hasCards && stage !== 'unsaved'

/** Keeps the progress in sight while the popover is closed. */
function RunningBadge({ progress, choice }: Running) {
  // A percent of null means that the share is unknown and shows as an ellipsis; the strict
  // comparison lets 0 through as "0%".
  const { percent } = deriveExportStatus(progress, choice)
  return <span className="tabular text-accent-foreground/80">{percent === null ? '…' : `${percent}%`}</span>
}

interface ProgressPaneProps extends Running, Cards, Pick<EditorExportState, 'isPlaced'> {
  isWaiting: boolean
  onCancel: () => void
}

/**
 * `cards` gathers the props that are not named here, among them stage, hasCards and drawnCards,
 * and hands them on to CardProgress in one piece.
 */
function ProgressPane({ progress, choice, isWaiting, isPlaced, onCancel, ...cards }: ProgressPaneProps) {
  const { t } = useI18n()
  const { percent, activity, remainingSec, renderFps, runtimeLabel, nativeSkipLabel, isMixing } = deriveExportStatus(progress, choice)
  // Waiting for the recording goes before placing the file, and that before the reported activity.
  // With `as const` the key keeps its literal type, which lets t check it.
  const status = `editor.exportStatus.${isWaiting ? 'waitingForRecording' : isPlaced ? 'placing' : activity}` as const
  // While sound is mixed no frames are drawn, so its text takes the place of the speed. Without a
  // renderFps there is no speed line.
  const speed = isMixing
    ? t('editor.export.processingAudioEdits')
    : renderFps && t('editor.exportStatus.renderSpeed', undefined, { fps: renderFps })
  // The visible status falls back to 100 where no percent is known. TimeLeft has the remaining
  // seconds as its key, so a new estimate mounts it afresh.
  return (
    <div className="grid gap-4">
      <Heading title={t('editor.exportStatus.exporting')} detail={t('editor.exportStatus.renderingFile')} />
      <div className="grid gap-2">
        {isWithCards(cards) ? (
          <CardProgress {...cards} />
        ) : (
          <>
            <ProgressBar percent={percent} />
            <div className="tabular flex justify-between text-xs text-muted-foreground">
              <span>{t(status, undefined, { percent: percent ?? 100 })}</span>
              <Spoken text={activity === 'completePercent' && !isWaiting ? t('editor.exportStatus.renderingFile') : t(status)} />
              {remainingSec !== null && <TimeLeft key={remainingSec} seconds={remainingSec} />}
            </div>
          </>
        )}
      </div>
      <p className="tabular min-h-8 text-xs text-faint-foreground">
        {speed}
        {speed && <br />}
        {runtimeLabel && `Path: ${runtimeLabel}`}
        {nativeSkipLabel && <span className="block text-warning">{nativeSkipLabel}</span>}
      </p>
      {choice?.format === 'mp4' && (
        <p className="text-xs text-muted-foreground">
          {choice.pipelineModel === 'legacy' ? 'Export too slow? Cancel and try Doduzovev export!' : (
            <>
              PLEASE{' '}
              <button type="button" className="text-accent-text underline underline-offset-2" onClick={requestBugReport}>report bugs</button>
              {' '}with Doduzovev export 🙏
            </>
          )}
        </p>
      )}
      <Button variant="secondary" onClick={onCancel}>{t('common.actions.cancel')}</Button>
    </div>
  )
}

/** The cards are drawn while the film waits to be saved, and joined to it on its way. */
function CardProgress({ stage, drawnCards }: Cards) {
  const { t } = useI18n()
  // Takes in 'drawing-again' as well; in other stages the text speaks of joining.
  const isDrawing = stage.startsWith('drawing')
  // Rounded down, so that 100 appears only when drawing is complete: 0.996 gives 99.
  const percent = Math.floor(drawnCards * 100)
  const textAt = (percent: number) => isDrawing ? t('editor.exportStatus.drawingCards', undefined, { percent }) : t('editor.exportStatus.joiningCards')
  // Joining reports no share, so the bar gets null and slides instead of filling.
  return (
    <>
      <ProgressBar percent={isDrawing ? percent : null} />
      <span className="tabular text-xs text-muted-foreground">{textAt(percent)}</span>
      <Spoken text={isDrawing ? t('editor.exportStatus.drawingCards') : t('editor.exportStatus.joiningCards')} />
    </>
  )
}

/** Goes on by itself between two reports: writing a long film sends none. */
function TimeLeft({ seconds }: { seconds: number }) {
  const { t } = useI18n()
  // Starts at 0 with each mount. The key set by ProgressPane resets it when the estimate changes;
  // an equal estimate lets the count run on.
  const [passed, setPassed] = useState(0)
  // The empty list keeps one timer for the life of the component, and the cleanup stops it when
  // the key changes or the pane goes.
  useEffect(() => {
    // The updater form is needed: the callback belongs to the first render and would otherwise see
    // `passed` as 0 for good.
    const timer = setInterval(() => setPassed((before) => before + 1), 1000)
    return () => clearInterval(timer)
  }, [])
  // An estimate of 12.3 starts at 13 and reads 9 after four ticks. After thirteen it is 0, and the
  // text disappears rather than going negative.
  const left = Math.ceil(seconds) - passed
  return left > 0 && <span>{t('editor.exportStatus.timeLeft', undefined, { time: clockLabel(left) })}</span>
}

/** What a screen reader says when it changes: with each percent it would never be silent. */
const Spoken = ({ text }: { text: string }) => <span role="status" className="sr-only">{text.replace(/\s*\{\{percent\}\}%/, '')}</span>

/**
 * With null the progress is indeterminate: aria-valuenow is left off, which is how assistive
 * technology learns of it, and a third of the bar slides along. A percent of 0 is a real value and
 * keeps the attribute.
 */
function ProgressBar({ percent }: { percent: number | null }) {
  const { t } = useI18n()
  return (
    <div
      role="progressbar"
      aria-label={t('editor.exportStatus.exporting')}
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

/**
 * Serves failed exports and finished films that are not saved yet. Whether onSaveAgain is given
 * decides between them: without it there is no save button and nothing takes the focus.
 */
function IssuePane({ state, onSaveAgain, onClose }: {
  state: EditorExportState
  /** Where the film is finished and only lies nowhere yet. */
  onSaveAgain?: () => void
  /**
   * Dismisses the run in both uses, so a film that is still unsaved is given up with it.
   */
  onClose: () => void
}) {
  const { t } = useI18n()
  return (
    <div className="grid gap-4">
      <Heading icon={<WarningCircleIcon size={20} weight="fill" className="text-destructive" />} title={t('editor.exportStatus.issue')} />
      <p className="max-h-60 overflow-y-auto text-xs leading-relaxed break-words whitespace-pre-wrap text-muted-foreground select-text">{state.error}</p>
      <RoadLine {...state} />
      {isWithCards(state) && <div className="grid gap-2"><CardProgress {...state} /></div>}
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
  // The pane prints just the file name, but the folder button needs the full path.
  const { savedPath } = state
  // The texts about what the film lacks serve as their own keys, so they have to differ from one
  // another.
  return (
    <div className="grid gap-4">
      <Heading
        icon={<CheckCircleIcon size={20} weight="fill" className="text-success" />}
        title={t('editor.exportStatus.complete')}
        detail={t('editor.exportStatus.savedSuccessfully')}
      />
      <p className="rounded-lg bg-muted px-3 py-2 text-xs break-all select-text">{pathBaseName(savedPath)}</p>
      <RoadLine {...state} />
      {whatFilmLacks(state, t).map((text) => <p key={text} className="text-xs text-warning">{text}</p>)}
      <div className="flex justify-end gap-2">
        <Button variant="secondary" onClick={() => onShowInFolder(savedPath)}>{t('editor.actions.showInFolder')}</Button>
        <Button onClick={onDone}>{t('common.actions.done')}</Button>
      </div>
    </div>
  )
}

/** What drew and encoded the video: for whoever compares or reports. */
function RoadLine({ progress, choice }: Running) {
  // Works after the end of a run because the state still holds its last progress and choice.
  const { runtimeLabel } = deriveExportStatus(progress, choice)
  // Without a label the empty value itself is returned, and no paragraph is drawn.
  return runtimeLabel && <p className="text-xs text-faint-foreground">{`Path: ${runtimeLabel}`}</p>
}

/**
 * Without an icon or a detail their places are not kept, so the title moves up to the edge.
 */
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
