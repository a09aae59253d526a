import type { LeftOutCard } from '../../../bridge/export-records'
import type { Translator } from '../../shell/i18n'

/** What a saved film had to go without. */
export interface FilmLacks {
  missingMedia: readonly string[]
  leftOutCards: readonly LeftOutCard[]
  /** Why the avatar that the preview shows is missing: this kind of film has none, or there is only a picture of it so far. */
  withoutAvatar: 'format' | 'clip' | null
  isWithoutSoftness: boolean
}

/** A sentence for everything that a saved film had to go without. */
export function whatFilmLacks({ missingMedia, leftOutCards, withoutAvatar, isWithoutSoftness }: FilmLacks, t: Translator): string[] {
  return [
    ...(missingMedia.length > 0 ? [t('editor.exportStatus.missingMedia', undefined, { names: missingMedia.join(', ') })] : []),
    ...(withoutAvatar ? [t(`editor.exportStatus.withoutAvatar.${withoutAvatar}`)] : []),
    ...(isWithoutSoftness ? [t('editor.exportStatus.withoutSoftness')] : []),
    ...leftOutCards.map(({ card, isOnlySound, reason }) => t(`editor.exportStatus.${isOnlySound ? 'silentCard' : 'leftOutCard'}`, undefined, { card, reason })),
  ]
}
