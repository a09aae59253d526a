/*
 * Draws the controls for the avatar's shape, sound, position, size and framing, and the list of
 * moments in which it fills the frame. The values shown come from the film, and changes go through
 * the editor. Shape, position, size and framing are also written to the stored placing, from which
 * a video without an avatar starts; the sound goes to the editor alone.
 */
import { SpeakerHighIcon, SpeakerSlashIcon, XIcon } from '@phosphor-icons/react'
import { useEffect, type ReactNode } from 'react'
import { PositionGrid } from '../../panels/position-grid'
import { ValueSlider } from '../../panels/value-slider'
import { wholePercent } from '../../panels/value-texts'
import { Button } from '../../shell/ui/button'
import { Choice } from '../../shell/ui/choice'
import { Tip } from '../../shell/ui/tip'
import { useFilm, useNarration, useNarrationPanel, useTexts } from '../panel-context'
import { formatMinSec } from '../wording'
import { avatarSizeRange, readAvatarPlacing, writeAvatarPlacing, type AvatarPlacing } from './avatar-choices'

/**
 * The literal types are kept because text keys are built from them: 'box' gives
 * 'avatar.shapes.box'.
 */
const shapes = ['box', 'circle'] as const

/** Where the avatar is on the video, and how it looks and sounds there. */
export function PlacingSettings() {
  const { narration: { avatars }, editor } = useNarrationPanel()
  const avatar = useFilm((film) => film.avatar)
  const work = useNarration((state) => state.work)
  const t = useTexts()

  // A video without an avatar gets its next one where the last one was. One that is there has its own place.
  useEffect(() => {
    // Runs for each new work and again when the avatar is switched on or off. Without the check,
    // opening this panel would move an avatar that is already placed.
    if (!avatar.enabled) editor.placeAvatar(readAvatarPlacing())
  }, [work, avatar.enabled, editor])

  // Each control passes only the setting that it changes. Both calls are needed: the first is for
  // later videos, the second for the open one.
  const place = (settings: Partial<AvatarPlacing>) => {
    writeAvatarPlacing(settings)
    editor.placeAvatar(settings)
  }
  const shapeAs = (shape: AvatarPlacing['shape']) => {
    place({ shape })
    // Whoever has chosen somebody of the library sees them in this shape.
    const { look, state: { choices } } = avatars
    // The look is null until the looks are loaded and one of them is chosen. A film whose avatar
    // has a source already keeps it and isn't given the look.
    if (choices.source === 'library' && look && !avatar.sourcePath) editor.showAvatarLook(look)
  }
  // The sound button is pressed while the voice is heard, so aria-pressed is the opposite of
  // muted.
  return (
    <>
      <Choice label={t('avatar.shape')} value={avatar.shape} options={shapes.map((value) => ({ value, label: t(`avatar.shapes.${value}`) }))} onChange={shapeAs} />
      <Block title={t('avatar.audio')}>
        <button
          type="button" aria-pressed={!avatar.muted} onClick={() => editor.placeAvatar({ muted: !avatar.muted })}
          className="flex items-center gap-3 rounded-[10px] bg-muted px-3.5 py-2 text-left transition-colors hover:bg-border"
        >
          {avatar.muted ? <SpeakerSlashIcon size={16} /> : <SpeakerHighIcon size={16} weight="fill" />}
          <span>
            {t(avatar.muted ? 'avatar.muted' : 'avatar.voiceOn')}
            <span className="block text-xs text-muted-foreground">{t(avatar.muted ? 'avatar.mutedHint' : 'avatar.voiceOnHint')}</span>
          </span>
        </button>
      </Block>
      <Block title={t('avatar.position')}>
        <PositionGrid value={avatar.positionPreset} onChange={(positionPreset) => place({ positionPreset })} />
        <ValueSlider label={t('avatar.size')} value={avatar.size} {...avatarSizeRange} formatValue={wholePercent} onChange={(size) => place({ size })} />
        <ValueSlider label={t('avatar.framing')} value={avatar.framingY} min={0} max={100} step={1} formatValue={wholePercent} onChange={(framingY) => place({ framingY })} />
        <p className="text-xs leading-snug text-muted-foreground">
          {t('avatar.framingHint')} <b className="font-semibold">{t('avatar.framingKeys')}</b> {t('avatar.framingDrag')}
        </p>
      </Block>
      <Spotlights />
    </>
  )
}

/** Moments in which the avatar fills the frame. */
function Spotlights() {
  const { editor } = useNarrationPanel()
  const avatarRegions = useFilm((film) => film.avatarRegions)
  const t = useTexts()
  // Copied first, because sort works in place and would reorder the film's own array. Regions that
  // start at 9000 and 4000 ms are listed with 4000 first.
  const regions = [...avatarRegions].sort((one, other) => one.startMs - other.startMs)
  // The playhead counts seconds and the regions milliseconds, so 12.5 adds a spotlight at 12500. A
  // playhead before the start counts as 0.
  return (
    <Block title={t('avatar.spotlights')}>
      <Button variant="outline" onClick={() => editor.addSpotlight(Math.max(0, editor.playheadSec * 1000))}>{t('avatar.addSpotlight')}</Button>
      {regions.map(({ id, startMs, endMs }) => (
        <div key={id} className="flex h-8 items-center justify-between rounded-lg bg-muted pr-0.5 pl-3 text-xs tabular">
          {formatMinSec(startMs / 1000)} → {formatMinSec(endMs / 1000)}
          <Tip text={t('avatar.removeSpotlight')}>
            <Button variant="ghost" size="icon" className="size-7" aria-label={t('avatar.removeSpotlight')} onClick={() => editor.removeSpotlight(id)}><XIcon size={13} /></Button>
          </Tip>
        </div>
      ))}
      <p className="text-xs leading-snug text-muted-foreground">{t('avatar.spotlightHint')}</p>
    </Block>
  )
}

/**
 * The title serves as the visible heading and as the section's name for screen readers.
 */
const Block = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="grid gap-1.5">
    <h3 className="text-xs font-medium text-muted-foreground">{title}</h3>
    {children}
  </section>
)
