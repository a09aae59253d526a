/*
 * Draws the panel for captions made from speech: a switch, the recognition controls and the look
 * settings. CaptionsSection holds no state of its own: it shows the settings it is given and hands
 * back a whole new object for each change, so a control moves only once the parent passes that
 * object in again. Recognition gets the model's state and its actions as one group and picks its
 * buttons from the path, the download and the generation. ProgressBar serves both the download and
 * the generation.
 */
import { captionAnimationStyles, defaultAutoCaptionSettings, type AutoCaptionSettings, type CaptionAnimationStyle } from '../model/captions'
import type { TextKeyOf } from '../../locales/keys'
import { useI18n, useScopedTranslator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { Choice } from '../shell/ui/choice'
import { Select } from '../shell/ui/select'
import { Tip } from '../shell/ui/tip'
import { annotationSwatchColors } from './annotation-settings'
import { ColorButton } from './color-button'
import { ColorPopover } from './color-popover'
import { SectionBlock } from './section-block'
import { CaptionSlider } from './setting-slider'
import { SwitchRow } from './switch-row'

/**
 * Pairs of the stored value and the shown name. The names are plain text and do not go through the
 * translator.
 */
const captionLanguageOptions = [
  ['auto', 'Auto Detect'], ['en', 'English'], ['es', 'Spanish'], ['fr', 'French'], ['de', 'German'], ['it', 'Italian'], ['pt', 'Portuguese'],
  ['zh', 'Chinese (Simplified)'], ['ja', 'Japanese'], ['ko', 'Korean'],
] as const

/**
 * The Record type asks for one label per animation style, so a style added to the model does not
 * compile until it has a text here. TextKeyOf also makes each key one that the settings texts
 * know.
 */
const animationLabels: Readonly<Record<CaptionAnimationStyle, TextKeyOf<'settings'>>> = {
  none: 'captions.animationOff', fade: 'captions.animationFade', rise: 'captions.animationRise', pop: 'captions.animationPop',
}

export interface CaptionsSectionProps {
  settings: AutoCaptionSettings
  /**
   * Takes the complete settings, not just the changed part.
   */
  onChange: (settings: AutoCaptionSettings) => void
  captionCount: number
  recognition: {
    /**
     * Null while there is no model to use: Generate is then disabled and the hint about the model
     * appears.
     */
    modelPath: string | null
    /** A file that the user has chosen: it is never deleted. */
    isOwnModel: boolean
    /** In per cent, while the model is on its way. */
    downloadPercent: number | null
    /**
     * While true, the model can be neither picked, cleared nor deleted, and the progress block
     * with Cancel takes the place of the Generate button.
     */
    isGenerating: boolean
    /** In per cent; null until it is known. */
    heardPercent: number | null
    onPickModel: () => void
    onDownloadModel: () => void
    /**
     * Bound to the model button only when isOwnModel is true. Otherwise the same button calls
     * onDeleteModel, so mixing up the two would delete a file that belongs to the user.
     */
    onClearModel: () => void
    onDeleteModel: () => void
    onGenerate: () => void
    onCancel: () => void
    /**
     * Belongs to the captions and not to the model: its button is disabled while captionCount is
     * 0.
     */
    onClear: () => void
  }
}

/** Captions made from the speech: how they are made, and how they look. */
export function CaptionsSection({ settings, onChange, captionCount, recognition }: CaptionsSectionProps) {
  const t = useScopedTranslator('settings')
  // Lays the changed part over the settings of this render. With fontSize 30 and maxRows 2,
  // change({ maxRows: 3 }) reports fontSize 30 and maxRows 3. Two calls before the next render
  // would both start from the same settings, and the second would drop what the first changed.
  const change = (part: Partial<AutoCaptionSettings>) => onChange({ ...settings, ...part })
  return (
    <>
      <SectionBlock title={t('sections.captions')} onReset={() => onChange(defaultAutoCaptionSettings)}>
        <SwitchRow label={t('captions.enabled')} checked={settings.enabled} onChange={(enabled) => change({ enabled })} />
        <Recognition {...recognition} language={settings.language} captionCount={captionCount} onLanguageChange={(language) => change({ language })} />
      </SectionBlock>
      <SectionBlock title={t('captions.fontSettings')}>
        <Choice
          label={t('captions.animation')}
          value={settings.animationStyle}
          options={captionAnimationStyles.map((value) => ({ value, label: t(animationLabels[value]) }))}
          onChange={(animationStyle) => change({ animationStyle })}
        />
        <ColorPopover
          label={t('captions.textColor')}
          color={settings.textColor}
          swatches={annotationSwatchColors}
          onChange={(textColor) => change({ textColor })}
          trigger={<ColorButton label={t('captions.textColor')} color={settings.textColor} text={settings.textColor} />}
        />
        <CaptionSlider name="fontSize" of={settings} onChange={change} />
        <CaptionSlider name="maxRows" of={settings} onChange={change} />
        <CaptionSlider name="bottomOffset" of={settings} onChange={change} />
        <CaptionSlider name="maxWidth" of={settings} onChange={change} />
        <CaptionSlider name="boxRadius" of={settings} onChange={change} />
        <CaptionSlider name="backgroundOpacity" of={settings} onChange={change} />
      </SectionBlock>
    </>
  )
}

/**
 * Adds to the recognition group the language and the number of captions, which the parent holds
 * elsewhere.
 */
type RecognitionProps = CaptionsSectionProps['recognition'] & { language: string; captionCount: number; onLanguageChange: (language: string) => void }

/**
 * The callbacks that are not named here gather in actions, so a new one in the props needs no
 * change to this list.
 */
function Recognition({ language, captionCount, onLanguageChange, modelPath, isOwnModel, downloadPercent, isGenerating, heardPercent, ...actions }: RecognitionProps) {
  const t = useScopedTranslator('settings')
  const { t: translate } = useI18n()
  // The shared look of the secondary buttons. It is spread first, so that a button can still add
  // its own disabled and onClick.
  const quiet = { variant: 'outline', size: 'sm', className: 'h-8 shadow-none' } as const
  // Built once because it is placed in two ways below: bare when there is a model, and inside a
  // tip when there is none. Captions that exist already turn the wording from generate to
  // regenerate.
  const generate = (
    <Button size="sm" disabled={!modelPath} onClick={actions.onGenerate}>
      {captionCount > 0 ? t('captions.regenerateFull') : t('captions.generateFull')}
    </Button>
  )
  // The model button has three forms, tested in this order: a running download, then a present
  // model, then the offer to download. The test is against null and not for truth, because a
  // download at 0 per cent has begun and must already show its disabled button and its bar. An
  // empty language is shown as 'auto', so that the list still has a chosen entry.
  return (
    <>
      {!modelPath && <p className="text-xs leading-snug text-muted-foreground">{t('captions.modelNeeded')}</p>}
      {/* Two in a row, as long as their words have room. */}
      <div className="flex flex-wrap gap-2 *:grow *:basis-[calc(50%-4px)]">
        <Select
          label={t('captions.language')}
          value={language || 'auto'}
          options={captionLanguageOptions.map(([value, label]) => ({ value: value as string, label }))}
          onChange={onLanguageChange}
        />
        <Button {...quiet} disabled={isGenerating} onClick={actions.onPickModel}>{t('captions.selectModel')}</Button>
        {downloadPercent !== null ? (
          <Button {...quiet} disabled>{t('captions.downloading')} {Math.round(downloadPercent)}%</Button>
        ) : modelPath ? (
          <Button {...quiet} disabled={isGenerating} onClick={isOwnModel ? actions.onClearModel : actions.onDeleteModel}>
            {isOwnModel ? t('captions.clearModel') : t('captions.deleteModel')}
          </Button>
        ) : (
          <Button {...quiet} onClick={actions.onDownloadModel}>{t('captions.downloadModel')}</Button>
        )}
        <Button {...quiet} disabled={captionCount === 0} onClick={actions.onClear}>{t('captions.clearFull')}</Button>
      </div>
      {downloadPercent !== null && <ProgressBar label={t('captions.downloading')} percent={downloadPercent} />}
      {isGenerating ? (
        <div className="grid gap-2 rounded-[10px] bg-muted px-3.5 py-3">
          <p role="status" className="text-xs leading-snug text-muted-foreground">{t('captions.generatingStatus')}</p>
          <ProgressBar label={t('captions.generating')} percent={heardPercent} />
          <Button variant="ghost" size="sm" className="h-8" onClick={actions.onCancel}>{translate('common.actions.cancel')}</Button>
        </div>
      ) : modelPath ? generate : (
        // A disabled button hears no pointer, so its place shows the tip.
        <Tip text={t('captions.modelNeeded')}><span className="grid">{generate}</span></Tip>
      )}
    </>
  )
}

/** Without a percentage it only shows that something goes on. */
function ProgressBar({ label, percent }: { label: string; percent: number | null }) {
  // At 41.6 the bar is 41.6% wide and reports 42 to assistive technology. At null, aria-valuenow
  // is left out, which marks the progress as indeterminate, and the bar pulses at full width. Zero
  // is not null, so it gives an empty bar without the pulse.
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent === null ? undefined : Math.round(percent)}
      className="h-1.5 overflow-hidden rounded-full bg-border"
    >
      <div
        data-waiting={percent === null}
        className="h-full rounded-full bg-accent transition-[width] duration-300 data-[waiting=true]:animate-pulse"
        style={{ width: `${percent ?? 100}%` }}
      />
    </div>
  )
}
