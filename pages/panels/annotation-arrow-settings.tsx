/*
 * Draws the controls of an arrow annotation: a grid of directions, a width slider and a colour
 * picker. They keep no state of their own. Each shows what the annotation holds, and each choice
 * passes through change to onEdit as a function that turns one document into the next.
 */
import { defaultFigureData, type ArrowDirection, type FigureData } from '../model/annotation'
import { setAnnotationFigure } from '../model/annotation-edits'
import { useScopedTranslator } from '../shell/i18n'
import { annotationSwatchColors, type AnnotationSettingsProps } from './annotation-settings'
import { ArrowDirectionIcon } from './arrow-direction-icon'
import { ChoiceGrid, TextChoice } from './choice-grid'
import { ColorButton } from './color-button'
import { ColorPopover } from './color-popover'
import { ValueSlider } from './value-slider'

/**
 * The grid has four columns, so this order puts the straight arrows in the first row and the
 * diagonal ones in the second.
 */
const directions: readonly ArrowDirection[] = ['up', 'down', 'left', 'right', 'up-right', 'up-left', 'down-right', 'down-left']

export function AnnotationArrowSettings({ annotation: { id, figureData }, onEdit }: AnnotationSettingsProps) {
  const t = useScopedTranslator('editor')
  // Later spreads win: defaults, then the stored figure, then the new part. An arrow with no
  // figure data that is given a width of 5 is therefore stored with the default colour as well.
  const change = (part: Partial<FigureData>) => onEdit((document) => setAnnotationFigure(document, id, { ...defaultFigureData, ...figureData, ...part }))
  // A stored width of 0 also falls back to the default, since the slider starts at 1.
  const width = figureData?.strokeWidth || defaultFigureData.strokeWidth
  const color = figureData?.color ?? defaultFigureData.color
  return (
    <>
      <span className="text-xs font-medium text-muted-foreground">{t('annotations.arrowDirection')}</span>
      <ChoiceGrid label={t('annotations.arrowDirection')} columns={4} value={figureData?.arrowDirection ?? null}>
        {directions.map((direction) => (
          <TextChoice
            key={direction}
            value={direction}
            aria-label={t('annotations.arrowDirectionOption', undefined, { direction: direction.replace('-', ' ') })}
            className="grid h-11 place-items-center"
            onClick={() => change({ arrowDirection: direction })}
          >
            <ArrowDirectionIcon direction={direction} />
          </TextChoice>
        ))}
      </ChoiceGrid>
      <ValueSlider label={t('annotations.strokeWidth', undefined, { width })} value={width} min={1} max={6} step={1} formatValue={() => ''} onChange={(strokeWidth) => change({ strokeWidth })} />
      <ColorPopover
        label={t('annotations.arrowColor')}
        color={color}
        swatches={annotationSwatchColors}
        onChange={(next) => change({ color: next })}
        trigger={<ColorButton label={t('annotations.arrowColor')} color={color} text={color} />}
      />
    </>
  )
}
