/*
 * Lets the user choose what an export produces and starts it. The panel keeps no settings of its
 * own: a change goes up through onSettingsChange as a partial state and comes back in `settings`.
 * The format decides between the MP4 and the GIF controls, while the footer with the start button
 * stays the same for both. The sizes shown use the same functions as the export itself, and for
 * MP4 they first pass through useSupportedSize, which asks the encoder in the background.
 */
import { FilmSlateIcon, GifIcon, VideoIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { gifOutputSize, qualityOutputSize } from '../../export/output-size'
import { findSupportedExportSize } from '../../export/supported-size'
import { cardsInFilm, type CardBand } from '../../model/cards'
import type { EditorState } from '../../model/editor-state'
import {
  exportEncodingModes, gifFrameRateOptions, mp4FrameRates, type ExportPipelineModel, type ExportQuality, type ExportSettings, type GifFrameRate,
  type GifSizePreset, type Mp4FrameRate,
} from '../../model/export-settings'
import type { Size } from '../../render/scene/layout'
import { useI18n } from '../../shell/i18n'
import { Button } from '../../shell/ui/button'
import { Choice } from '../../shell/ui/choice'
import { Switch } from '../../shell/ui/switch'
import { IntroOutroExportSummary } from './intro-outro-export-summary'
import { NvidiaCudaBox } from './nvidia-cuda-box'
import type { NvidiaCudaExportToggle } from './nvidia-cuda-export'

export interface ExportSettingsPanelProps {
  /**
   * The intro and outro belong to the editor's state, not to the export settings, but are summed
   * up here as well.
   */
  settings: ExportSettings & Pick<EditorState, 'introOutro'>
  /**
   * Gets just the fields that changed, so the receiver has to merge them into the state.
   */
  onSettingsChange: (settings: Partial<EditorState>) => void
  onOpenStudio: (side: CardBand) => void
  /** The finished picture at full size; null while it is unknown. */
  frameSize: Size | null
  nvidiaCuda: NvidiaCudaExportToggle
  onStart: () => void
  /** Finished before the last changes, and not saved yet. `project` names one that is not open any more. */
  earlierFilm: { project: string; onSave: () => void } | null
}

/** What an export produces, and the button that starts it. */
export function ExportSettingsPanel(props: ExportSettingsPanelProps) {
  // The two settings components get the complete props, and each takes what it needs from them.
  const { settings, onSettingsChange, onStart, earlierFilm } = props
  const { t } = useI18n()
  const isGif = settings.exportFormat === 'gif'
  // The footer's negative margins and its sticky offset of -4 cancel the popover's padding.
  // Without them, settings would show through beside and below the button while scrolling.
  return (
    <div className="grid gap-4">
      <h2 className="text-sm font-semibold">{t('settings.export.title')}</h2>
      <Choice
        label={t('dialogs.export.format')}
        value={settings.exportFormat}
        onChange={(exportFormat) => onSettingsChange({ exportFormat })}
        options={[
          { value: 'mp4', label: t('settings.export.mp4'), icon: <VideoIcon size={15} /> },
          { value: 'gif', label: t('settings.export.gif'), icon: <GifIcon size={15} /> },
        ]}
      />
      {isGif ? <GifSettings {...props} /> : <Mp4Settings {...props} />}
      {/* In sight also where the window has no room for all settings. */}
      <div className="sticky -bottom-4 -mx-4 -mt-3 -mb-4 grid gap-2 bg-popover px-4 pt-3 pb-4">
        <Button size="lg" onClick={onStart}>
          <FilmSlateIcon size={18} weight="bold" />
          {t('settings.export.exportVideo', undefined, { format: isGif ? 'GIF' : 'Video' })}
        </Button>
        {earlierFilm && (
          <Button variant="secondary" onClick={earlierFilm.onSave}>
            <span className="truncate">{t('editor.actions.saveEarlier')}{earlierFilm.project && `: ${earlierFilm.project}`}</span>
          </Button>
        )}
      </div>
    </div>
  )
}

/** Numbers to choose from, as a `Choice` wants them. */
const rateOptions = (rates: readonly number[]) => rates.map((rate) => ({ value: String(rate), label: String(rate) }))

/**
 * Values and wording are shifted against each other: the stored 'medium' is labelled with the key
 * low, and 'good' with medium. Match by `value` when changing settings and by `key` when changing
 * texts. The `satisfies` check rejects a value that is no ExportQuality.
 */
const qualities = [
  { value: 'medium', key: 'low' },
  { value: 'good', key: 'medium' },
  { value: 'high', key: 'high' },
  { value: 'source', key: 'original' },
] as const satisfies readonly { value: ExportQuality; key: string }[]

/**
 * Sets the order in which the pipelines are offered. The same names complete the translation keys
 * for label and hint.
 */
const pipelines: readonly ExportPipelineModel[] = ['legacy', 'modern']

function Mp4Settings({ settings, onSettingsChange, onOpenStudio, frameSize, nvidiaCuda }: ExportSettingsPanelProps) {
  const { t } = useI18n()
  const { exportQuality, exportEncodingMode, mp4FrameRate, exportPipelineModel } = settings
  // The frame rate counts as well, so choosing another one can change the sizes in the quality
  // list.
  const fullSize = useSupportedSize(frameSize, mp4FrameRate)
  return (
    <>
      <Choice
        label={t('settings.export.qualityTitle')}
        value={exportQuality}
        onChange={(quality) => onSettingsChange({ exportQuality: quality })}
        options={qualities.map(({ value, key }) => {
          // The quality is applied after the limit of the encoder, as in createMp4Export. With a
          // full size of null the result stays null.
          const size = fullSize && qualityOutputSize(fullSize, value)
          // An unknown size gives a blank detail instead of none.
          return { value, label: t(`settings.export.quality.${key}`), detail: size ? `${size.width} × ${size.height}` : ' ' }
        })}
      />
      <Choice
        label={t('settings.export.encodingTitle')}
        value={exportEncodingMode}
        onChange={(mode) => onSettingsChange({ exportEncodingMode: mode })}
        options={exportEncodingModes.map((value) => ({ value, label: t(`settings.export.encoding.${value}`) }))}
      />
      <Choice
        label={t('settings.export.fpsTitle')}
        value={String(mp4FrameRate)}
        onChange={(rate) => onSettingsChange({ mp4FrameRate: Number(rate) as Mp4FrameRate })}
        options={rateOptions(mp4FrameRates)}
      />
      <div className="grid gap-1.5">
        <Choice
          label={t('settings.export.pipelineTitle')}
          value={exportPipelineModel}
          onChange={(model) => onSettingsChange({ exportPipelineModel: model })}
          options={pipelines.map((value) => ({ value, label: t(`settings.export.pipeline.${value}`) }))}
        />
        <p className="text-xs text-faint-foreground">{t(`settings.export.pipeline.${exportPipelineModel}Hint`)}</p>
      </div>
      {exportPipelineModel !== 'legacy' && nvidiaCuda.nvidiaCudaExportAvailable && <NvidiaCudaBox {...nvidiaCuda} />}
      <IntroOutroExportSummary config={settings.introOutro} onChange={(introOutro) => onSettingsChange({ introOutro })} onOpenStudio={onOpenStudio} />
    </>
  )
}

/**
 * The order is that of the buttons. `as const` keeps the keys literal, so that the translation key
 * built from them is still checked.
 */
const gifSizes = [
  { value: 'medium', key: 'sizePresetMediumShort' },
  { value: 'large', key: 'sizePresetLargeShort' },
  { value: 'original', key: 'sizePresetOriginalShort' },
] as const satisfies readonly { value: GifSizePreset; key: string }[]

/**
 * Uses frameSize as it is, without useSupportedSize, because no video encoder limits a GIF.
 */
function GifSettings({ settings, onSettingsChange, frameSize }: ExportSettingsPanelProps) {
  const { t } = useI18n()
  const { gifFrameRate, gifSizePreset, gifLoop } = settings
  // The same calculation as in createGifExport, so the size shown is the one that is exported. It
  // is null while the frame is unknown.
  const size = frameSize && gifOutputSize(frameSize, gifSizePreset)
  // Choice works with strings, so the rate is turned into text for it and back into a number on a
  // change. The warning at the end appears when the intro or outro would have been in the film,
  // since a GIF has neither.
  return (
    <>
      <Choice
        label={t('settings.export.fpsTitle')}
        value={String(gifFrameRate)}
        onChange={(rate) => onSettingsChange({ gifFrameRate: Number(rate) as GifFrameRate })}
        options={rateOptions(gifFrameRateOptions.map(({ value }) => value))}
      />
      <Choice
        label={t('settings.export.sizeTitle')}
        value={gifSizePreset}
        onChange={(preset) => onSettingsChange({ gifSizePreset: preset })}
        options={gifSizes.map(({ value, key }) => ({ value, label: t(`settings.export.${key}`) }))}
      />
      <div className="flex items-center justify-between">
        <span className="tabular text-xs text-muted-foreground">{size && `${size.width} × ${size.height}px`}</span>
        <label className="flex items-center gap-2.5">
          {t('settings.export.loop')}
          <Switch checked={gifLoop} onCheckedChange={(loops) => onSettingsChange({ gifLoop: loops })} />
        </label>
      </div>
      {cardsInFilm(settings.introOutro).length > 0 && <p className="text-xs text-warning">{t('settings.export.gifWithoutCards')}</p>}
    </>
  )
}

/** The largest size that can be encoded here; until that is known, the one that is wanted. */
function useSupportedSize(wanted: Size | null, frameRate: number): Size | null {
  // An unknown size becomes 0 by 0, which the effect takes as a sign not to ask.
  const { width = 0, height = 0 } = wanted ?? {}
  // Names the question, such as "1920 1080 60", so that an answer can be matched to it.
  const key = [width, height, frameRate].join(' ')
  // The answer is kept with its key, since it may belong to a size or rate that is no longer
  // wanted.
  const [found, setFound] = useState<{ key: string; size: Size } | null>(null)
  // Depends on numbers and text rather than on the `wanted` object, so a new object with equal
  // measures does not start another search.
  useEffect(() => {
    if (!width || !height) return
    // Belongs to this run of the effect alone; the cleanup turns it off when size or rate change
    // or the panel closes.
    let isCurrent = true
    // A failed search is swallowed, and the wanted size stays on show. The failure comes up again
    // when createExport asks the same question.
    findSupportedExportSize({ width, height }, frameRate).then(
      (size) => isCurrent && setFound({ key, size }),
      () => {},
    )
    return () => {
      // The search itself goes on, but its late answer can no longer replace a newer one.
      isCurrent = false
    }
  }, [width, height, frameRate, key])
  // Right after a change the old answer has another key, so the wanted size shows until the new
  // one arrives. If `wanted` is null, no search was made for its key and null is returned.
  return found?.key === key ? found.size : wanted
}
