import { useState } from 'react'
import type { EditorState } from '../model/editor-state'
import { defaultCropRegion, defaultPadding, type CropRegion, type Padding } from '../model/framing'
import type { EditorPreferences } from '../shell/editor-preferences'
import { useScopedTranslator } from '../shell/i18n'
import { Switch } from '../shell/ui/switch'
import { SectionBlock, TextButton } from './section-block'
import { ValueSlider } from './value-slider'

export interface FrameSectionProps {
  state: Pick<EditorState, 'shadowIntensity' | 'borderRadius' | 'padding' | 'aspectRatio' | 'frame'>
  onChange: (settings: Partial<EditorState>) => void
  /** What Reset goes back to. */
  preferences: EditorPreferences
}

const sides = ['top', 'bottom', 'left', 'right'] as const
const sameOnAllSides = (value: number, linked: boolean): Padding => ({ top: value, bottom: value, left: value, right: value, linked })
const percent = (value: number) => `${Math.round(value * 100)}%`
const plainPercent = (value: number) => `${value}%`
const pixels = (value: number) => `${value}px`

/** Shows the sides one by one, or takes their middle for all of them. */
export function togglePaddingLink(padding: Padding): Padding {
  if (padding.linked) return { ...padding, linked: false }
  return sameOnAllSides(Math.round(sides.reduce((sum, side) => sum + padding[side], 0) / sides.length), true)
}

/** How the recording lies on its background. */
export function FrameSection({ state, onChange, preferences }: FrameSectionProps) {
  const t = useScopedTranslator('settings')
  const { padding, aspectRatio, shadowIntensity, borderRadius } = state
  const [before, setBefore] = useState<Pick<EditorState, 'aspectRatio' | 'padding'> | null>(null)
  const isBare = aspectRatio === 'native' && sides.every((side) => padding[side] === 0)

  const removeBackground = (remove: boolean) => {
    if (remove) onChange({ aspectRatio: 'native', padding: sameOnAllSides(0, padding.linked) })
    else onChange(before ?? { aspectRatio: preferences.aspectRatio, padding: defaultPadding })
    setBefore(remove ? { aspectRatio, padding } : null)
  }
  const reset = () => {
    const { shadowIntensity, borderRadius, aspectRatio, padding } = preferences
    onChange({ shadowIntensity, borderRadius, aspectRatio, padding, frame: null })
    setBefore(null)
  }

  return (
    <SectionBlock title={t('sections.frame', 'Frame')} onReset={reset}>
      <ValueSlider label={t('effects.shadow', 'Shadow')} value={shadowIntensity} min={0} max={1} step={0.01} formatValue={percent} onChange={(value) => onChange({ shadowIntensity: value })} />
      <ValueSlider label={t('effects.radius', 'Radius')} value={borderRadius} min={0} max={200} step={0.5} formatValue={pixels} onChange={(value) => onChange({ borderRadius: value })} />
      {padding.linked ? (
        <ValueSlider label={t('effects.padding', 'Padding')} value={padding.top} min={0} max={100} step={1} formatValue={plainPercent} onChange={(value) => onChange({ padding: sameOnAllSides(value, true) })} />
      ) : (
        <div className="grid grid-cols-2 gap-2">
          {sides.map((side) => (
            <ValueSlider
              key={side}
              label={t(`effects.padding${side[0]!.toUpperCase()}${side.slice(1)}`)}
              value={padding[side]}
              min={0}
              max={100}
              step={1}
              formatValue={plainPercent}
              onChange={(value) => onChange({ padding: { ...padding, [side]: value, linked: false } })}
            />
          ))}
        </div>
      )}
      <div className="flex items-center justify-between">
        <label className="flex items-center gap-2.5 py-1">
          <Switch checked={isBare} onCheckedChange={removeBackground} />
          {t('effects.removeBackground', 'Remove background')}
        </label>
        <TextButton
          aria-pressed={!padding.linked}
          title={padding.linked ? t('effects.paddingAdvancedShow', 'Show advanced padding controls') : t('effects.paddingAdvancedHide', 'Hide advanced padding controls')}
          onClick={() => onChange({ padding: togglePaddingLink(padding) })}
        >
          {t('effects.paddingAdvanced', 'Advanced')}
        </TextButton>
      </div>
    </SectionBlock>
  )
}

const LEAST_CROP = 0.05

/** What a crop cuts off each side, in whole percent. */
export const cropInsets = ({ x, y, width, height }: CropRegion) => ({
  top: Math.round(100 * y),
  bottom: Math.round(100 * (1 - y - height)),
  left: Math.round(100 * x),
  right: Math.round(100 * (1 - x - width)),
})

/** Moves one edge. The opposite one stays until too little would be left between them. */
function moveEdge(start: number, length: number, inset: number, isStart: boolean): [start: number, length: number] {
  if (!isStart) return [start, Math.max(LEAST_CROP, 1 - start - inset)]
  return [inset, Math.max(LEAST_CROP, length - (inset - start))]
}

export function cropSide(crop: CropRegion, side: (typeof sides)[number], insetPercent: number): CropRegion {
  const inset = insetPercent / 100
  if (side === 'top' || side === 'bottom') {
    const [y, height] = moveEdge(crop.y, crop.height, inset, side === 'top')
    return { ...crop, y, height }
  }
  const [x, width] = moveEdge(crop.x, crop.width, inset, side === 'left')
  return { ...crop, x, width }
}

/** Cuts the recording's own picture. */
export function CropSection({ cropRegion, onChange }: { cropRegion: CropRegion; onChange: (crop: CropRegion) => void }) {
  const t = useScopedTranslator('settings')
  const insets = cropInsets(cropRegion)
  const isCropped = sides.some((side) => insets[side] > 0)
  return (
    <SectionBlock title={t('sections.crop', 'Crop')} onReset={isCropped ? () => onChange(defaultCropRegion) : undefined}>
      <div className="grid grid-cols-2 gap-2">
        {sides.map((side) => (
          <ValueSlider key={side} label={t(`crop.${side}`)} value={insets[side]} min={0} max={50} step={1} formatValue={plainPercent} onChange={(value) => onChange(cropSide(cropRegion, side, value))} />
        ))}
      </div>
    </SectionBlock>
  )
}
