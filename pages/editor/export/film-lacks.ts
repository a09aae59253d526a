import type { Translator } from '../../shell/i18n'
import type { FilmLacks } from './editor-export'

/** A sentence for everything that a saved film had to go without. */
export function whatFilmLacks({ missingMedia, leftOutCards, isWithoutAvatar, isWithoutSoftness }: FilmLacks, t: Translator): string[] {
  return [
    ...(missingMedia.length > 0 ? [t('editor.exportStatus.missingMedia', undefined, { names: missingMedia.join(', ') })] : []),
    ...(isWithoutAvatar ? [t('editor.exportStatus.withoutAvatar')] : []),
    ...(isWithoutSoftness ? [t('editor.exportStatus.withoutSoftness')] : []),
    ...leftOutCards.map(({ card, isOnlySound, reason }) => t(`editor.exportStatus.${isOnlySound ? 'silentCard' : 'leftOutCard'}`, undefined, { card, reason })),
  ]
}
