// Light, dark or as the system has it; chosen in one window, in force in all.

import { createContext, use, useCallback, useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore, type ReactNode } from 'react'
import { onPageSetting, readAppSetting, readPageSetting, writeAppSetting, writePageSetting } from './app-setting'

/**
 * The type is derived from this list and isPreference checks against it, so a new entry extends
 * both.
 */
export const themePreferences = ['light', 'dark', 'system'] as const
export type ThemePreference = (typeof themePreferences)[number]
export type Theme = 'light' | 'dark'

interface ThemeContextValue {
  preference: ThemePreference
  /** What the preference comes to now. */
  theme: Theme
  setPreference: (preference: ThemePreference) => void
  /**
   * Goes by the theme in force, not by the preference.
   */
  toggleTheme: () => void
}

const settingKey = 'tavrix.theme'
const ThemeContext = createContext<ThemeContextValue | null>(null)

/**
 * Undefined where the page has no matchMedia; resolveTheme then answers light.
 */
const systemDarkQuery = () => window.matchMedia?.('(prefers-color-scheme: dark)')

const isPreference = (value: unknown): value is ThemePreference => themePreferences.includes(value as ThemePreference)

/**
 * The app's setting comes first, then the page's. A value that is no preference is passed over:
 * "blue" in the first and "dark" in the second give "dark".
 */
function storedPreference(): ThemePreference {
  const candidates = [() => readAppSetting(settingKey), () => readPageSetting(settingKey)]
  for (const read of candidates) {
    const value = read()
    if (isPreference(value)) return value
  }
  return 'system'
}

export function resolveTheme(preference: ThemePreference): Theme {
  if (preference !== 'system') return preference
  return systemDarkQuery()?.matches ? 'dark' : 'light'
}

/**
 * Sets both the data attribute and the "dark" class, so styles may select by either.
 */
export function applyThemeToDocument(theme: Theme): void {
  const root = document.documentElement
  root.dataset.theme = theme
  root.classList.toggle('dark', theme === 'dark')
}

function subscribeToSystem(changed: () => void): () => void {
  // Kept for the cleanup, which must take the listener off the same query object that it was added
  // to.
  const query = systemDarkQuery()
  query?.addEventListener('change', changed)
  return () => query?.removeEventListener('change', changed)
}

/**
 * Defined once out here, as a new function on each render would make React subscribe again each
 * time.
 */
const subscribeToNothing = () => () => {}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [preference, keepPreference] = useState(() => {
    const stored = storedPreference()
    // Before the first paint, or a dark window would open white.
    applyThemeToDocument(resolveTheme(stored))
    return stored
  })
  // Going to or from "system" changes the subscribe function, which makes React drop the old
  // listener and add the new one.
  const theme = useSyncExternalStore(preference === 'system' ? subscribeToSystem : subscribeToNothing, () => resolveTheme(preference))

  // A layout effect, so that a change of theme reaches the document before the next paint.
  useLayoutEffect(() => applyThemeToDocument(theme), [theme])
  // Takes over a choice without writing it again, as setPreference would.
  useEffect(() => onPageSetting(settingKey, (chosen) => isPreference(chosen) && keepPreference(chosen)), [])

  const setPreference = useCallback((chosen: ThemePreference) => {
    // The state changes at once; both stores are then written, as storedPreference may read
    // either.
    keepPreference(chosen)
    writeAppSetting(settingKey, chosen)
    writePageSetting(settingKey, chosen)
  }, [])

  const value = useMemo(
    () => ({ preference, theme, setPreference, toggleTheme: () => setPreference(theme === 'dark' ? 'light' : 'dark') }),
    [preference, theme, setPreference],
  )
  return <ThemeContext value={value}>{children}</ThemeContext>
}

export function useTheme(): ThemeContextValue {
  const value = use(ThemeContext)
  if (!value) throw new Error('useTheme must be used within a ThemeProvider')
  return value
}
