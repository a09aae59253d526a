/*
 * Edits how the pointer over the recording looks and how its clicks are marked. Values are read
 * from the editor state, and each control sends back just the settings it changes. Whether the
 * pointer is shown is the exception: that switch reads and reports through the separate cursor
 * prop. Styles contributed by extensions stand in the same grid as the built-in ones and are
 * stored in the same setting by their id.
 */
import type { CursorSettings, EditorState } from '../model/editor-state'
import { cursorImagePath, figmaCursorImagePath } from '../render/assets/cursor-assets'
import { getCursorPackScale } from '../render/scene/cursor-styles'
import { cursorClickEffects, type CursorClickEffect } from '../model/cursor'
import { useScopedTranslator } from '../shell/i18n'
import { Tip } from '../shell/ui/tip'
import { ChoiceGrid, PictureChoice, type ChoiceItemProps } from './choice-grid'
import { ColorSwatches } from './color-swatches'
import { useRemembered } from './panel-memory'
import { ContributedPicture } from './extensions/contributed-picture'
import { useExtensionHost } from './extensions/use-extension-host'
import { BlockHeading, SectionBlock, TextButton } from './section-block'
import { SettingSlider } from './setting-slider'
import { SwitchRow } from './switch-row'

/**
 * Each id is what goes into cursorStyle; the name beside it is shown untranslated. The constant
 * tuples also give CursorPicture its exact set of ids.
 */
const styles = [['macos', 'macOS'], ['tahoe', 'Tahoe'], ['tahoe-inverted', 'Tahoe Inverted'], ['dot', 'Dot'], ['figma', 'Minimal']] as const
/**
 * In upper case, because the chosen colour is put in upper case before it is looked up here.
 */
const effectColors = ['#2563EB', '#EF4444', '#F59E0B', '#22C55E', '#A855F7', '#EC4899', '#14B8A6', '#F97316']

/**
 * The list is written as an object so that the compiler can check it: satisfies reports a cursor
 * setting that is missing here, which Reset would otherwise silently pass over, and a key that is
 * no cursor setting. Object.keys gives plain strings, hence the cast.
 */
const resetKeys = Object.keys({
  showCursor: true, loopCursor: true, cursorStyle: true, cursorSize: true, cursorSmoothing: true,
  cursorSpringStiffnessMultiplier: true, cursorSpringDampingMultiplier: true, cursorSpringMassMultiplier: true,
  cursorMotionBlur: true, cursorClickEffect: true, cursorClickEffectColor: true, cursorClickEffectScale: true,
  cursorClickEffectOpacity: true, cursorClickEffectDurationMs: true, cursorClickBounce: true, cursorClickBounceDuration: true,
  cursorSway: true,
} satisfies Record<keyof CursorSettings, true>) as (keyof CursorSettings)[]

export interface CursorSectionProps {
  /**
   * Takes only the changed settings; the parent has to merge them into the state.
   */
  state: EditorState
  onChange: (settings: Partial<EditorState>) => void
  /** What Reset goes back to. */
  opened: EditorState
  /** The pointer as it is drawn in this recording, whose picture may hold one already. */
  cursor: { isShown: boolean; isUnavailable: boolean; onShownChange: (isShown: boolean) => void }
}

/** The pointer that is drawn over the recording. */
export function CursorSection({ state, onChange, opened, cursor }: CursorSectionProps) {
  const t = useScopedTranslator('settings')
  // Asked for at each render and drawn after the built-in styles. Their ids share one grid with
  // those, so an id that repeats a built-in one would check both tiles.
  const contributed = useExtensionHost().getContributedCursorStyles()
  // Reset copies the cursor settings from opened, not from fixed defaults: if cursorSize was 3 on
  // opening and is 5 now, it goes back to 3. All of them go out in a single onChange. An
  // unavailable pointer disables the two switches and adds a note, but the style and the sliders
  // stay usable.
  return (
    <>
      <SectionBlock title={t('sections.cursor')} onReset={() => onChange(Object.fromEntries(resetKeys.map((key) => [key, opened[key]])))}>
        <SwitchRow label={t('effects.showCursor')} checked={cursor.isShown} disabled={cursor.isUnavailable} onChange={cursor.onShownChange} />
        <SwitchRow label={t('effects.loopCursor')} checked={state.loopCursor} disabled={cursor.isUnavailable} onChange={(loopCursor) => onChange({ loopCursor })} />
        {cursor.isUnavailable && (
          <p role="note" className="rounded-lg border border-warning/40 bg-warning/10 px-3 py-2 text-xs leading-snug">
            {t('effects.cursorOverlayUnavailable')}
          </p>
        )}
        <ChoiceGrid label={t('effects.cursorStyle')} columns={4} value={state.cursorStyle}>
          {styles.map(([id, label]) => (
            <PictureTile key={id} value={id} label={label} onClick={() => onChange({ cursorStyle: id })}>
              <CursorPicture style={id} />
            </PictureTile>
          ))}
          {contributed.map(({ id, cursorStyle, resolvedDefaultUrl }) => (
            <PictureTile key={id} value={id} label={cursorStyle.label} onClick={() => onChange({ cursorStyle: id })}>
              <ContributedPicture source={resolvedDefaultUrl} className="size-7 object-contain" />
            </PictureTile>
          ))}
        </ChoiceGrid>
        <SettingSlider name="cursorSize" of={state} onChange={onChange} />
        <SettingSlider name="cursorMotionBlur" of={state} onChange={onChange} />
      </SectionBlock>
      <ClickEffectSettings state={state} onChange={onChange} />
      <div className="flex flex-col gap-2">
        <SettingSlider name="cursorClickBounce" of={state} onChange={onChange} />
        <SettingSlider name="cursorClickBounceDuration" of={state} onChange={onChange} />
        <SettingSlider name="cursorSway" of={state} onChange={onChange} />
      </div>
    </>
  )
}

/**
 * Picks the click effect, and behind a toggle its colour, size, opacity and duration. The toggle
 * depends on no effect, so these can be set while the effect is 'none'.
 */
function ClickEffectSettings({ state, onChange }: Pick<CursorSectionProps, 'state' | 'onChange'>) {
  const t = useScopedTranslator('settings')
  // The extra controls are hidden to begin with.
  const [isAdvanced, setIsAdvanced] = useRemembered('advanced click effects', () => false)
  const { cursorClickEffect, cursorClickEffectColor: color } = state
  return (
    <section aria-label={t('effects.cursorClickEffects.title')} className="flex flex-col gap-2">
      <BlockHeading title={t('effects.cursorClickEffects.title')}>
        <Tip text={isAdvanced ? t('effects.cursorClickEffects.advancedHide') : t('effects.cursorClickEffects.advancedShow')}>
          <TextButton aria-pressed={isAdvanced} onClick={() => setIsAdvanced(!isAdvanced)}>
            {t('effects.cursorClickEffects.advanced')}
          </TextButton>
        </Tip>
      </BlockHeading>
      <ChoiceGrid label={t('effects.cursorClickEffects.title')} columns={4} value={cursorClickEffect}>
        {cursorClickEffects.map((effect) => {
          // The text keys are put together from the effect's id, so each effect in the model needs
          // both a label and a description under that id. The tile is named by the label alone,
          // while its tip joins the two.
          const label = t(`effects.cursorClickEffects.${effect}.label`)
          return (
            <PictureTile
              key={effect}
              value={effect}
              label={label}
              tip={`${label} - ${t(`effects.cursorClickEffects.${effect}.description`)}`}
              onClick={() => onChange({ cursorClickEffect: effect })}
            >
              <ClickEffectGlyph effect={effect} color={color} />
            </PictureTile>
          )
        })}
      </ChoiceGrid>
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
          <SettingSlider name="cursorClickEffectScale" of={state} onChange={onChange} />
          <SettingSlider name="cursorClickEffectOpacity" of={state} onChange={onChange} />
          <SettingSlider name="cursorClickEffectDurationMs" of={state} onChange={onChange} />
        </>
      )}
    </section>
  )
}

/**
 * The tip repeats the label unless a longer one is given. The remaining props come last, so a
 * className among them would replace the tile's look and not add to it.
 */
const PictureTile = ({ label, tip = label, ...rest }: ChoiceItemProps & { label: string; tip?: string }) => (
  <Tip text={tip}>
    <PictureChoice aria-label={label} className="grid aspect-square place-items-center overflow-hidden rounded-xl" {...rest} />
  </Tip>
)

/**
 * Previews a built-in style; contributed ones bring their own picture.
 */
function CursorPicture({ style }: { style: (typeof styles)[number][0] }) {
  // The dot is drawn with CSS and has no image, so it must leave before a path is looked up.
  if (style === 'dot') return <span className="size-3.5 rounded-full border-[2.5px] border-[#0f172a] bg-white shadow-low" />
  // 'tahoe' and 'tahoe-inverted' share one arrow image, and the data-inverted attribute turns the
  // colours around for the latter.
  const path = style === 'figma' ? figmaCursorImagePath : cursorImagePath(style === 'macos' ? 'macos' : 'tahoe', 'arrow')
  // Scales the preview by the factor of its style: a factor of 1.5 would give 42 pixels.
  // max-w-none keeps the image from being shrunk to the tile's width, which would undo that.
  const side = 28 * getCursorPackScale(style)
  return (
    <img src={path} alt="" draggable={false} width={side} height={side} data-inverted={style === 'tahoe-inverted'} className="max-w-none object-contain drop-shadow-sm data-[inverted=true]:invert" />
  )
}

/** The rings of each effect as [radius, width, opacity]. */
const rings: Readonly<Record<Exclude<CursorClickEffect, 'none'>, readonly (readonly [number, number, number])[]>> = {
  ripple: [[13, 2, 0.72]],
  spotlight: [[13.5, 1.5, 0.3], [9.75, 1.7, 0.56]],
  echo: [[9, 1.8, 0.72], [14.5, 1.5, 0.4]],
}

/**
 * Draws a small still picture of an effect, in the effect colour now chosen, so the tiles follow a
 * change of colour.
 */
function ClickEffectGlyph({ effect, color }: { effect: CursorClickEffect; color: string }) {
  // 'none' has no entry in rings, so it must return first; this also narrows the type for the
  // lookup below. It takes the text colour, as there is no effect to tint.
  if (effect === 'none') {
    return (
      <svg viewBox="0 0 40 40" width={40} height={40} fill="none" stroke="currentColor" className="text-foreground/40">
        <circle cx={20} cy={20} r={11.5} strokeWidth={1.8} opacity={0.75} />
        <path d="M12.5 27.5 27.5 12.5" strokeWidth={2.2} strokeLinecap="round" opacity={0.92} />
      </svg>
    )
  }
  // The view box and the size are both 48, so one unit is one pixel. The outer echo ring has
  // radius 14.5 and width 1.5, so it reaches 15.25 from the centre at 24 and stays inside. The
  // radius serves as key, so no two rings of one effect may share it.
  return (
    <svg viewBox="0 0 48 48" width={48} height={48} fill="none" stroke={color} className="dark:brightness-150">
      {rings[effect].map(([radius, width, opacity]) => (
        <circle key={radius} cx={24} cy={24} r={radius} strokeWidth={width} opacity={opacity} />
      ))}
      {effect === 'echo' && <circle cx={24} cy={24} r={4.25} fill={color} stroke="none" opacity={0.22} />}
    </svg>
  )
}
