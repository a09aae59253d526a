/*
 * Draws what the bar shows during a take: the state light, the clock, the microphone's state and
 * the buttons, and separately the question asked before a take is deleted. Nothing here keeps time
 * or state; the elapsed seconds and the paused flag come in as props, and each press is reported
 * through a callback. Both components share the same clock format and the same button without a
 * tip.
 */
import { MicrophoneIcon, MicrophoneSlashIcon, MinusIcon, PauseIcon, PlayIcon, StopIcon, XIcon } from '@phosphor-icons/react'
import { memo } from 'react'
import { useScopedTranslator } from '../../shell/i18n'
import { classes } from '../../shell/ui/classes'
import { BarButton, type BarButtonProps } from './bar-button'
import { BarSeparator } from './bar-separator'

export interface RecordingControlsProps {
  /**
   * Chooses the colour of light and clock, the word beside the light, and whether the resume or
   * the pause button is drawn.
   */
  paused: boolean
  /**
   * For display only: the microphone button is permanently disabled here, and there is no callback
   * to change it during a take.
   */
  microphoneEnabled: boolean
  /** Whole seconds. */
  elapsed: number
  /**
   * One callback serves both directions, so the receiver has to know from its own state whether
   * the press pauses or resumes.
   */
  onPauseResume: () => void
  onStopRecording: () => void
  onHideHud: () => void
  /**
   * Reports the press on the cross and nothing more; no question is asked at this point.
   */
  onCancelRecording: () => void
}

/** Minutes go past 59: a long take is still one number of minutes. */
export const formatTime = (seconds: number) =>
  [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':')

/** Without the system's tip: it is a window of its own, and would stand in the film. */
const TakeButton = (props: BarButtonProps) => <BarButton {...props} title={undefined} />

/** Stands in place of the controls, so that nothing else is pressed by mistake. */
export function DeleteQuestion({ elapsed, onAnswer }: { elapsed: number; onAnswer: (deletes: boolean) => void }) {
  // The answer is true for delete and false for keep. Keep takes the focus as the question
  // appears, so that Enter or the space bar pressed without reading keeps the take. The clock goes
  // on showing how much would be lost.
  const t = useScopedTranslator('launch')
  return (
    <div role="alertdialog" aria-label={t('recording.deleteQuestion')} className="flex items-center gap-1.5 pl-2">
      <span className="font-semibold whitespace-nowrap">{t('recording.deleteQuestion')}</span>
      <time className="min-w-12 pr-1 text-[15px] font-semibold text-warning tabular">{formatTime(elapsed)}</time>
      <TakeButton label={t('recording.delete')} onClick={() => onAnswer(true)} className="bg-destructive px-3 text-white hover:bg-destructive-hover hover:text-white">
        {t('recording.delete')}
      </TakeButton>
      <TakeButton autoFocus label={t('recording.keep')} onClick={() => onAnswer(false)} className="bg-muted px-3 whitespace-nowrap text-foreground">
        {t('recording.keep')}
      </TakeButton>
    </div>
  )
}

/**
 * Memo compares the props shallowly, so the callbacks must keep their identity between renders: a
 * new arrow function on each render of the parent would draw all of this again every time. A
 * change of elapsed renders it in any case. The clock relies on elapsed being whole: 3725 gives 62
 * and 5, shown as "62:05", whereas 5.5 would come out as "00:5.5".
 */
export const RecordingControls = memo(function RecordingControls(props: RecordingControlsProps) {
  const t = useScopedTranslator('launch')
  // The microphone button is disabled yet drawn at full opacity, since it serves as a sign; the
  // crossed-out icon is dimmed instead when the microphone is off.
  const { paused, microphoneEnabled } = props
  return (
    <>
      <div className="flex items-center gap-2 pr-1 pl-2" role="status">
        <span className={classes('size-2 rounded-full', paused ? 'bg-warning' : 'animate-blink bg-record')} />
        <span className={classes('text-[11px] font-semibold tracking-[0.06em]', paused ? 'text-warning' : 'text-record')}>
          {t(paused ? 'recording.paused' : 'recording.rec')}
        </span>
      </div>
      <time className={classes('min-w-12 text-[15px] font-semibold tabular', paused && 'text-warning')}>{formatTime(props.elapsed)}</time>
      <BarSeparator />
      <TakeButton label={t('recording.micToggleDisabledTip')} disabled active={microphoneEnabled} className="disabled:opacity-100">
        {microphoneEnabled ? <MicrophoneIcon size={18} weight="fill" /> : <MicrophoneSlashIcon size={18} className="opacity-50" />}
      </TakeButton>
      <BarSeparator />
      {paused ? (
        <TakeButton label={t('recording.resume')} onClick={props.onPauseResume} className="bg-emerald-600 px-3 text-white hover:bg-emerald-500 hover:text-white">
          <PlayIcon size={18} weight="fill" />
        </TakeButton>
      ) : (
        <TakeButton label={t('recording.pause')} onClick={props.onPauseResume}>
          <PauseIcon size={18} weight="fill" />
        </TakeButton>
      )}
      <TakeButton label={t('recording.stop')} onClick={props.onStopRecording} className="bg-destructive px-3 text-white hover:bg-destructive-hover hover:text-white">
        <StopIcon size={18} weight="fill" />
      </TakeButton>
      <BarSeparator />
      <TakeButton label={t('recording.hideHud')} onClick={props.onHideHud}>
        <MinusIcon size={18} />
      </TakeButton>
      <TakeButton label={t('recording.cancel')} onClick={props.onCancelRecording}>
        <XIcon size={18} />
      </TakeButton>
    </>
  )
})
