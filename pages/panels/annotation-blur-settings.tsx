/*
 * Sets the blur strength of an annotation and the colour laid over it. The slider and the colour
 * buttons write separate values through the same edit, so moving one sends nothing about the
 * other. Which button counts as pressed is worked out from the stored colour at each render, so
 * nothing has to be kept in step here.
 */
import { blurIntensityRange, defaultBlurIntensity, defaultFigureData } from '../model/annotation'
import { setAnnotationBlur } from '../model/annotation-edits'
import { useScopedTranslator } from '../shell/i18n'
import { classes } from '../shell/ui/classes'
import { Tip } from '../shell/ui/tip'
import { annotationSwatchColors, type AnnotationSettingsProps } from './annotation-settings'
import { ColorPopover } from './color-popover'
import { ValueSlider } from './value-slider'

/**
 * The first and the last colour are the same, so the circle closes without a visible seam.
 */
const rainbow = 'conic-gradient(#f43f5e, #f59e0b, #84cc16, #06b6d4, #6366f1, #d946ef, #f43f5e)'
/**
 * White with a narrow red diagonal band, from 46% to 54%, as the sign for no colour.
 */
const noColor = 'linear-gradient(135deg, #ffffff 46%, #ef4444 46% 54%, #ffffff 54%)'

const swatchLook = (isChosen: boolean) =>
  classes('size-8 rounded-full ring-1 ring-foreground/20 ring-inset', isChosen && 'outline-2 outline-offset-2 outline-accent-text')

/** How strongly an area is blurred, or the colour that covers it instead. */
export function AnnotationBlurSettings({ annotation: { id, blurIntensity, blurColor }, onEdit }: AnnotationSettingsProps) {
  const t = useScopedTranslator('editor')
  // Only a missing strength takes the default; a stored 0 stays 0.
  const strength = blurIntensity ?? defaultBlurIntensity
  const setColor = (color: string) => onEdit((document) => setAnnotationBlur(document, id, { color }))
  // A missing colour and 'transparent' both mean that no colour covers the area.
  const isBare = !blurColor || blurColor === 'transparent'
  // Whatever the fixed buttons do not stand for, so exactly one of the four buttons is pressed.
  // '#2563EB' presses the custom one, while '#000000' presses black even if it was chosen in the
  // picker.
  const isCustom = !isBare && blurColor !== '#000000' && blurColor !== '#FFFFFF'
  const ready = [
    { color: '', label: t('annotations.none'), background: noColor, isChosen: isBare },
    { color: '#000000', label: t('annotations.black'), background: '#000000', isChosen: blurColor === '#000000' },
    { color: '#FFFFFF', label: t('annotations.white'), background: '#FFFFFF', isChosen: blurColor === '#FFFFFF' },
  ]
  // With no colour stored, the picker opens at the default figure colour, because it needs some
  // colour to start from.
  return (
    <>
      <ValueSlider
        label={t('annotations.blurStrength', undefined, { strength })}
        value={strength}
        {...blurIntensityRange}
        step={1}
        formatValue={() => ''}
        onChange={(intensity) => onEdit((document) => setAnnotationBlur(document, id, { intensity }))}
      />
      <span className="text-xs font-medium text-muted-foreground">{t('annotations.solidColor')}</span>
      <div role="group" aria-label={t('annotations.solidColor')} className="flex gap-3 px-1">
        {ready.map(({ color, label, background, isChosen }) => (
          <Tip key={label} text={label}>
            <button type="button" aria-label={label} aria-pressed={isChosen} className={swatchLook(isChosen)} style={{ background }} onClick={() => setColor(color)} />
          </Tip>
        ))}
        <ColorPopover
          label={t('annotations.customColor')}
          color={isBare ? defaultFigureData.color : blurColor}
          swatches={annotationSwatchColors}
          onChange={setColor}
          trigger={
            <Tip text={t('annotations.customColor')}>
              <button
                type="button"
                aria-label={t('annotations.customColor')}
                aria-pressed={isCustom}
                className={swatchLook(isCustom)}
                style={{ background: isCustom ? blurColor : rainbow }}
              />
            </Tip>
          }
        />
      </div>
    </>
  )
}
