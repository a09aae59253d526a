// Finds the text for a key in a locale, and the locale in which a page starts.

import { defaultLocale, lookupKeyPath, normalizeLocaleTag, uiStringCatalog, type UiLocale } from '../../locales/catalog'
import { i18nNamespaces, type I18nNamespace } from '../../locales/texts'
import { uncatalogued } from '../../locales/uncatalogued'
import { readAppSetting, readPageSetting } from './app-setting'

export const localeSettingKey = 'tavrix.locale'

export type TextValues = Record<string, unknown>

function splitKey(key: string): [I18nNamespace, path: string] {
  const point = key.indexOf('.')
  const namespace = i18nNamespaces.find((name) => name === key.slice(0, point))
  return namespace && key.length > point + 1 ? [namespace, key.slice(point + 1)] : ['common', key]
}

const fillPlaceholders = (text: string, values: TextValues) =>
  text.replace(/\{\{\s*(\w+)\s*\}\}/g, (_, name: string) => (Object.hasOwn(values, name) ? String(values[name] ?? '') : ''))

/** The text in the locale, else in English, else the caller's own, else one that no catalogue holds, else the key. */
export function translate(locale: UiLocale, key: string, fallback?: string, values?: TextValues): string {
  const [namespace, path] = splitKey(key)
  const text =
    lookupKeyPath(uiStringCatalog[locale][namespace], path) ??
    lookupKeyPath(uiStringCatalog[defaultLocale][namespace], path) ??
    fallback ??
    lookupKeyPath(uncatalogued[namespace], path) ??
    key
  return values ? fillPlaceholders(text, values) : text
}

function storedLocale(): string | null {
  const setting = readAppSetting(localeSettingKey)
  return typeof setting === 'string' && setting ? setting : readPageSetting(localeSettingKey)
}

/** The user's choice, else the first of the system's languages that we speak. */
export function detectInitialLocale(): UiLocale {
  if (typeof window === 'undefined') return defaultLocale
  const stored = storedLocale()
  if (stored) return normalizeLocaleTag(stored)

  const languages: unknown[] = navigator.languages?.length ? [...navigator.languages] : [navigator.language]
  for (const tag of languages) {
    if (typeof tag !== 'string' || !tag.trim()) continue
    const locale = normalizeLocaleTag(tag)
    if (locale !== defaultLocale || tag.toLowerCase().startsWith('en')) return locale
  }
  return defaultLocale
}
