/*
 * Renders the studio in which the intro and the outro are set up, each on its own tab. The
 * settings are owned by the caller: a field hands up a partial change, which is merged into the
 * active side and then into the config, and the whole config goes to `onChange`. The state kept
 * here is mainly the run of the preview, which Play and a newly chosen animation start. The hook
 * for downloads is called in the dialog, above the content that is keyed by tab, so a change of
 * tab does not mount it anew.
 */
import { Dialog, Tabs } from 'radix-ui'
import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { cardAnimationOptions, cardContainerOptions, cardLayoutOptions, cardPositionOptions } from '../../cards/card-presets'
import { cardSettingRanges, cardShowsSomething, type CardAudio, type IntroOutroConfig, type IntroOutroSide, type CardBand } from '../../model/cards'
import { ValueSlider } from '../../panels/value-slider'
import { percent } from '../../panels/value-texts'
import { Button } from '../../shell/ui/button'
import { DialogContent, DialogTitle } from '../../shell/ui/dialog'
import { Input } from '../../shell/ui/fields'
import { Switch } from '../../shell/ui/switch'
import { TabsList, TabsTrigger } from '../../shell/ui/tabs'
import { CardAiEditor } from './card-ai-editor'
import { CardDownloadRow } from './card-download-row'
import { IntroOutroCardPreview } from './card-preview'
import { CardSoundPicker } from './card-sound-picker'
import { LogoPicker } from './logo-picker'
import { ColorField } from '../../panels/color-field'
import { OptionChips, StudioField } from './studio-fields'
import { useCardDownload, type DownloadSide } from './use-card-download'
import { VideoClipPicker } from './video-clip-picker'

export interface IntroOutroStudioDialogProps {
  open: boolean
  onClose: () => void
  config: IntroOutroConfig
  /**
   * Gets the whole config with each edit, the side that was not edited included.
   */
  onChange: (config: IntroOutroConfig) => void
  /** The film's width by its height. */
  frameRatio: number
  activeTab: CardBand
  onTabChange: (tab: CardBand) => void
  /**
   * Without it the studio has no row for downloads.
   */
  onDownloadSide?: DownloadSide
}

const bands = [{ band: 'intro', label: 'Intro' }, { band: 'outro', label: 'Outro' }] as const
const modeOptions = [{ value: 'card', label: 'Logo card' }, { value: 'video', label: 'Video clip' }] as const

/** Where the cards before and after the recording are designed. */
export function IntroOutroStudioDialog({ open, onClose, ...studio }: IntroOutroStudioDialogProps) {
  const { config, activeTab, onTabChange, onDownloadSide } = studio
  // A hook has to be called on every render, so this one is called even when no download is
  // offered. Its result is then withheld from the studio below.
  const downloads = useCardDownload(onDownloadSide, open)
  return (
    <Dialog.Root open={open} onOpenChange={(opens) => !opens && onClose()}>
      <DialogContent aria-describedby={undefined} className="flex h-[min(92vh,780px)] max-w-5xl flex-col gap-0 overflow-hidden p-0">
        <Tabs.Root value={activeTab} onValueChange={(tab) => onTabChange(tab as CardBand)} className="flex min-h-0 flex-1 flex-col">
          <header className="flex shrink-0 items-center gap-4 border-b py-3 pr-14 pl-5">
            <DialogTitle className="text-[15px]">Intro / Outro Studio</DialogTitle>
            <TabsList className="ml-auto">
              {bands.map(({ band, label }) => (
                <TabsTrigger key={band} value={band}>
                  {label}
                  <span data-on={config[band].enabled} className="size-1.5 rounded-full bg-border-strong data-[on=true]:bg-success" />
                </TabsTrigger>
              ))}
            </TabsList>
          </header>
          <Tabs.Content value={activeTab} tabIndex={-1} className="grid min-h-0 flex-1 grid-cols-2 outline-none lg:grid-cols-[3fr_2fr]">
            <Studio key={activeTab} {...studio} downloads={onDownloadSide && downloads} />
          </Tabs.Content>
        </Tabs.Root>
        <footer className="flex shrink-0 items-center justify-between border-t px-5 py-3">
          <p className="text-xs text-muted-foreground">Changes save automatically with your project.</p>
          <Button onClick={onClose}>Done</Button>
        </footer>
      </DialogContent>
    </Dialog.Root>
  )
}

/** Whoever gives a card its text or clip wants it in the film; who looks at choices does not yet. */
function begunSide(before: IntroOutroSide, side: IntroOutroSide): IntroOutroSide {
  // Removing the clip does not count, nor does choosing the one that is already there.
  const hasNewClip = side.videoPath !== '' && side.videoPath !== before.videoPath
  // Only the step from nothing to something counts. Typing on in a card that has its text does not
  // switch it on again after the user has switched it off.
  const hasFirstText = cardShowsSomething(side, '') && !cardShowsSomething(before, '')
  // This only ever switches on. Turning the switch off passes through here as well, and holds
  // because neither the clip nor the text changes with it.
  return hasNewClip || hasFirstText ? { ...side, enabled: true } : side
}

interface StudioProps extends Pick<IntroOutroStudioDialogProps, 'config' | 'onChange' | 'frameRatio' | 'activeTab'> {
  downloads: ReturnType<typeof useCardDownload> | undefined
}

/**
 * Keyed by the tab, so the other tab mounts a new studio. That ends a running preview, and a file
 * that is read too late for the old tab is dropped, as its ref is null by then.
 */
function Studio({ config, onChange, frameRatio, activeTab, downloads }: StudioProps) {
  const side = config[activeTab]
  // A file may be chosen for long. What it becomes part of is the config as it is then; none once the studio is closed.
  const current = useRef<IntroOutroConfig | null>(null)
  // The cleanup also runs when the config changes, but the next effect fills the ref again in the
  // same commit. It stays null only after unmounting.
  useLayoutEffect(() => {
    current.current = config
    return () => {
      current.current = null
    }
  }, [config])
  // An edit is a function of the config at the time of the call. If a brand name is typed while a
  // sound is being read, the sound is merged into the config that has the name. Two calls before
  // the next render would both start from the same config, and the second would undo the first, so
  // changes that belong together go into one call.
  const change = (edit: (before: IntroOutroConfig) => IntroOutroConfig) => {
    if (current.current) onChange(edit(current.current))
  }
  // The side is compared before and after the edit, which is how a first text or a new clip also
  // enables it, in the same change.
  const editSide = (edit: (side: IntroOutroSide) => Partial<IntroOutroSide>) => change((before) => {
    const edited = before[activeTab]
    return { ...before, [activeTab]: begunSide(edited, { ...edited, ...edit(edited) }) }
  })
  const setSide = (changes: Partial<IntroOutroSide>) => editSide(() => changes)
  // Audio is an object within the side and needs a merge of its own: `{ volume: 0.5 }` alone would
  // otherwise drop the mode, the track and the data.
  const setAudio = (changes: Partial<CardAudio>) => editSide(({ audio }) => ({ audio: { ...audio, ...changes } }))
  // Both cards share the logo, so it is set on the config, but only the side being edited is
  // enabled by it. Removing the logo leaves `enabled` as it was.
  const setLogo = (logoDataUrl: string) =>
    change((before) => ({ ...before, logoDataUrl, [activeTab]: { ...before[activeTab], enabled: before[activeTab].enabled || logoDataUrl !== '' } }))
  const [run, setRun] = useState<number | null>(null)
  // Each call gives another number, from null to 1 and from 1 to 2, so playing during a run starts
  // the card and its sound from the beginning. After a stop it counts from 1 again.
  const play = () => setRun((before) => (before ?? 0) + 1)
  // Must stay the same function across renders. The canvas gets it as `onEnded` and has it among
  // the dependencies of its effect, so a new one would start a playing card anew.
  const stop = useCallback(() => setRun(null), [])
  const isCard = side.mode === 'card'

  return (
    <>
      <div className="flex min-h-0 flex-col gap-4 overflow-y-auto p-5">
        <div className="flex h-4 items-center justify-between">
          <h2 className="text-[11px] font-semibold tracking-wide text-muted-foreground uppercase">{activeTab} preview</h2>
          <label className="flex items-center gap-2">
            Enabled
            <Switch aria-label="Enabled" checked={side.enabled} onCheckedChange={(enabled) => setSide({ enabled })} />
          </label>
        </div>
        <OptionChips label="Type" options={modeOptions} value={side.mode} onSelect={(mode) => setSide({ mode })} />
        {isCard ? (
          <>
            <IntroOutroCardPreview side={side} logoDataUrl={config.logoDataUrl} frameRatio={frameRatio} run={run} onPlay={play} onStop={stop} />
            {downloads && <CardDownloadRow activeTab={activeTab} downloads={downloads} />}
          </>
        ) : (
          <VideoClipPicker side={side} onChange={(videoPath) => setSide({ videoPath })} />
        )}
      </div>
      <div className="grid min-h-0 content-start gap-6 overflow-y-auto border-l p-5">
        {isCard && <CardSettings logoDataUrl={config.logoDataUrl} setLogo={setLogo} side={side} setSide={setSide} onAnimate={play} />}
        <StudioField title="Sound"><CardSoundPicker isClip={!isCard} audio={side.audio} setAudio={setAudio} /></StudioField>
      </div>
    </>
  )
}

interface CardSettingsProps {
  logoDataUrl: string
  setLogo: (logoDataUrl: string) => void
  side: IntroOutroSide
  /**
   * Merged into the side one level deep, so nested settings such as `text` and `background` have
   * to be passed whole.
   */
  setSide: (changes: Partial<IntroOutroSide>) => void
  /** The card moves in another way, and shows how. */
  onAnimate: () => void
}

function CardSettings({ logoDataUrl, setLogo, side, setSide, onAnimate }: CardSettingsProps) {
  const { text } = side
  // Fills in the fields that do not change: a new tagline keeps the brand name and the colour.
  const setText = (changes: Partial<IntroOutroSide['text']>) => setSide({ text: { ...text, ...changes } })
  return (
    <>
      <StudioField title="Logo"><LogoPicker logoDataUrl={logoDataUrl} onChange={setLogo} /></StudioField>
      <StudioField title="Layout"><OptionChips label="Layout" options={cardLayoutOptions} value={side.layout} onSelect={(layout) => setSide({ layout })} /></StudioField>
      <StudioField title="Brand text">
        <Input aria-label="Brand name" placeholder="Brand name" value={text.brandName} onChange={(event) => setText({ brandName: event.target.value })} />
        <Input aria-label="Tagline" placeholder="Tagline" value={text.tagline} onChange={(event) => setText({ tagline: event.target.value })} />
        <ColorField label="Text color" value={text.color} onChange={(color) => setText({ color })} />
      </StudioField>
      <StudioField title="Animation">
        <OptionChips
          label="Animation"
          options={cardAnimationOptions}
          value={side.customAnimation ? null : side.preset}
          onSelect={(preset) => {
            // A custom animation leaves no preset marked as chosen, so it is cleared in the same
            // change that sets the preset.
            setSide({ preset, customAnimation: null })
            // Begins a new run even if one is playing, so the chosen movement is seen from its
            // start.
            onAnimate()
          }}
        />
      </StudioField>
      <StudioField title="Edit with AI">
        <CardAiEditor
          side={side}
          setSide={(changes) => {
            // Whatever this editor changes, the card plays afterwards, even if the movement is the
            // same.
            setSide(changes)
            onAnimate()
          }}
          logoDataUrl={logoDataUrl}
        />
      </StudioField>
      <StudioField title="Position"><OptionChips label="Position" options={cardPositionOptions} value={side.position} onSelect={(position) => setSide({ position })} /></StudioField>
      <StudioField title="Logo container">
        <OptionChips label="Logo container" options={cardContainerOptions} value={side.logoContainer} onSelect={(logoContainer) => setSide({ logoContainer })} />
        {side.logoContainer === 'panel' && (
          <ValueSlider label="Panel padding" {...cardSettingRanges.logoPadding} step={0.01} value={side.logoPadding} formatValue={percent} onChange={(logoPadding) => setSide({ logoPadding })} />
        )}
      </StudioField>
      <StudioField title="Background"><BackgroundSettings side={side} setSide={setSide} /></StudioField>
      <StudioField title="Timing & size">
        <ValueSlider label="Duration" {...cardSettingRanges.durationMs} step={100} value={side.durationMs} formatValue={(ms) => `${(ms / 1000).toFixed(1)}s`} onChange={(durationMs) => setSide({ durationMs })} />
        <ValueSlider label="Logo size" {...cardSettingRanges.size} step={0.05} value={side.size} formatValue={percent} onChange={(size) => setSide({ size })} />
      </StudioField>
    </>
  )
}

const backgroundOptions = [{ value: 'gradient', label: 'Gradient' }, { value: 'solid', label: 'Solid' }] as const

function BackgroundSettings({ side: { background }, setSide }: Pick<CardSettingsProps, 'side' | 'setSide'>) {
  // Makes a new object for each change, which the canvas relies on: it draws its kept background
  // again only when it gets another object. The second colour and the angle stay in the settings
  // while the type is solid, so they are back when the gradient is chosen again.
  const set = (changes: Partial<IntroOutroSide['background']>) => setSide({ background: { ...background, ...changes } })
  // A solid background has a single colour, so the second colour and the angle are offered for a
  // gradient only. Glow and vignette apply to both types.
  const isGradient = background.type === 'gradient'
  return (
    <>
      <OptionChips label="Background" options={backgroundOptions} value={background.type} onSelect={(type) => set({ type })} />
      <ColorField label={isGradient ? 'Color 1' : 'Color'} value={background.color1} onChange={(color1) => set({ color1 })} />
      {isGradient && (
        <>
          <ColorField label="Color 2" value={background.color2} onChange={(color2) => set({ color2 })} />
          <ValueSlider label="Angle" {...cardSettingRanges.angle} step={5} value={background.angle} formatValue={(angle) => `${Math.round(angle)}°`} onChange={(angle) => set({ angle })} />
        </>
      )}
      <ValueSlider label="Glow" {...cardSettingRanges.glow} step={0.02} value={background.glow} formatValue={percent} onChange={(glow) => set({ glow })} />
      <ValueSlider label="Vignette" {...cardSettingRanges.vignette} step={0.02} value={background.vignette} formatValue={percent} onChange={(vignette) => set({ vignette })} />
    </>
  )
}
