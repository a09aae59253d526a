/*
 * Lets the user choose who speaks the script and how, asks for the take and shows what came of it.
 * Engine, voice, language and pace are the narration's choices, while progress, error, pacing and
 * the draft belong to the work that is open. The controls write to these two through
 * `chooseVoice`, `chooseGender`, `narration.choose` and `voiceScript`, and the components draw
 * themselves anew from what they read there. While a take is made, the choices are locked and the
 * player is hidden.
 */
import { WaveformIcon } from '@phosphor-icons/react'
import { useEffect, useState } from 'react'
import { Button } from '../../shell/ui/button'
import { Choice } from '../../shell/ui/choice'
import { Failure } from '../failure'
import { LabelledSelect } from '../labelled-select'
import { languageOptions, narrationLanguages } from '../narration-choices'
import { useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { TakePlayer } from '../take-player'
import { chooseGender, chooseVoice } from './choose-voice'
import { PaceNotice } from './pace-notice'
import { voiceScript } from './voice-script'
import { voiceDisplayName, voiceGender, voicesOfGender } from './voices'

const paces = [1, 1.1, 1.2, 1.3, 1.5]
/**
 * Keeps one decimal, so that 1 reads "1.0×" beside "1.1×".
 */
const paceText = (pace: number) => `${pace.toFixed(1)}×`

/** The studio's second step: has the script spoken. */
export function VoiceStep() {
  const { narration } = useNarrationPanel()
  const { isGenerating, isEditing, error, pacing } = useNarrationWork(({ voice }) => voice)
  const { script, audioPath } = useNarrationWork(({ draft }) => draft)
  const t = useTexts()
  // An old take stays in the draft while a new one is made, hence the separate checks of
  // `isGenerating` below.
  const hasTake = audioPath !== null
  return (
    <>
      {!isGenerating && <TakePlayer />}
      {!hasTake || isGenerating || isEditing ? <VoiceSettings /> : <VoiceSummary />}
      <OtherNarrator />
      <GenerateButton />
      <Failure text={error} />
      {pacing && <PaceNotice pacing={pacing} />}
      {script.trim() === '' && (
        <Button variant="ghost" className="self-start" onClick={() => narration.openStudio(1)}>{t('voice.noScript')}</Button>
      )}
      {hasTake && !isGenerating && (
        <Button variant="secondary" className="self-end" onClick={() => narration.openStudio(3)}>{t('voice.next')}</Button>
      )}
    </>
  )
}

/**
 * Stands both in the settings and in the summary, so the narrator can be changed without opening
 * the settings.
 */
function GenderChoice() {
  const { narration } = useNarrationPanel()
  // The gender is not stored. It follows from the voice, so the two cannot disagree.
  const { engine, voice } = useNarration(({ choices }) => choices)
  const isGenerating = useNarrationWork((state) => state.voice.isGenerating)
  const t = useTexts()
  // Spreading `false` adds no key, so `unavailable` is there only for a gender without a voice in
  // this engine.
  const options = (['female', 'male'] as const).map((value) => ({
    value, label: t(`voice.${value}`), ...(voicesOfGender(engine, value).length === 0 && { unavailable: t('voice.noSuchVoice') }),
  }))
  return <Choice label={t('voice.narrator')} value={voiceGender(engine, voice)} options={options} disabled={isGenerating} onChange={(gender) => chooseGender(narration, gender)} />
}

function VoiceSettings() {
  const { narration } = useNarrationPanel()
  const { engine, voice, lang, pace } = useNarration(({ choices }) => choices)
  const isGenerating = useNarrationWork((state) => state.voice.isGenerating)
  const t = useTexts()
  // Lists just the voices of the present voice's gender: with 'rahul' chosen, the six male ones.
  // The other six are reached through `GenderChoice`.
  const voices = voicesOfGender(engine, voiceGender(engine, voice)).map(({ id }) => ({ value: id, label: voiceDisplayName(engine, id) }))
  return (
    <div className="grid gap-3">
      <GenderChoice />
      <Choice label={t('voice.voice')} value={voice} options={voices} columns={3} disabled={isGenerating} onChange={(id) => chooseVoice(narration, id)} />
      <div className="grid grid-cols-2 gap-2">
        <LabelledSelect label={t('language')} value={lang} options={languageOptions} disabled={isGenerating} onChange={(chosen) => narration.choose({ lang: chosen })} />
        <LabelledSelect
          label={t('voice.speed')} hint={t('voice.speedHint')} value={String(pace)} disabled={isGenerating}
          options={paces.map((value) => ({ value: String(value), label: paceText(value) }))}
          onChange={(chosen) => narration.choose({ pace: Number(chosen) })}
        />
      </div>
    </div>
  )
}

/** Who has spoken the take, in a line. */
function VoiceSummary() {
  const work = useNarration((state) => state.work)
  // These are the present choices, not the settings stored with the take. After a change of gender
  // the line already names the new voice.
  const { engine, voice, lang, pace } = useNarration(({ choices }) => choices)
  const t = useTexts()
  return (
    <div className="grid gap-3">
      <div className="flex items-center justify-between gap-3 rounded-xl bg-muted px-3.5 py-2.5">
        <p className="min-w-0">
          {voiceDisplayName(engine, voice)}
          <span className="mt-0.5 block text-xs text-muted-foreground">{narrationLanguages[lang] ?? lang} · {paceText(pace)}</span>
        </p>
        <Button variant="outline" size="sm" onClick={() => work.setVoice({ isEditing: true })}>{t('voice.edit')}</Button>
      </div>
      <GenderChoice />
    </div>
  )
}

/** In some languages a script tells who speaks it. */
function OtherNarrator() {
  const { narration } = useNarrationPanel()
  const { engine, voice } = useNarration(({ choices }) => choices)
  const writtenFor = useNarrationWork(({ draft }) => draft.scriptGender)
  const t = useTexts()
  // A script written for 'female' brings the notice up while 'rahul' is chosen. It goes when a
  // female voice is chosen or the script is rewritten. A script without a gender never shows it.
  if (!writtenFor || writtenFor === voiceGender(engine, voice)) return null
  return (
    <div className="flex items-center justify-between gap-3 rounded-xl bg-warning/10 py-2 pr-2 pl-3 text-xs leading-snug">
      {t('voice.writtenFor', { gender: writtenFor })}
      <Button variant="outline" size="sm" onClick={() => narration.openStudio(1)}>{t('voice.rewrite')}</Button>
    </div>
  )
}

function GenerateButton() {
  const { narration } = useNarrationPanel()
  // The click passes on the work that was open then, so the take reaches its own recording even if
  // another is opened meanwhile.
  const work = useNarration((state) => state.work)
  const { engine, voice, lang } = useNarration(({ choices }) => choices)
  const { isGenerating, progress, askedAtMs } = useNarrationWork((state) => state.voice)
  const { script, audioPath, takeVoice } = useNarrationWork(({ draft }) => draft)
  const t = useTexts()
  const hasTake = audioPath !== null
  // Compares the voice alone: a take by 'ritu' with 'neha' chosen offers Neha by name, while a new
  // pace or language keeps the plain label. A take whose voice is not known counts as no other
  // voice.
  const isOtherVoice = hasTake && takeVoice !== null && takeVoice !== voice
  // The button steps back only when there is a take in the chosen voice and none is being made.
  const isEmphasised = !hasTake || isGenerating || isOtherVoice
  const label = !hasTake ? t('voice.generate') : isOtherVoice ? t('voice.regenerateAs', { voice: voiceDisplayName(engine, voice) }) : t('voice.regenerate')
  return (
    <Button
      size="lg" variant={isEmphasised ? 'default' : 'secondary'} disabled={isGenerating || script.trim() === ''}
      onClick={() => void voiceScript(narration, work, script, lang)}
    >
      <WaveformIcon size={16} weight="bold" className={isGenerating ? 'animate-blink' : undefined} />
      {isGenerating ? <span aria-live="polite">{progress || t('voice.generating')} <Elapsed sinceMs={askedAtMs} /></span> : label}
    </Button>
  )
}

/**
 * Whole seconds since the take was asked for. `sinceMs` must come from `performance.now()` as
 * well, since `Date.now()` counts from another origin.
 */
function Elapsed({ sinceMs }: { sinceMs: number }) {
  const [nowMs, setNowMs] = useState(() => performance.now())
  useEffect(() => {
    // Four ticks a second keep the number close to the clock, where a tick of one second could
    // drift and skip a number.
    const ticking = setInterval(() => setNowMs(performance.now()), 250)
    // Without this the timer would go on after the take has come and the counter is gone.
    return () => clearInterval(ticking)
  }, [])
  // 3749 ms shows as 3s. The count is hidden from screen readers because it stands in a live
  // region, which would otherwise announce each second.
  return <span aria-hidden className="tabular">{Math.max(0, Math.floor((nowMs - sinceMs) / 1000))}s</span>
}
