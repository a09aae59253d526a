// The current locale of a window, and the lookup bound to it.

import { createContext, use, useCallback, useEffect, useLayoutEffect, useMemo, useState, type ReactNode } from 'react'
import { normalizeLocaleTag, type UiLocale } from '../../locales/catalog'
import type { TextKey, TextKeyOf } from '../../locales/keys'
import type { I18nNamespace } from '../../locales/texts'
import { onPageSetting, writeAppSetting, writePageSetting } from './app-setting'
import { detectInitialLocale, localeSettingKey, translate, type TextValues } from './translate'

/**
 * The fallback comes before the values, so a caller with values but no fallback passes undefined
 * in between.
 */
export type Translator<Key extends string = TextKey> = (key: Key, fallback?: string, values?: TextValues) => string

interface I18nContextValue {
  locale: UiLocale
  setLocale: (locale: UiLocale) => void
  t: Translator
}

export const I18nContext = createContext<I18nContextValue | null>(null)

export function I18nProvider({ children }: { children: ReactNode }) {
  const [locale, keepLocale] = useState(detectInitialLocale)

  // A layout effect runs before the browser paints, so the document's language already fits the
  // text when that is first seen.
  useLayoutEffect(() => {
    document.documentElement.lang = locale
  }, [locale])

  // Follows a choice that reaches the page's setting from elsewhere. What onPageSetting answers
  // serves as the effect's cleanup, and the value is normalized because it need not be a UiLocale
  // yet.
  useEffect(() => onPageSetting(localeSettingKey, (chosen) => keepLocale(normalizeLocaleTag(chosen))), [])

  // The state changes first and waits for neither write. The empty dependency list keeps this
  // function the same for the provider's whole life.
  const setLocale = useCallback((chosen: UiLocale) => {
    keepLocale(chosen)
    writeAppSetting(localeSettingKey, chosen)
    writePageSetting(localeSettingKey, chosen)
  }, [])

  // setLocale stays the same, so the value and its t are renewed only with the locale. That new t
  // is what renews the callbacks of useScopedTranslator.
  const value = useMemo<I18nContextValue>(
    () => ({ locale, setLocale, t: (key, fallback, values) => translate(locale, key, fallback, values) }),
    [locale, setLocale],
  )
  return <I18nContext value={value}>{children}</I18nContext>
}

export function useI18n(): I18nContextValue {
  const value = use(I18nContext)
  if (!value) throw new Error('useI18n must be used within <I18nProvider>')
  return value
}

/** A lookup below one namespace; it stays the same function until the locale changes. */
export function useScopedTranslator<Namespace extends I18nNamespace>(namespace: Namespace): Translator<TextKeyOf<Namespace>> {
  const { t } = useI18n()
  // With the namespace "dialogs", the key "shortcutsConfig.title" is looked up as
  // "dialogs.shortcutsConfig.title".
  return useCallback((key, fallback, values) => t(`${namespace}.${key}` as TextKey, fallback, values), [namespace, t])
}
