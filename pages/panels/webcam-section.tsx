/*
 * Shows the webcam's settings in four blocks: footage, look, crop and position. It holds no
 * settings itself; each control builds a complete new `WebcamSettings` from the one passed in and
 * gives it to the owner. Position changes go through `placeWebcam`, because a preset touches
 * several fields at once, while the other controls replace a single field through `change`.
 * Linking and removing footage are left to the owner's callbacks.
 */
import { useIsMissing } from '../media/use-media-url'
import type { BubblePosition, WebcamSettings } from '../model/bubble'
import { defaultCropRegion } from '../model/framing'
import { positionPresetAnchor, resolveWebcamCorner } from '../render/scene/overlay-geometry'
import { useScopedTranslator } from '../shell/i18n'
import { pathBaseName } from '../model/wording'
import { Button } from '../shell/ui/button'
import { PositionGrid } from './position-grid'
import { BlockHeading, SectionBlock } from './section-block'
import { WebcamSlider } from './setting-slider'
import { SwitchRow } from './switch-row'
import { WebcamCropEditor } from './webcam-crop-editor'

/** A free position begins where the last fixed one was. */
export function placeWebcam(webcam: WebcamSettings, positionPreset: BubblePosition): WebcamSettings {
  // Only the preset changes here; the coordinates stay as they were, which is what lets the bubble
  // start from its last place.
  if (positionPreset === 'custom') return { ...webcam, positionPreset }
  const { x, y } = positionPresetAnchor(positionPreset)
  // The coordinates are written for a fixed preset too, though their sliders are hidden then.
  // Without them, switching to 'custom' would make the bubble jump to older coordinates.
  return { ...webcam, positionPreset, positionX: x, positionY: y, corner: resolveWebcamCorner(positionPreset, webcam.corner) }
}

export interface WebcamSectionProps {
  webcam: WebcamSettings
  /**
   * Expects the whole settings, not a patch.
   */
  onChange: (webcam: WebcamSettings) => void
  /** What Reset goes back to. */
  opened: WebcamSettings
  /** The webcam's recording beside this one. */
  footage: { onLink: () => void; onRemove: () => void }
  /**
   * Handed on to the crop editor, which copes with null.
   */
  film: HTMLVideoElement | null
}

/** The bubble with the webcam's recording. */
export function WebcamSection({ webcam, onChange, opened, footage, film }: WebcamSectionProps) {
  const t = useScopedTranslator('settings')
  // Merges into the `webcam` of this drawing. Two calls in one event would both start from the
  // same settings, and the second would lack the first one's change; set fields that belong
  // together in one call.
  const change = (settings: Partial<WebcamSettings>) => onChange({ ...webcam, ...settings })
  // The footage is the recording's own, which no reset takes away.
  const reset = () => {
    // Whether the webcam is shown is kept as well, along with the path and its time offset.
    const { enabled, sourcePath, timeOffsetMs } = webcam
    // The order matters: the three kept fields come last, so they win over those in `opened`. Crop
    // and position go back to `opened` here too, whereas the crop block's own reset goes to
    // `defaultCropRegion`.
    onChange({ ...opened, enabled, sourcePath, timeOffsetMs })
  }
  // Sets the switch and decides whether the X and Y sliders are there. Turning the switch off goes
  // to 'bottom-right', whichever preset was used before.
  const isCustom = webcam.positionPreset === 'custom'
  // Called even without a path, since a hook has to run in every drawing. It adds the warning
  // below the file's name.
  const isMissing = useIsMissing(webcam.sourcePath)

  return (
    <>
      <SectionBlock title={t('effects.webcamFootage')}>
        <p className="text-xs leading-snug wrap-anywhere text-muted-foreground">
          {webcam.sourcePath ? pathBaseName(webcam.sourcePath) : t('effects.webcamFootageDescription')}
          {isMissing && <span role="status" className="block text-destructive-text">{t('effects.webcamFootageMissing')}</span>}
        </p>
        <div className="flex gap-2">
          <Button variant="outline" size="sm" className="h-8 flex-1 shadow-none" onClick={footage.onLink}>
            {webcam.sourcePath ? t('effects.replaceWebcamFootage') : t('effects.uploadWebcamFootage')}
          </Button>
          {webcam.sourcePath && (
            <Button variant="ghost" size="sm" className="h-8" onClick={footage.onRemove}>{t('effects.removeWebcamFootage')}</Button>
          )}
        </div>
      </SectionBlock>
      <SectionBlock title={t('sections.webcam')} onReset={reset}>
        <SwitchRow label={t('effects.show')} checked={webcam.enabled} onChange={(enabled) => change({ enabled })} />
        <SwitchRow label={t('effects.webcamReactToZoom')} checked={webcam.reactToZoom} onChange={(reactToZoom) => change({ reactToZoom })} />
        <SwitchRow label={t('effects.webcamMirror')} checked={webcam.mirror} onChange={(mirror) => change({ mirror })} />
        <WebcamSlider name="size" of={webcam} onChange={change} />
        <WebcamSlider name="cornerRadius" of={webcam} onChange={change} />
        <WebcamSlider name="shadow" of={webcam} onChange={change} />
      </SectionBlock>
      <SectionBlock title={t('effects.webcamCrop')} onReset={() => change({ cropRegion: defaultCropRegion })}>
        <WebcamCropEditor cropRegion={webcam.cropRegion} mirrored={webcam.mirror} film={film} onCropChange={(cropRegion) => change({ cropRegion })} />
      </SectionBlock>
      <section aria-label={t('effects.webcamPosition')} className="flex flex-col gap-2">
        <BlockHeading title={t('effects.webcamPosition')} />
        <PositionGrid value={webcam.positionPreset} onChange={(place) => onChange(placeWebcam(webcam, place))} />
        <SwitchRow
          label={t('effects.webcamCustomPosition')}
          checked={isCustom}
          onChange={(custom) => onChange(placeWebcam(webcam, custom ? 'custom' : 'bottom-right'))}
        />
        {isCustom && (
          <>
            <WebcamSlider name="positionX" of={webcam} onChange={change} />
            <WebcamSlider name="positionY" of={webcam} onChange={change} />
          </>
        )}
        <WebcamSlider name="margin" of={webcam} onChange={change} />
      </section>
    </>
  )
}
