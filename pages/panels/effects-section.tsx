/*
 * Edits the colour look of clips and the transition that leads into them, for either the selected
 * clip or the whole video. buildClipLookModel condenses the document into the scope, the current
 * values and whether they are mixed; the sections below draw only from that model. Their changes
 * come back to EffectsSection, which picks the edit that suits the scope and passes it to onEdit.
 * A null stands for no effect or no transition on this whole path.
 */
import { toast } from 'sonner'
import { clipEffectPresets, isClipEffectActive, neutralClipEffect, type ClipEffect, type ClipEffectPreset } from '../model/clip-look'
import {
  buildClipLookModel, setClipEffect, setClipTransition, setEffectOfWholeVideo, setTransitionAtAllCuts, setTransitionOfWholeVideo,
  type ClipLookModel, type TransitionChoice,
} from '../model/clip-look-edits'
import { clipTransitionKinds, transitionDurationRange } from '../model/clip-transition'
import type { EditorDocument } from '../model/editor-document'
import { selectedId } from '../model/selection'
import { clearSelection } from '../model/selection-edits'
import type { TextKeyOf } from '../../locales/keys'
import { useI18n, useScopedTranslator, type Translator } from '../shell/i18n'
import { Button } from '../shell/ui/button'
import { Choice } from '../shell/ui/choice'
import { ChoiceGrid, PictureChoice, type ChoiceItemProps } from './choice-grid'
import { BlockHeading, SectionBlock, TextButton } from './section-block'
import type { OnEdit } from './on-edit'
import { ClipLookSlider } from './setting-slider'
import { ValueSlider } from './value-slider'

/** How a preset tints the stripe on its tile. The video's own looks are colour matrices. */
const swatchFilters: Readonly<Record<ClipEffectPreset, string>> = {
  none: 'none',
  bw: 'grayscale(1) contrast(1.1)',
  sepia: 'sepia(1)',
  vivid: 'saturate(1.45) contrast(1.08)',
  warm: 'sepia(0.25) saturate(1.2) hue-rotate(-8deg)',
  cool: 'saturate(1.1) hue-rotate(12deg) brightness(1.02)',
  faded: 'saturate(0.75) contrast(0.82) brightness(1.08)',
  dramatic: 'saturate(0.8) contrast(1.35)',
  vintage: 'sepia(0.55) contrast(0.88) brightness(1.04)',
}
/**
 * Runs through several hues, so that each filter has something to change.
 */
const swatch = 'linear-gradient(120deg, #fb923c, #facc15, #4ade80, #38bdf8, #818cf8)'

/**
 * Turns 800 into "0.8s".
 */
const seconds = (durationMs: number) => `${(durationMs / 1000).toFixed(1)}s`

/**
 * Joins the time in base 36 with five random characters, so that ids made within one millisecond
 * are unlikely to meet. slice(2, 7) skips the leading "0."; padEnd fills up short fractions: 0.5
 * is "0.i" in base 36 and gives "i0000".
 */
const newTransitionId = () => `transition-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`

/** The colours of the clips, and how one leads into the next. */
export function EffectsSection({ document, onEdit }: { document: EditorDocument; onEdit: OnEdit }) {
  const t = useScopedTranslator('settings')
  const { t: translate } = useI18n()
  // Null when there is nothing to style. The rest of the panel needs a model, so only a note is
  // shown then.
  const model = buildClipLookModel(document)
  if (!model) {
    return (
      <SectionBlock title={t('sections.effects')}>
        <p className="text-muted-foreground">{t('clipLook.noVideo')}</p>
      </SectionBlock>
    )
  }

  const selectedClipId = selectedId(document, 'clip')
  // The scope and the clip's id are those of this render, while the edit itself starts from the
  // current document.
  const setEffect = (effect: ClipEffect | null) =>
    onEdit((current) => (model.scope === 'clip' ? setClipEffect(current, selectedClipId, effect) : setEffectOfWholeVideo(current, effect)))
  // The id maker is handed over as a function, so the edit decides when an id is needed. The
  // assertion on selectedClipId holds only as long as the scope 'clip' comes with a selected clip.
  const setTransition = (choice: TransitionChoice | null) =>
    onEdit((current) =>
      model.scope === 'clip' ? setClipTransition(current, selectedClipId!, choice, newTransitionId) : setTransitionOfWholeVideo(current, choice, newTransitionId),
    )
  // Copies one clip's transition to the cuts and then confirms it with a toast. The count comes
  // from the model on show, and exactly one cut takes the singular text. These texts lie outside
  // the settings scope, hence translate in place of t.
  const useOnAllCuts = (choice: TransitionChoice) => {
    onEdit((current) => setTransitionAtAllCuts(current, choice, newTransitionId))
    toast.success(translate(model.cutCount === 1 ? 'editor.clipLook.appliedToCut' : 'editor.clipLook.appliedToCuts', undefined, { count: model.cutCount }))
  }

  // The scope follows the selection and is not stored by this panel. Choosing the whole video
  // therefore clears the selection, while one clip can be targeted only by selecting it, so that
  // option carries a hint until then.
  return (
    <>
      <SectionBlock title={t('sections.effects')}>
        <Choice
          label={t('clipLook.applyingTo')}
          value={model.scope}
          options={[
            { value: 'video', label: t('clipLook.targetWholeVideo') },
            {
              value: 'clip',
              label: model.selectedClipLabel ?? t('clipLook.targetOneClip'),
              unavailable: model.scope === 'video' ? t('clipLook.targetClipHint') : undefined,
            },
          ]}
          onChange={(scope) => scope === 'video' && onEdit((current) => ({ document: clearSelection(current) }))}
        />
      </SectionBlock>
      <LookSettings model={model} onChange={setEffect} />
      <TransitionSettings model={model} onChange={setTransition} onUseOnAllCuts={useOnAllCuts} />
    </>
  )
}

/**
 * Shows the presets and sliders of one look. When the clips differ, no preset is checked, and a
 * heading badge says so.
 */
function LookSettings({ model: { effect, effectMixed }, onChange }: { model: ClipLookModel; onChange: (effect: ClipEffect | null) => void }) {
  const t = useScopedTranslator('settings')
  // Gives the sliders values to stand on when there is no effect.
  const look = effect ?? neutralClipEffect
  // Each change starts from the whole look, so picking a preset keeps the brightness already set,
  // and moving a slider keeps the preset.
  const change = (settings: Partial<ClipEffect>) => {
    const changed = { ...look, ...settings }
    // A look that changes nothing is reported as null, so there is one way to say "no effect" and
    // Reset disappears once the controls are back at neutral.
    onChange(isClipEffectActive(changed) ? changed : null)
  }
  // Reset also appears for mixed clips, even if the effect in the model is not active, because
  // some of them may still have one.
  return (
    <section aria-label={t('clipLook.look')} className="flex flex-col gap-2">
      <BlockHeading title={t('clipLook.look')} badge={effectMixed ? t('clipLook.mixed') : undefined}>
        {(effectMixed || isClipEffectActive(effect)) && <TextButton onClick={() => onChange(null)}>{t('clipLook.reset')}</TextButton>}
      </BlockHeading>
      <ChoiceGrid label={t('clipLook.look')} columns={3} value={effectMixed ? null : look.preset}>
        {clipEffectPresets.map((preset) => (
          <ChoiceTile key={preset} value={preset} onClick={() => change({ preset })}>
            <span className="h-7 w-full rounded-md" style={{ background: swatch, filter: swatchFilters[preset] }} />
            {t(`clipLook.preset.${preset}`)}
          </ChoiceTile>
        ))}
      </ChoiceGrid>
      {(['brightness', 'contrast', 'saturation', 'blur'] as const).map((name) => (
        <ClipLookSlider key={name} name={name} of={look} onChange={change} />
      ))}
    </section>
  )
}

interface TransitionSettingsProps {
  model: ClipLookModel
  onChange: (choice: TransitionChoice | null) => void
  onUseOnAllCuts: (choice: TransitionChoice) => void
}

/**
 * Chooses the kind of transition and its length. Without a kind there is no length to set, so the
 * slider and the button are left out.
 */
function TransitionSettings({ model, onChange, onUseOnAllCuts }: TransitionSettingsProps) {
  const t = useScopedTranslator('settings')
  // durationMs is used even while kind is null: the first kind picked takes it along, and changing
  // the kind keeps the length.
  const { scope, transitionMixed, cutCount, transition: { kind, durationMs } } = model
  // The button for all cuts needs a kind, the scope of one clip and at least one cut. In the scope
  // of the whole video it would have nothing to add, as changes there already go to the whole
  // video.
  return (
    <SectionBlock title={t('clipLook.transitionIn')} badge={transitionMixed ? t('clipLook.mixed') : undefined}>
      <p className="text-xs text-muted-foreground">{boundaryHint(model, t)}</p>
      <ChoiceGrid label={t('clipLook.transitionIn')} columns={3} value={transitionMixed ? null : (kind ?? 'none')}>
        <ChoiceTile value="none" onClick={() => onChange(null)}>{t('clipLook.transitionNone')}</ChoiceTile>
        {clipTransitionKinds.map((each) => (
          <ChoiceTile key={each} value={each} onClick={() => onChange({ kind: each, durationMs })}>
            {t(`clipLook.transition.${each}`)}
          </ChoiceTile>
        ))}
      </ChoiceGrid>
      {kind && (
        <ValueSlider label={t('clipLook.duration')} value={durationMs} {...transitionDurationRange} formatValue={seconds} onChange={(value) => onChange({ kind, durationMs: value })} />
      )}
      {kind && scope === 'clip' && cutCount > 0 && (
        <Button variant="outline" size="sm" className="h-8 shadow-none" onClick={() => onUseOnAllCuts({ kind, durationMs })}>
          {t(cutCount === 1 ? 'clipLook.applyToCut' : 'clipLook.applyToCuts', undefined, { count: cutCount })}
        </Button>
      )}
    </SectionBlock>
  )
}

/**
 * Says where the transition will play. The order matters: one cut is also more than zero, so the
 * singular is tested first. For the whole video, 1 gives the singular text, 3 the text with its
 * count, and 0 the one about the start. The last three lines are reached only for a single clip:
 * its start, a cut before it, or else a change of speed.
 */
function boundaryHint({ scope, cutCount, isFirstClip, boundaryIsCut }: ClipLookModel, t: Translator<TextKeyOf<'settings'>>): string {
  if (scope === 'video' && cutCount === 1) return t('clipLook.boundaryWholeVideoCut')
  if (scope === 'video' && cutCount > 0) return t('clipLook.boundaryWholeVideo', undefined, { count: cutCount })
  if (scope === 'video') return t('clipLook.boundaryWholeVideoStart')
  if (isFirstClip) return t('clipLook.boundaryStart')
  if (boundaryIsCut) return t('clipLook.boundaryCut')
  return t('clipLook.boundarySpeed')
}

/**
 * Named by its own text, so it needs neither an aria-label nor a tip. A className in the props
 * would replace the one here.
 */
const ChoiceTile = (props: ChoiceItemProps) => (
  <PictureChoice
    className="flex min-h-9 flex-col items-center justify-center gap-1 rounded-lg p-1 text-[11px] font-medium text-muted-foreground hover:text-foreground aria-checked:text-accent-text"
    {...props}
  />
)
