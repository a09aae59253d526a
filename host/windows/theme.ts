import type { Theme } from '../../desktop/desktop'
import { appSettings } from '../settings-ipc'

/** What the user has chosen in a page. */
export function readTheme(): Theme {
  const theme = appSettings.get('tavrix.theme')
  return theme === 'light' || theme === 'dark' ? theme : 'system'
}

/** What a window shows before its page has painted: the pages' own background, or a dark window would open white. */
export const windowBackground = () => (readTheme() === 'dark' ? '#0f1116' : '#f5f6f8')
