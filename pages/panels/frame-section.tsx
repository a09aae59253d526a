/*
 * Offers the settings for how the recording sits on its background and how its own picture is
 * cropped. Both sections are controlled: they read the current values from their props and send
 * changes through `onChange`, `FrameSection` as a partial state and `CropSection` as a whole crop
 * region. What was set before the background was removed is remembered separately, so that the
 * switch can bring it back. Device frames come from the extension host, and the section is redrawn
 * when the host changes.
 */
import type { EditorState } from '../model/editor-state'
import { cropInsets, cropSide, isCropped } from '../model/crop-edits'
import { boxSides } from '../model/dragged-box'
import { defaultCropRegion, defaultPadding, isEdgeToEdge, paddingRange, type CropRegion, type Padding } from '../model/framing'
import type { ContributedFrame } from '../extensions/contributions'
import { useScopedTranslator } from '../shell/i18n'
import { Tip } from '../shell/ui/tip'
import { ContributedPicture } from './extensions/contributed-picture'
import { useExtensionHost } from './extensions/use-extension-host'
import { ChoiceGrid, PictureChoice } from './choice-grid'
import { useRemembered } from './panel-memory'
import { BlockHeading, SectionBlock, TextButton } from './section-block'
import { SettingSlider } from './setting-slider'
import { SwitchRow } from './switch-row'
import { ValueSlider } from './value-slider'
import { wholePercent } from './value-texts'

export interface FrameSectionProps {
  state: EditorState
  /**
   * Gets just the settings that change, so the receiver has to merge them into the state.
   */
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
/**
 * The single place where equal sides are built; `linked` is passed in because removing the
 * background must keep the user's choice of one slider or four.
 */
const sameOnAllSides = (value: number, linked: boolean): Padding => ({ top: value, bottom: value, left: value, right: value, linked })

/** Shows the sides one by one, or takes their middle for all of them. */
export function togglePaddingLink(padding: Padding): Padding {
  // Unlinking keeps all four values, so the picture doesn't move.
  if (padding.linked) return { ...padding, linked: false }
  // Linking levels the sides to their rounded mean: 10, 20, 30 and 41 add up to 101, a quarter of
  // that is 25.25, and every side becomes 25.
  return sameOnAllSides(Math.round(boxSides.reduce((sum, side) => sum + padding[side], 0) / boxSides.length), true)
}

/** How the recording lies on its background. */
export function FrameSection({ state, onChange, opened }: FrameSectionProps) {
  const t = useScopedTranslator('settings')
  // While `padding.linked` is true, the single slider shows `padding.top` for all sides and writes
  // all four; with it false, each side's slider replaces its own value and leaves the other three.
  const { padding, aspectRatio } = state
  const frames = useExtensionHost().getFrames()
  // The aspect ratio and padding from just before the background was removed, or null when there
  // is nothing to go back to.
  const [before, setBefore] = useRemembered<Pick<EditorState, 'aspectRatio' | 'padding'> | null>('before removal', () => null)
  // Worked out from the state rather than stored, so the switch also follows changes made with the
  // sliders.
  const isBare = isEdgeToEdge(state)

  const removeBackground = (remove: boolean) => {
    // Removing takes the recording's native aspect ratio and no padding. With 20 on all sides and
    // linked, it becomes 0 on all sides, still linked.
    if (remove) onChange({ aspectRatio: 'native', padding: sameOnAllSides(0, padding.linked) })
    else onChange(before ?? { aspectRatio: opened.aspectRatio, padding: defaultPadding })
    // `aspectRatio` and `padding` still hold the values of this render, so what is remembered is
    // the state before the change above.
    setBefore(remove ? { aspectRatio, padding } : null)
  }
  const reset = () => {
    // These names hide the outer `aspectRatio` and `padding`; inside `reset` they mean the opened
    // values, not the current ones.
    const { shadowIntensity, borderRadius, aspectRatio, padding, frame } = opened
    // The opened frame may belong to an extension that no longer provides it; it is then reset to
    // none instead of to an id without a picture.
    const isThere = frames.some(({ id }) => id === frame)
    onChange({ shadowIntensity, borderRadius, aspectRatio, padding, frame: isThere ? frame : null })
    // Forgotten too, so that a later switch can't bring back a layout from before the reset.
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
        <div className="grid grid-cols-2 gap-2 *:gap-1.5 *:px-2.5">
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
      {frames.length > 0 && <DeviceFrames frames={frames} chosen={state.frame} onChange={(frame) => onChange({ frame })} />}
    </SectionBlock>
  )
}

interface DeviceFramesProps {
  frames: readonly ContributedFrame[]
  /**
   * The id of the frame in use, or null for none; the Remove button is shown only when there is
   * one.
   */
  chosen: string | null
  /**
   * Gets null both from Remove and from pressing the chosen frame again.
   */
  onChange: (frame: string | null) => void
}

/** What extensions can put around the recording. Pressing the chosen one takes it off. */
const DeviceFrames = ({ frames, chosen, onChange }: DeviceFramesProps) => (
  <div className="flex flex-col gap-1">
    <BlockHeading title="Frame">{chosen && <TextButton onClick={() => onChange(null)}>Remove</TextButton>}</BlockHeading>
    <ChoiceGrid label="Frame" columns={3} value={chosen}>
      {frames.map(({ id, label, thumbnailPath }) => (
        <PictureChoice key={id} value={id} className="flex min-w-0 flex-col gap-1 rounded-lg p-1.5" onClick={() => onChange(id === chosen ? null : id)}>
          <ContributedPicture source={thumbnailPath} className="aspect-video w-full object-contain" />
          <span className="w-full text-xs leading-tight wrap-anywhere">{label}</span>
        </PictureChoice>
      ))}
    </ChoiceGrid>
  </div>
)

/** Cuts the recording's own picture. */
export function CropSection({ cropRegion, onChange }: { cropRegion: CropRegion; onChange: (crop: CropRegion) => void }) {
  const t = useScopedTranslator('settings')
  // The sliders work with what is cut from each side, while the state holds a region: `cropInsets`
  // translates for showing, and `cropSide` makes the new region from the old one, the side and the
  // slider's value. Reset is offered only when something is cropped.
  const insets = cropInsets(cropRegion)
  return (
    <SectionBlock title={t('sections.crop')} onReset={isCropped(cropRegion) ? () => onChange(defaultCropRegion) : undefined}>
      <div className="grid grid-cols-2 gap-2 *:gap-1.5 *:px-2.5">
        {boxSides.map((side) => (
          <ValueSlider key={side} label={t(`crop.${side}`)} value={insets[side]} min={0} max={50} step={1} formatValue={wholePercent} onChange={(value) => onChange(cropSide(cropRegion, side, value))} />
        ))}
      </div>
    </SectionBlock>
  )
}
