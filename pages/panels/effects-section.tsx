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
const swatch = 'linear-gradient(120deg, #fb923c, #facc15, #4ade80, #38bdf8, #818cf8)'

const seconds = (durationMs: number) => `${(durationMs / 1000).toFixed(1)}s`

const newTransitionId = () => `transition-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 7).padEnd(5, '0')}`

/** The colours of the clips, and how one leads into the next. */
export function EffectsSection({ document, onEdit }: { document: EditorDocument; onEdit: OnEdit }) {
  const t = useScopedTranslator('settings')
  const { t: translate } = useI18n()
  const model = buildClipLookModel(document)
  if (!model) return <p className="text-muted-foreground">{t('clipLook.noVideo')}</p>

  const selectedClipId = selectedId(document, 'clip')
  const setEffect = (effect: ClipEffect | null) =>
    onEdit((current) => (model.scope === 'clip' ? setClipEffect(current, selectedClipId, effect) : setEffectOfWholeVideo(current, effect)))
  const setTransition = (choice: TransitionChoice | null) =>
    onEdit((current) =>
      model.scope === 'clip' ? setClipTransition(current, selectedClipId!, choice, newTransitionId) : setTransitionOfWholeVideo(current, choice, newTransitionId),
    )
  const useOnAllCuts = (choice: TransitionChoice) => {
    onEdit((current) => setTransitionAtAllCuts(current, choice, newTransitionId))
    toast.success(translate('editor.clipLook.appliedToCuts', undefined, { count: model.cutCount }))
  }

  return (
    <>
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
      <LookSettings model={model} onChange={setEffect} />
      <TransitionSettings model={model} onChange={setTransition} onUseOnAllCuts={useOnAllCuts} />
    </>
  )
}

function LookSettings({ model: { effect, effectMixed }, onChange }: { model: ClipLookModel; onChange: (effect: ClipEffect | null) => void }) {
  const t = useScopedTranslator('settings')
  const look = effect ?? neutralClipEffect
  const change = (settings: Partial<ClipEffect>) => {
    const changed = { ...look, ...settings }
    onChange(isClipEffectActive(changed) ? changed : null)
  }
  return (
    <section aria-label={t('clipLook.look')} className="flex flex-col gap-2">
      <BlockHeading title={t('clipLook.look')}>
        <span className="flex items-center gap-1">
          {effectMixed && <MixedBadge />}
          {(effectMixed || isClipEffectActive(effect)) && <TextButton onClick={() => onChange(null)}>{t('clipLook.reset')}</TextButton>}
        </span>
      </BlockHeading>
      <div className="grid grid-cols-3 gap-1.5">
        {clipEffectPresets.map((preset) => (
          <ChoiceTile key={preset} isSelected={!effectMixed && look.preset === preset} onClick={() => change({ preset })}>
            <span className="h-7 w-full rounded-md" style={{ background: swatch, filter: swatchFilters[preset] }} />
            {t(`clipLook.preset.${preset}`)}
          </ChoiceTile>
        ))}
      </div>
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

function TransitionSettings({ model, onChange, onUseOnAllCuts }: TransitionSettingsProps) {
  const t = useScopedTranslator('settings')
  const { scope, transitionMixed, cutCount, transition: { kind, durationMs } } = model
  return (
    <SectionBlock title={t('clipLook.transitionIn')}>
      <p className="flex items-center gap-2 text-xs text-muted-foreground">
        {transitionMixed && <MixedBadge />}
        {boundaryHint(model, t)}
      </p>
      <div className="grid grid-cols-3 gap-1.5">
        <ChoiceTile isSelected={!kind && !transitionMixed} onClick={() => onChange(null)}>{t('clipLook.transitionNone')}</ChoiceTile>
        {clipTransitionKinds.map((each) => (
          <ChoiceTile key={each} isSelected={each === kind} onClick={() => onChange({ kind: each, durationMs })}>
            {t(`clipLook.transition.${each}`)}
          </ChoiceTile>
        ))}
      </div>
      {kind && (
        <ValueSlider label={t('clipLook.duration')} value={durationMs} {...transitionDurationRange} formatValue={seconds} onChange={(value) => onChange({ kind, durationMs: value })} />
      )}
      {kind && scope === 'clip' && cutCount > 0 && (
        <Button variant="outline" size="sm" className="h-8 shadow-none" onClick={() => onUseOnAllCuts({ kind, durationMs })}>
          {t('clipLook.applyToCuts', undefined, { count: cutCount })}
        </Button>
      )}
    </SectionBlock>
  )
}

function boundaryHint({ scope, cutCount, isFirstClip, boundaryIsCut }: ClipLookModel, t: Translator<TextKeyOf<'settings'>>): string {
  if (scope === 'video' && cutCount > 0) return t('clipLook.boundaryWholeVideo', undefined, { count: cutCount })
  if (scope === 'video') return t('clipLook.boundaryWholeVideoStart')
  if (isFirstClip) return t('clipLook.boundaryStart')
  if (boundaryIsCut) return t('clipLook.boundaryCut')
  return t('clipLook.boundarySpeed')
}

function MixedBadge() {
  const t = useScopedTranslator('settings')
  return <span className="rounded-full bg-muted px-2 py-0.5 text-[11px] font-medium text-muted-foreground">{t('clipLook.mixed')}</span>
}

const ChoiceTile = ({ isSelected, ...rest }: { isSelected: boolean; children: React.ReactNode; onClick: () => void }) => (
  <button
    type="button"
    aria-pressed={isSelected}
    className="flex min-h-9 flex-col items-center justify-center gap-1 rounded-lg bg-muted p-1 text-[11px] font-medium text-muted-foreground transition-colors hover:text-foreground aria-pressed:bg-accent-soft aria-pressed:text-accent-text aria-pressed:ring-2 aria-pressed:ring-accent-text aria-pressed:ring-inset"
    {...rest}
  />
)
