import { useState } from 'react'
import { cursorImagePath, figmaCursorImagePath } from '../render/assets/cursor-assets'
import { cursorClickEffects, type CursorClickEffect } from '../model/cursor'
import { useScopedTranslator } from '../shell/i18n'
import { ColorSwatches } from './color-swatches'
import { BlockHeading, SectionBlock, TextButton } from './section-block'
import type { SectionProps } from './section-props'
import { SwitchRow } from './switch-row'
import { ValueSlider } from './value-slider'

const styles = [['macos', 'macOS'], ['tahoe', 'Tahoe'], ['tahoe-inverted', 'Tahoe Inverted'], ['dot', 'Dot'], ['figma', 'Minimal']] as const
const effectColors = ['#2563EB', '#EF4444', '#F59E0B', '#22C55E', '#A855F7', '#EC4899', '#14B8A6', '#F97316']

const times = (value: number) => `${value.toFixed(2)}×`
const percent = (value: number) => `${Math.round(value * 100)}%`
const milliseconds = (value: number) => `${Math.round(value)} ms`

const resetKeys = [
  'showCursor', 'loopCursor', 'cursorStyle', 'cursorSize', 'cursorSmoothing', 'cursorSpringStiffnessMultiplier', 'cursorSpringDampingMultiplier',
  'cursorSpringMassMultiplier', 'cursorMotionBlur', 'cursorClickEffect', 'cursorClickEffectColor', 'cursorClickEffectScale',
  'cursorClickEffectOpacity', 'cursorClickEffectDurationMs', 'cursorClickBounce', 'cursorClickBounceDuration', 'cursorSway',
] as const

/** The pointer that is drawn over the recording. */
export function CursorSection({ document, onChange, preferences, cursor }: SectionProps) {
  const t = useScopedTranslator('settings')
  return (
    <>
      <SectionBlock title={t('sections.cursor', 'Cursor')} onReset={() => onChange(Object.fromEntries(resetKeys.map((key) => [key, preferences[key]])))}>
        <SwitchRow label={t('effects.showCursor')} checked={cursor.isShown} disabled={cursor.isUnavailable} onChange={cursor.onShownChange} />
        <SwitchRow label={t('effects.loopCursor')} checked={document.loopCursor} disabled={cursor.isUnavailable} onChange={(loopCursor) => onChange({ loopCursor })} />
        {cursor.isUnavailable && (
          <p role="note" className="rounded-lg border border-warning/40 bg-warning/10 px-3 py-2 text-xs leading-snug">
            {t('effects.cursorOverlayUnavailable', 'Cursor overlay is unavailable for this recording because the captured video already contains the system cursor.')}
          </p>
        )}
        <div role="group" aria-label={t('effects.cursorStyle', 'Cursor Style')} className="my-1 grid grid-cols-5 gap-1.5">
          {styles.map(([id, label]) => (
            <PictureTile key={id} label={label} isSelected={document.cursorStyle === id} onClick={() => onChange({ cursorStyle: id })}>
              <CursorPicture style={id} />
            </PictureTile>
          ))}
        </div>
        <ValueSlider label={t('effects.cursorSize')} value={document.cursorSize} min={0.5} max={10} step={0.05} formatValue={times} onChange={(cursorSize) => onChange({ cursorSize })} />
        <ValueSlider label={t('effects.cursorMotionBlur')} value={document.cursorMotionBlur} min={0} max={2} step={0.05} formatValue={times} onChange={(cursorMotionBlur) => onChange({ cursorMotionBlur })} />
        <ValueSlider
          label={t('effects.cursorSway')}
          value={document.cursorSway / 2}
          min={0}
          max={1}
          step={0.025}
          formatValue={(value) => (value === 0 ? t('effects.off', 'Off') : times(value))}
          onChange={(half) => onChange({ cursorSway: 2 * half })}
        />
      </SectionBlock>
      <ClickSettings document={document} onChange={onChange} />
    </>
  )
}

function ClickSettings({ document, onChange }: Pick<SectionProps, 'document' | 'onChange'>) {
  const t = useScopedTranslator('settings')
  const [isAdvanced, setIsAdvanced] = useState(false)
  const { cursorClickEffect, cursorClickEffectColor: color } = document
  return (
    <section aria-label={t('effects.cursorClickEffects.title')} className="flex flex-col gap-2">
      <BlockHeading title={t('effects.cursorClickEffects.title', 'Click Effects')}>
        <TextButton
          aria-pressed={isAdvanced}
          title={isAdvanced ? t('effects.cursorClickEffects.advancedHide') : t('effects.cursorClickEffects.advancedShow')}
          onClick={() => setIsAdvanced(!isAdvanced)}
        >
          {t('effects.cursorClickEffects.advanced', 'Advanced')}
        </TextButton>
      </BlockHeading>
      <div role="group" aria-label={t('effects.cursorClickEffects.title')} className="grid grid-cols-4 gap-1.5">
        {cursorClickEffects.map((effect) => {
          const label = t(`effects.cursorClickEffects.${effect}.label`)
          return (
            <PictureTile
              key={effect}
              label={label}
              tip={`${label} - ${t(`effects.cursorClickEffects.${effect}.description`)}`}
              isSelected={cursorClickEffect === effect}
              onClick={() => onChange({ cursorClickEffect: effect })}
            >
              <ClickEffectGlyph effect={effect} color={color} />
            </PictureTile>
          )
        })}
      </div>
      {isAdvanced && (
        <>
          <ColorSwatches
            colors={effectColors}
            selected={color}
            name="Effect color"
            pickerColor={color}
            pickerLabel="Custom effect color picker"
            isPicked={!effectColors.includes(color.toUpperCase())}
            onChange={(picked) => onChange({ cursorClickEffectColor: picked })}
          />
          <ValueSlider label={t('effects.cursorClickEffects.size')} value={document.cursorClickEffectScale} min={0.5} max={2} step={0.05} formatValue={times} onChange={(value) => onChange({ cursorClickEffectScale: value })} />
          <ValueSlider label={t('effects.cursorClickEffects.opacity')} value={document.cursorClickEffectOpacity} min={0} max={1} step={0.01} formatValue={percent} onChange={(value) => onChange({ cursorClickEffectOpacity: value })} />
          <ValueSlider label={t('effects.cursorClickEffects.duration')} value={document.cursorClickEffectDurationMs} min={120} max={1200} step={10} formatValue={milliseconds} onChange={(value) => onChange({ cursorClickEffectDurationMs: value })} />
        </>
      )}
      <ValueSlider label={t('effects.cursorClickBounce')} value={document.cursorClickBounce} min={0} max={5} step={0.05} formatValue={times} onChange={(value) => onChange({ cursorClickBounce: value })} />
      <ValueSlider label={t('effects.cursorClickBounceDuration')} value={document.cursorClickBounceDuration} min={60} max={500} step={5} formatValue={milliseconds} onChange={(value) => onChange({ cursorClickBounceDuration: value })} />
    </section>
  )
}

interface PictureTileProps {
  label: string
  tip?: string
  isSelected: boolean
  children: React.ReactNode
  onClick: () => void
}

const PictureTile = ({ label, tip = label, isSelected, children, onClick }: PictureTileProps) => (
  <button
    type="button"
    title={tip}
    aria-label={label}
    aria-pressed={isSelected}
    className="grid aspect-square place-items-center overflow-hidden rounded-xl bg-muted transition-colors hover:bg-border aria-pressed:bg-accent-soft aria-pressed:ring-2 aria-pressed:ring-accent-text aria-pressed:ring-inset"
    onClick={onClick}
  >
    {children}
  </button>
)

function CursorPicture({ style }: { style: (typeof styles)[number][0] }) {
  if (style === 'dot') return <span className="size-3.5 rounded-full border-[2.5px] border-[#0f172a] bg-white shadow-low" />
  const path = style === 'figma' ? figmaCursorImagePath : cursorImagePath(style === 'macos' ? 'macos' : 'tahoe', 'arrow')
  return <img src={path} alt="" draggable={false} data-inverted={style === 'tahoe-inverted'} className="size-9 object-contain drop-shadow-sm data-[inverted=true]:invert" />
}

/** The rings of each effect as [radius, width, opacity]. */
const rings: Readonly<Record<Exclude<CursorClickEffect, 'none'>, readonly (readonly [number, number, number])[]>> = {
  ripple: [[13, 2, 0.72]],
  spotlight: [[13.5, 1.5, 0.3], [9.75, 1.7, 0.56]],
  echo: [[9, 1.8, 0.72], [14.5, 1.5, 0.4]],
}

function ClickEffectGlyph({ effect, color }: { effect: CursorClickEffect; color: string }) {
  if (effect === 'none') {
    return (
      <svg viewBox="0 0 40 40" width={40} height={40} fill="none" stroke="currentColor" className="text-foreground/40">
        <circle cx={20} cy={20} r={11.5} strokeWidth={1.8} opacity={0.75} />
        <path d="M12.5 27.5 27.5 12.5" strokeWidth={2.2} strokeLinecap="round" opacity={0.92} />
      </svg>
    )
  }
  return (
    <svg viewBox="0 0 48 48" width={48} height={48} fill="none" stroke={color}>
      {rings[effect].map(([radius, width, opacity]) => (
        <circle key={radius} cx={24} cy={24} r={radius} strokeWidth={width} opacity={opacity} />
      ))}
      {effect === 'echo' && <circle cx={24} cy={24} r={4.25} fill={color} stroke="none" opacity={0.22} />}
    </svg>
  )
}
