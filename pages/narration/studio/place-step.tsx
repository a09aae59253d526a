/*
 * Lets the user choose where the voice take starts in the video, hear both together and put the
 * take on the timeline. PlaceStep leads back to step 2 while there is no take; otherwise it mounts
 * TakePlace, which keeps the take's length and the wish for a preview in local state, while the
 * start goes to the work's store. Player, sync hook and placing share one audio element. Once the
 * take is placed, the preview controls give way to its sound settings and to hints about the
 * recorded voice and the avatar.
 */
import { SpeakerHighIcon, SpeakerSlashIcon, WarningIcon } from '@phosphor-icons/react'
import { useRef, useState, type ReactNode } from 'react'
import { clampRange } from '../../model/values'
import { percent } from '../../panels/value-texts'
import { recordEditorAction } from '../../shell/action-log'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Slider } from '../../shell/ui/slider'
import { Tip } from '../../shell/ui/tip'
import { useFilm, useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { overhangOf, placeOfTake } from '../placed-take'
import { TakePlayer } from '../take-player'
import { PaceNotice } from '../voice/pace-notice'
import { formatMinSec } from '../wording'
import { useSyncedTake } from './use-synced-take'

/** The studio's third step: tries the take against the video and puts it on the timeline. */
export function PlaceStep() {
  const { narration } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const audioPath = useNarrationWork(({ draft }) => draft.audioPath)
  const t = useTexts()
  if (audioPath === null) {
    return <Button variant="ghost" className="h-auto py-2 text-left leading-snug whitespace-normal" onClick={() => narration.openStudio(2)}>{t('place.noTake')}</Button>
  }
  // The key mounts TakePlace anew for another recording or another audio file, so that a length or
  // an armed preview from the former take is not carried over.
  return <TakePlace key={`${work.recordingPath} ${audioPath}`} audioPath={audioPath} />
}

function TakePlace({ audioPath }: { audioPath: string }) {
  const { narration, editor } = useNarrationPanel()
  const work = useNarration((state) => state.work)
  const { isPlaced, isOlderPlaced, startSec } = placeOfTake(useNarrationWork((state) => state), useFilm(({ narrationOnTimeline }) => narrationOnTimeline))
  const pacing = useNarrationWork(({ voice }) => voice.pacing)
  const t = useTexts()
  // TakePlayer renders the element into this ref, useSyncedTake drives it from the playhead, and
  // putAt pauses it.
  const audio = useRef<HTMLAudioElement>(null)
  // Null until the player reports the length from the file's metadata. The buttons that place the
  // take stay disabled until then.
  const [lengthSec, setLengthSec] = useState<number | null>(null)
  const [isWanted, setIsWanted] = useState(false)
  // Derived, so the preview ends by itself as soon as the take counts as placed, whichever way it
  // got onto the timeline.
  const isArmed = isWanted && !isPlaced
  // Arming silences the recording and seeks the video to the start. When isArmed falls or this
  // step unmounts, the hook's cleanup pauses the take and unmutes the recording.
  useSyncedTake(audio, isArmed, narration, work)

  const timelineDurationSec = useFilm((film) => film.timelineDurationSec)
  const time = formatMinSec(startSec)
  // A function, so that the playhead is read at the click and not at the last render. With a
  // timeline of 60 s, a playhead at 61.2 gives 60.
  const playhead = () => clampRange(editor.playheadSec, 0, timelineDurationSec)
  // The sync loop reads the start from the store on each frame, so a change while armed moves the
  // take at once. With the playhead at 12 s, moving the start from 4 to 10 takes the audio from 8
  // s back to 2 s.
  const setStart = (seconds: number) => work.store.setState({ startSec: seconds })
  const putAt = (seconds: number) => {
    // The clip cannot be added without its length. The callers write to the action log after this
    // return too, so their buttons must stay disabled while the length is null, or the log would
    // tell of a placement that never happened.
    if (lengthSec === null) return
    // The take may be playing by its own button, without the sync that would pause it. The player
    // is hidden once the take is placed, but stays mounted, so the sound would go on with no
    // button to stop it.
    audio.current?.pause()
    // Without this the wish would outlast the placing, and the preview would arm itself again if
    // the take later left the timeline.
    setIsWanted(false)
    setStart(seconds)
    editor.addNarration(audioPath, seconds, lengthSec)
  }
  const add = () => {
    putAt(startSec)
    recordEditorAction('narration-added-to-timeline', { startSec, durationSec: lengthSec })
  }
  const moveToPlayhead = () => {
    // Read once, so that the clip and the log get the same second even while the video is playing.
    const seconds = playhead()
    putAt(seconds)
    recordEditorAction('narration-moved-to-playhead', { startSec: seconds })
  }

  return (
    <>
      <TakePlayer ref={audio} isHidden={isPlaced} onLength={setLengthSec} />
      {/* The studio comes here by itself, and the take is not on the timeline as usual. */}
      {!isPlaced && pacing && pacing.became !== 'paced' && <PaceNotice pacing={pacing} />}
      {!isPlaced && (
        <section aria-label={t('place.syncPreview')} className="grid gap-2">
          <h3 className="flex items-baseline justify-between text-[13px] font-semibold">
            {t('place.syncPreview')}
            <span className="text-xs font-normal text-muted-foreground tabular">{t('place.startsAt', { time })}</span>
          </h3>
          <div className="grid grid-cols-[1fr_auto] gap-1.5">
            <HintedButton hint={t('place.setStartHint')} onClick={() => setStart(playhead())}>{t('place.setStart')}</HintedButton>
            <HintedButton hint={t('place.zeroHint')} onClick={() => setStart(0)}>{t('place.zero')}</HintedButton>
            <Button variant={isArmed ? 'default' : 'secondary'} size="sm" aria-pressed={isArmed} onClick={() => setIsWanted(!isArmed)}>
              {t(isArmed ? 'place.disarm' : 'place.sync')}
            </Button>
            <HintedButton name={t('place.playPauseHint')} hint={t('place.playPauseHint')} onClick={() => editor.togglePlay()}>{t('place.playPause')}</HintedButton>
          </div>
          {isArmed && <p role="status" className="text-xs leading-snug text-muted-foreground">{t('place.armed', { time })}</p>}
        </section>
      )}
      <Overhang voiceEndSec={startSec + (lengthSec ?? 0)} videoEndSec={lengthSec === null ? 0 : timelineDurationSec} />
      {!isPlaced && (
        <Button size="lg" disabled={lengthSec === null} onClick={add}>{t(isOlderPlaced ? 'place.replace' : 'place.add', { time })}</Button>
      )}
      {isPlaced && (
        <>
          <div className="flex items-center justify-between gap-3 rounded-xl bg-muted px-3.5 py-2.5">
            <p>
              {t('place.placedAt', { time })}
              <span className="mt-0.5 block text-xs text-muted-foreground">{t('place.placedHint')}</span>
            </p>
            <HintedButton hint={t('place.startAtPlayheadHint')} disabled={lengthSec === null} onClick={moveToPlayhead}>{t('place.startAtPlayhead')}</HintedButton>
          </div>
          <PlacedSound />
          <RecordedVoice />
          <OutdatedAvatar />
        </>
      )}
      <Button variant="ghost" size="sm" className="self-start" onClick={() => void pageObjects.appApi?.revealInFolder(audioPath).catch(() => {})}>
        {t('place.showFile')}
      </Button>
    </>
  )
}

/**
 * The visible text names the button unless `name` is given, which then replaces it for screen
 * readers. The remaining props go straight to Button, inside the tip.
 */
function HintedButton({ name, hint, children, ...rest }: { name?: string; hint: string; disabled?: boolean; onClick: () => void; children: ReactNode }) {
  return (
    <Tip text={hint}>
      <Button variant="secondary" size="sm" aria-label={name} {...rest}>{children}</Button>
    </Tip>
  )
}

function Overhang({ voiceEndSec, videoEndSec }: { voiceEndSec: number; videoEndSec: number }) {
  const t = useTexts()
  // A falsy answer means there is nothing to warn of and renders nothing; otherwise the result
  // fills the placeholders of the text.
  const overhang = overhangOf(voiceEndSec, videoEndSec)
  return overhang && <Hint text={t('place.overhang', overhang)} />
}

/** Two voices at once are understood by nobody. */
function RecordedVoice() {
  const { editor } = useNarrationPanel()
  // The value is also the last part of two text keys, so each track it can name needs a text under
  // both `place.recorded` and `place.muteRecorded`.
  const track = useFilm((film) => film.heardSpokenTrack)
  const t = useTexts()
  if (!track) return null
  return (
    <Hint text={t(`place.recorded.${track}`)}>
      <Button variant="secondary" size="sm" onClick={() => editor.muteSpokenTrack()}>{t(`place.muteRecorded.${track}`)}</Button>
    </Hint>
  )
}

/**
 * The common frame of the warnings in this step. Its status role lets screen readers announce a
 * warning that appears without moving the focus; the button below the text is optional.
 */
const Hint = ({ text, children }: { text: string; children?: ReactNode }) => (
  <div role="status" className="grid justify-items-start gap-2 rounded-xl bg-warning/10 px-3 py-2.5 text-xs leading-snug">
    <p className="flex gap-2"><WarningIcon size={15} weight="fill" className="shrink-0 text-warning" />{text}</p>
    {children}
  </div>
)

/** The button leads to the avatar and orders nothing: each clip costs money. */
function OutdatedAvatar() {
  const { editor } = useNarrationPanel()
  const isOutdated = useFilm((film) => film.isAvatarOutdated)
  const t = useTexts()
  if (!isOutdated) return null
  return (
    <Hint text={t('avatar.outdated')}>
      <Button variant="secondary" size="sm" onClick={() => editor.openAvatarPanel()}>{t('place.openAvatar')}</Button>
    </Hint>
  )
}

/** How the placed narration is heard. */
function PlacedSound() {
  const { editor } = useNarrationPanel()
  const isMuted = useFilm((film) => film.isNarrationMuted)
  // Mute and volume are separate: while muted, the slider is disabled but still shows the volume,
  // and only the figure beside it gives way to a word.
  const volume = useFilm((film) => film.narrationVolume)
  const t = useTexts()
  // Names what a click will do, not the present state, and serves both as the tip and as the label
  // of a button that has only an icon.
  const toggle = t(isMuted ? 'place.unmute' : 'place.mute')
  return (
    <div className="flex items-center gap-2.5">
      <Tip text={toggle}>
        <Button variant="ghost" size="icon" aria-label={toggle} onClick={() => editor.muteNarration(!isMuted)}>
          {isMuted ? <SpeakerSlashIcon size={16} /> : <SpeakerHighIcon size={16} />}
        </Button>
      </Tip>
      <Slider
        aria-label={t('place.volume')} value={[volume]} min={0} max={1} step={0.05} disabled={isMuted}
        onValueChange={([chosen]) => editor.setNarrationVolume(chosen!)}
      />
      <span className="w-12 shrink-0 text-right text-xs text-muted-foreground tabular">{isMuted ? t('place.muted') : percent(volume)}</span>
    </div>
  )
}
