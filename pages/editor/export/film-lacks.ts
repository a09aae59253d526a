import type { Translator } from '../../shell/i18n'
import type { EditorExportState } from './editor-export'

/** A sentence for everything that a saved film had to go without. */
export function whatFilmLacks({ missingMedia, leftOutCards }: Pick<EditorExportState, 'missingMedia' | 'leftOutCards'>, t: Translator): string[] {
  return [
    ...(missingMedia.length > 0 ? [t('editor.exportStatus.missingMedia', undefined, { names: missingMedia.join(', ') })] : []),
    ...leftOutCards.map(({ card, reason }) => t('editor.exportStatus.leftOutCard', undefined, { card, reason })),
  ]
}
