import type { EditorState } from '../model/editor-state'
import { cropInsets, cropSide, isCropped } from '../model/crop-edits'
import { boxSides } from '../model/dragged-box'
import { defaultCropRegion, defaultPadding, paddingRange, type CropRegion, type Padding } from '../model/framing'
import { useScopedTranslator } from '../shell/i18n'
import { Tip } from '../shell/ui/tip'
import { useRemembered } from './panel-memory'
import { SectionBlock, TextButton } from './section-block'
import { SettingSlider } from './setting-slider'
import { SwitchRow } from './switch-row'
import { ValueSlider } from './value-slider'
import { wholePercent } from './value-texts'

export interface FrameSectionProps {
  state: EditorState
  onChange: (settings: Partial<EditorState>) => void
  /** What Reset goes back to. */
  opened: EditorState
}

const sideLabels = {
  top: 'effects.paddingTop',
  bottom: 'effects.paddingBottom',
  left: 'effects.paddingLeft',
  right: 'effects.paddingRight',
} as const
const sameOnAllSides = (value: number, linked: boolean): Padding => ({ top: value, bottom: value, left: value, right: value, linked })

/** Shows the sides one by one, or takes their middle for all of them. */
export function togglePaddingLink(padding: Padding): Padding {
  if (padding.linked) return { ...padding, linked: false }
  return sameOnAllSides(Math.round(boxSides.reduce((sum, side) => sum + padding[side], 0) / boxSides.length), true)
}

/** How the recording lies on its background. */
export function FrameSection({ state, onChange, opened }: FrameSectionProps) {
  const t = useScopedTranslator('settings')
  const { padding, aspectRatio } = state
  const [before, setBefore] = useRemembered<Pick<EditorState, 'aspectRatio' | 'padding'> | null>('before removal', () => null)
  const isBare = aspectRatio === 'native' && boxSides.every((side) => padding[side] === 0)

  const removeBackground = (remove: boolean) => {
    if (remove) onChange({ aspectRatio: 'native', padding: sameOnAllSides(0, padding.linked) })
    else onChange(before ?? { aspectRatio: opened.aspectRatio, padding: defaultPadding })
    setBefore(remove ? { aspectRatio, padding } : null)
  }
  const reset = () => {
    const { shadowIntensity, borderRadius, aspectRatio, padding } = opened
    onChange({ shadowIntensity, borderRadius, aspectRatio, padding, frame: null })
    setBefore(null)
  }

  return (
    <SectionBlock title={t('sections.frame')} onReset={reset}>
      <SettingSlider name="shadowIntensity" of={state} onChange={onChange} />
      <SettingSlider name="borderRadius" of={state} onChange={onChange} />
      {/* The button stays under the pointer, whichever sliders it shows. */}
      <div className="flex h-10 items-center gap-2.5">
        {padding.linked ? (
          <ValueSlider label={t('effects.padding')} value={padding.top} {...paddingRange} formatValue={wholePercent} onChange={(value) => onChange({ padding: sameOnAllSides(value, true) })} />
        ) : (
          <span className="flex-1">{t('effects.padding')}</span>
        )}
        <Tip text={padding.linked ? t('effects.paddingAdvancedShow') : t('effects.paddingAdvancedHide')}>
          <TextButton aria-pressed={!padding.linked} onClick={() => onChange({ padding: togglePaddingLink(padding) })}>
            {t('effects.paddingAdvanced')}
          </TextButton>
        </Tip>
      </div>
      {!padding.linked && (
        <div className="grid grid-cols-2 gap-2">
          {boxSides.map((side) => (
            <ValueSlider
              key={side}
              label={t(sideLabels[side])}
              value={padding[side]}
              {...paddingRange}
              formatValue={wholePercent}
              onChange={(value) => onChange({ padding: { ...padding, [side]: value, linked: false } })}
            />
          ))}
        </div>
      )}
      <SwitchRow label={t('effects.removeBackground')} checked={isBare} onChange={removeBackground} />
    </SectionBlock>
  )
}

/** Cuts the recording's own picture. */
export function CropSection({ cropRegion, onChange }: { cropRegion: CropRegion; onChange: (crop: CropRegion) => void }) {
  const t = useScopedTranslator('settings')
  const insets = cropInsets(cropRegion)
  return (
    <SectionBlock title={t('sections.crop')} onReset={isCropped(cropRegion) ? () => onChange(defaultCropRegion) : undefined}>
      <div className="grid grid-cols-2 gap-2">
        {boxSides.map((side) => (
          <ValueSlider key={side} label={t(`crop.${side}`)} value={insets[side]} min={0} max={50} step={1} formatValue={wholePercent} onChange={(value) => onChange(cropSide(cropRegion, side, value))} />
        ))}
      </div>
    </SectionBlock>
  )
}
