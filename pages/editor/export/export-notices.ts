// What an export tells while nobody looks at its popover.

import { toast } from 'sonner'
import { pageObjects } from '../../shell/page-objects'
import { detectInitialLocale, translate } from '../../shell/translate'
import type { Translator } from '../../shell/i18n'
import { whatFilmLacks, type FilmLacks } from './film-lacks'

export interface ExportNotices {
  /** What was told of the film before this one must not be taken for this one's. */
  begun(): void
  info(text: string): void
  /** Long texts: the first line is the title. */
  error(text: string): void
  saved(path: string, lacks: FilmLacks): void
  /** There is nothing to film yet. */
  notReady(): void
  /** A GIF or an earlier film of clips that have looks or transitions has begun. */
  withoutClipLooks(): void
}

/** For exports that run by themselves. */
export const silentExport: ExportNotices = { begun() {}, info() {}, error() {}, saved() {}, notReady() {}, withoutClipLooks() {} }

const ERROR_NOTICE_MS = 20_000
const savedNotice = 'exported'

export async function showInFolder(path: string): Promise<void> {
  const answer = await pageObjects.appApi?.revealInFolder(path).catch((error) => ({ success: false, error: String(error), message: undefined }))
  if (!answer?.success) toast.error(answer?.error ?? answer?.message ?? 'Failed to reveal item in folder.')
}

const t: Translator = (key, fallback, values) => translate(detectInitialLocale(), key, fallback, values)

export const exportNotices: ExportNotices = {
  begun: () => void toast.dismiss(savedNotice),
  info: (text) => void toast.info(text),
  error(text) {
    const title = text.split('\n').find((line) => line.trim()) ?? text
    // The popover beside it has the whole text to read.
    const details = { description: text, classNames: { description: 'line-clamp-3' } }
    toast.error(title, { duration: ERROR_NOTICE_MS, ...(title === text ? {} : details) })
  },
  notReady: () => void toast.error(t('editor.export.notReady')),
  withoutClipLooks: () => void toast.warning(t('editor.clipLook.notInThisExport')),
  saved: (path, lacks) =>
    void toast.success(`Exported successfully to ${path}`, {
      id: savedNotice,
      action: { label: 'Show in Folder', onClick: () => void showInFolder(path) },
      description: whatFilmLacks(lacks, t).join('\n') || undefined,
    }),
}
