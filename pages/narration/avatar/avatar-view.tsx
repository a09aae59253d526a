/*
 * Lays out the avatar panel from top to bottom: notices, account, source, quality, placing,
 * finished clips, and a footer that starts a new one. Three kinds of state meet here. Choices,
 * photo and key come from the narration's avatars and hold for whichever recording is open; the
 * draft and the running job come from the open recording's work; the clips and the avatar on the
 * video come from the film. Controls write back through avatars or the editor, and the parts that
 * read that state render again.
 */
import { UserFocusIcon, UserSoundIcon, WarningIcon } from '@phosphor-icons/react'
import { useEffect } from 'react'
import { useMediaUrl } from '../../media/use-media-url'
import type { AvatarClip } from '../../model/bubble'
import { pathBaseName } from '../../model/wording'
import { pageObjects } from '../../shell/page-objects'
import { Button } from '../../shell/ui/button'
import { Choice } from '../../shell/ui/choice'
import { Tip } from '../../shell/ui/tip'
import { Failure } from '../failure'
import { useFilm, useNarration, useNarrationPanel, useNarrationWork, useTexts } from '../panel-context'
import { AccountBox } from './account-box'
import { avatarSources, avatarTiers } from './avatar-choices'
import { generateAvatar, missingForAvatar } from './generate-avatar'
import { LibraryPicker } from './library-picker'
import { PlacingSettings } from './placing-settings'
import { useAvatars } from './use-avatars'

/** The panel of the rail's "Avatar": has somebody speak the narration, and lays them over the video. */
export function AvatarView() {
  const { avatars } = useNarrationPanel().narration
  const source = useAvatars(({ choices }) => choices.source)
  // Compared with false below, so there is no warning as long as it is unknown whether a key
  // exists.
  const hasKey = useAvatars((state) => state.hasKey)
  const t = useTexts()
  // Asks again whenever the panel appears, which gives a library that could not be reached another
  // chance.
  useEffect(() => avatars.refresh(), [avatars])
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <h2 className="flex items-center gap-2 px-4 pt-3.5 pb-2 text-sm font-semibold"><UserSoundIcon size={16} />{t('avatar.title')}</h2>
      <div tabIndex={-1} className="flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto px-4 pt-1 pb-6 outline-none [scrollbar-gutter:stable]">
        <p className="leading-snug text-muted-foreground">{t('avatar.intro')}</p>
        {hasKey === false && (
          <p className="flex gap-2 rounded-xl bg-warning/10 px-3 py-2.5 text-xs leading-snug select-text">
            <WarningIcon size={15} weight="fill" className="shrink-0" />
            <span className="min-w-0 break-words">{t('avatar.noKey')}</span>
          </p>
        )}
        <OutdatedNotice />
        <AccountBox />
        <div className="grid gap-2.5">
          <Choice
            label={t('avatar.source.label')} value={source} options={avatarSources.map((value) => ({ value, label: t(`avatar.source.${value}`) }))}
            onChange={(chosen) => avatars.choose({ source: chosen })}
          />
          {source === 'photo' ? <PhotoPicker /> : <LibraryPicker />}
        </div>
        <TierChoice />
        <PlacingSettings />
        <Clips />
      </div>
      <GenerateFooter />
    </div>
  )
}

/** Whoever corrects a word gets a new voice, but the clip keeps the old one. */
function OutdatedNotice() {
  const isOutdated = useFilm((film) => film.isAvatarOutdated)
  const t = useTexts()
  if (!isOutdated) return null
  return (
    <p role="status" className="flex gap-2 rounded-xl bg-warning/10 px-3 py-2.5 text-xs leading-snug">
      <WarningIcon size={15} weight="fill" className="shrink-0 text-warning" />
      <span>{t('avatar.outdated')} {t('avatar.outdatedHint')}</span>
    </p>
  )
}

/**
 * The path is kept in the avatars' state and not in this component, so the photo is still there
 * after a look at the library, which takes this picker off the page.
 */
function PhotoPicker() {
  const { avatars } = useNarrationPanel().narration
  const photoPath = useAvatars((state) => state.photoPath)
  const t = useTexts()
  return (
    <div className="flex min-w-0 items-center gap-2.5">
      <Button variant="outline" onClick={() => void avatars.pickPhoto()}>
        <UserFocusIcon size={15} />{t(photoPath ? 'avatar.changePhoto' : 'avatar.choosePhoto')}
      </Button>
      {photoPath && <span className="truncate text-xs text-muted-foreground">{pathBaseName(photoPath)}</span>}
    </div>
  )
}

function TierChoice() {
  const { avatars } = useNarrationPanel().narration
  const tier = useAvatars(({ choices }) => choices.tier)
  const t = useTexts()
  // Texts are found by the tier's own name, so a new tier needs one under avatar.tiers and one
  // under avatar.prices.
  const options = avatarTiers.map((value) => ({ value, label: t(`avatar.tiers.${value}`), detail: t(`avatar.prices.${value}`) }))
  return (
    <div className="grid gap-1.5">
      <Choice label={t('avatar.quality')} value={tier} options={options} onChange={(chosen) => avatars.choose({ tier: chosen })} />
      <p className="text-xs leading-snug text-muted-foreground">{t('avatar.qualityHint')}</p>
    </div>
  )
}

/** Each clip has been paid for, so all of them stay at hand, the newest first. */
function Clips() {
  const clips = useFilm(({ avatarClips }) => avatarClips)
  const isGenerating = useNarrationWork((state) => state.avatar.isGenerating)
  const t = useTexts()
  // The clips give way while a new one is being made for this recording. Below, toReversed makes a
  // copy, so the film's own list keeps its order, oldest first.
  if (clips.length === 0 || isGenerating) return null
  return (
    <section aria-label={t('avatar.preview')} className="grid gap-4">
      <h3 className="-mb-2 text-[13px] font-semibold">{t('avatar.preview')}</h3>
      {clips.toReversed().map((clip) => <ClipPreview key={clip.sourcePath} clip={clip} />)}
    </section>
  )
}

function ClipPreview({ clip }: { clip: AvatarClip }) {
  const { editor } = useNarrationPanel()
  // A clip that is set but switched off does not count as on the video, so its button is offered
  // and can bring it back.
  const isOnVideo = useFilm(({ avatar }) => avatar.enabled && avatar.sourcePath === clip.sourcePath)
  const t = useTexts()
  const url = useMediaUrl(clip.sourcePath)
  // Without a playable address the whole entry is left out, buttons included.
  if (!url) return null
  return (
    <div className="grid justify-items-start gap-2">
      <video key={url} src={url} controls preload="metadata" crossOrigin="anonymous" className="max-h-72 w-full rounded-xl bg-muted" />
      {!isOnVideo && <Button variant="outline" onClick={() => editor.showAvatarClip(clip)}>{t('avatar.showClip')}</Button>}
      <Button variant="ghost" size="sm" onClick={() => void pageObjects.appApi?.revealInFolder(clip.sourcePath).catch(() => {})}>{t('avatar.reveal')}</Button>
    </div>
  )
}

/** Stays in sight, however long the settings are. */
function GenerateFooter() {
  const { narration, editor } = useNarrationPanel()
  // The click passes on the work that was open at that moment, so a clip that takes minutes ends
  // up with its own recording even if the user moves on.
  const work = useNarration((state) => state.work)
  const takePath = useNarrationWork(({ draft }) => draft.audioPath)
  const { isGenerating, progress, error } = useNarrationWork((state) => state.avatar)
  // Depends on both the avatars' state and the take, and is worked out anew when either changes.
  // Null means that nothing is missing; any other value blocks the button and picks the tip that
  // says why.
  const missing = useAvatars((state) => missingForAvatar(state, takePath))
  // The shape is read from the editor at the click and not while rendering, so the latest choice
  // counts. Until the first progress text arrives the button shows a general one.
  const t = useTexts()
  return (
    <div className="grid gap-2 border-t px-4 py-3">
      <Tip text={t(missing ? `avatar.missing.${missing}` : 'avatar.generateHint')} side="top">
        {/* A disabled button hears no pointer. */}
        <span className="grid">
          <Button size="lg" disabled={isGenerating || missing !== null} onClick={() => void generateAvatar(narration, work, editor.avatar.shape)}>
            <UserSoundIcon size={16} weight="bold" className={isGenerating ? 'animate-blink' : undefined} />
            {isGenerating ? <span role="status" className="tabular">{progress || t('avatar.generating')}</span> : t('avatar.generate')}
          </Button>
        </span>
      </Tip>
      {isGenerating && <p className="text-xs leading-snug text-muted-foreground">{t('avatar.takesMinutes')}</p>}
      {takePath === null && <p className="text-xs leading-snug text-muted-foreground">{t('avatar.noTake')}</p>}
      <Failure text={error} />
    </div>
  )
}
