import type { LeftOutCard } from '../../../bridge/export-records'
import type { Translator } from '../../shell/i18n'

/** What a saved film had to go without. */
export interface FilmLacks {
  missingMedia: readonly string[]
  leftOutCards: readonly LeftOutCard[]
  /** The project has one, and this kind of export does not. */
  isWithoutAvatar: boolean
  isWithoutSoftness: boolean
}

/** A sentence for everything that a saved film had to go without. */
export function whatFilmLacks({ missingMedia, leftOutCards, isWithoutAvatar, isWithoutSoftness }: FilmLacks, t: Translator): string[] {
  return [
    ...(missingMedia.length > 0 ? [t('editor.exportStatus.missingMedia', undefined, { names: missingMedia.join(', ') })] : []),
    ...(isWithoutAvatar ? [t('editor.exportStatus.withoutAvatar')] : []),
    ...(isWithoutSoftness ? [t('editor.exportStatus.withoutSoftness')] : []),
    ...leftOutCards.map(({ card, isOnlySound, reason }) => t(`editor.exportStatus.${isOnlySound ? 'silentCard' : 'leftOutCard'}`, undefined, { card, reason })),
  ]
}
