/*
 * Shows the settings of the selected zoom above those that hold for the camera in all zooms. The
 * two halves write in different ways: `SelectedZoom` edits the document through `onEdit` with
 * functions from the current document to the next, while `ZoomAnimation` sends patches of settings
 * through `onChange`. Both read from the same `document`, so neither keeps a state of its own.
 */
import type { EditorDocument } from '../model/editor-document'
import { motionBlurSampleCounts, numberSettings, type EditorState } from '../model/editor-state'
import { defaultZoomMotionBlurTuning } from '../model/motion'
import { selectedId, selectedIds } from '../model/selection'
import type { ZoomDepth, ZoomFocus, ZoomRegion } from '../model/zoom'
import { setDepthOfAllZooms, setZoomDepth, setZoomMode } from '../model/zoom-edits'
import { useScopedTranslator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { Choice } from '../shell/ui/choice'
import { Separator } from '../shell/ui/separator'
import { classes } from '../shell/ui/classes'
import { ChoiceGrid, TextChoice } from './choice-grid'
import { SectionBlock } from './section-block'
import type { OnEdit } from './on-edit'
import { SwitchRow } from './switch-row'
import { percent } from './value-texts'

/**
 * Pairs of a zoom's stored depth and its label. The label is text only: picking '1.8×' stores
 * depth 3, and depth 3 in turn gives the badge '1.8×'.
 */
const depths: readonly (readonly [ZoomDepth, string])[] = [[1, '1.25×'], [2, '1.5×'], [3, '1.8×'], [4, '2.2×'], [5, '3.5×'], [6, '5×']]

export interface ZoomSectionProps {
  camera: {
    /** Where a zoom looks by itself. */
    focusOf: (zoom: ZoomRegion) => ZoomFocus
    /** Brings a zoom into the picture that shows nothing of it now. */
    onShow: (zoom: ZoomRegion) => void
  }
  document: EditorDocument
  /**
   * Takes a function and not a finished document, so an edit is made on the document it is given
   * and not on the one last drawn.
   */
  onEdit: OnEdit
  onChange: (settings: Partial<EditorState>) => void
  /** What Reset goes back to. */
  opened: EditorState
}

/** The selected zooms, and how the camera moves in all of them. */
export function ZoomSection(props: ZoomSectionProps) {
  return (
    <>
      <SelectedZoom {...props} />
      {selectedId(props.document, 'zoom') && <Separator />}
      <ZoomAnimation {...props} />
    </>
  )
}

/**
 * With several zooms selected, mode and depth shown are those of the one that `selectedId` names.
 */
function SelectedZoom({ document, onEdit, camera }: ZoomSectionProps) {
  const t = useScopedTranslator('settings')
  const { zoomRegions } = document
  const zoom = zoomRegions.find(({ id }) => id === selectedId(document, 'zoom'))
  // Nothing is selected, or the selected id has no region in the document: this half is left out
  // and only the animation settings remain.
  if (!zoom) return null
  // A zoom stored without a mode counts as 'auto'.
  const { depth, mode = 'auto' } = zoom
  // Several selected zooms change the hint and its colour.
  const count = selectedIds(document, 'zoom').length
  const setDepth = (next: ZoomDepth) => {
    // No zoom is named here; `setZoomDepth` gets just the document and the new depth.
    onEdit((current) => setZoomDepth(current, next))
    // `zoom` is the region as last drawn, still with its old depth. In manual mode the preview is
    // left where it is.
    if (mode === 'auto') camera.onShow(zoom)
  }
  // The count comes before the mode: with two zooms selected the hint speaks of both, even if the
  // first is manual.
  const hint =
    count > 1 ? t('zoom.multiSelected', undefined, { count })
    : mode === 'manual' ? t('zoom.modeManualDescription')
    : t('zoom.modeAutoDescription')

  return (
    <SectionBlock title={t('sections.zoom')} badge={depths.find(([each]) => each === depth)?.[1]}>
      <Choice
        label={t('zoom.focusMode')}
        value={mode}
        options={[{ value: 'auto', label: t('zoom.modeAuto') }, { value: 'manual', label: t('zoom.modeManual') }]}
        onChange={(next) => onEdit((current) => setZoomMode(current, next, camera.focusOf))}
      />
      <p className={classes('text-xs leading-snug text-muted-foreground', count > 1 && 'text-accent-text')}>{hint}</p>
      <ChoiceGrid label={t('zoom.level')} columns={6} value={String(depth)}>
        {depths.map(([each, label]) => (
          <TextChoice key={each} value={String(each)} className="h-9" onClick={() => setDepth(each)}>
            {label}
          </TextChoice>
        ))}
      </ChoiceGrid>
      {zoomRegions.length > 1 && (
        <Button variant="outline" size="sm" className="h-8 shadow-none" onClick={() => onEdit((current) => setDepthOfAllZooms(current, depth))}>
          {t('zoom.applyDepthToAll', undefined, { count: zoomRegions.length })}
        </Button>
      )}
    </SectionBlock>
  )
}

/**
 * Stays on screen without a selection, as its settings belong to no single zoom.
 */
function ZoomAnimation({ document, onChange, opened }: ZoomSectionProps) {
  const t = useScopedTranslator('settings')
  const reset = () => {
    // Only these five go back to their values in `opened`, picked by name so that the patch leaves
    // the rest of the editor's state alone. Motion blur tuning and classic mode go to fixed values
    // instead: a project opened in classic mode has it turned off by Reset.
    const { cameraSpringStiffnessMultiplier, cameraSpringDampingMultiplier, cameraSpringMassMultiplier, zoomInDurationMs, zoomOutDurationMs } = opened
    onChange({
      cameraSpringStiffnessMultiplier, cameraSpringDampingMultiplier, cameraSpringMassMultiplier, zoomInDurationMs, zoomOutDurationMs,
      zoomMotionBlurTuning: defaultZoomMotionBlurTuning,
      zoomClassicMode: false,
    })
  }
  return (
    <SectionBlock title={t('zoom.globalSettings')} onReset={reset}>
      <SwitchRow label={t('effects.classicZoom')} checked={document.zoomClassicMode} onChange={(zoomClassicMode) => onChange({ zoomClassicMode })} />
      {!document.zoomClassicMode && <p className="text-xs leading-snug text-muted-foreground">{t('effects.motionPresetsZoomHint')}</p>}
      <p role="note" className="rounded-lg bg-muted px-3 py-2 text-xs leading-snug text-muted-foreground">
        {t('effects.exportBlurLocked')}
        <span className="block">{motionBlurSampleCounts.fallback} samples · {percent(numberSettings.zoomMotionBlurShutterFraction.fallback)} shutter</span>
      </p>
    </SectionBlock>
  )
}
