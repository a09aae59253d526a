// A screen or window as the lists show it.

import type { CaptureSource } from '../../../bridge/records'

/** What the list shows, and hands on to be recorded. */
export type SelectorSource = Omit<CaptureSource, 'originalName'> & { windowTitle: string }

export const isScreenSource = (source: Pick<CaptureSource, 'id' | 'sourceType'>) => source.sourceType === 'screen' || source.id.startsWith('screen:')
export const isWindowSource = (source: Pick<CaptureSource, 'id' | 'sourceType'>) => source.sourceType === 'window' || source.id.startsWith('window:')

/** Some systems name a window "Application — Title"; the title is what tells two windows apart. */
export function normalizeCaptureSource(source: CaptureSource): SelectorSource {
  let { name, appName } = source
  if (isWindowSource(source)) {
    const [application, ...title] = name.split(' — ')
    if (source.windowTitle) {
      name = source.windowTitle
    } else if (!appName && title.length) {
      appName = application.trim()
      name = title.join(' — ').trim() || name
    }
  }
  return {
    id: source.id,
    name,
    thumbnail: source.thumbnail,
    display_id: source.display_id,
    appIcon: source.appIcon,
    sourceType: source.sourceType ?? (isWindowSource(source) ? 'window' : 'screen'),
    ...(appName && { appName }),
    windowTitle: source.windowTitle || name,
  }
}
