// The interface texts of all locales, and the rules by which a language tag and a key find theirs.

import { en } from './en'
import { es } from './es'
import { fr } from './fr'
import { it } from './it'
import { ko } from './ko'
import { nl } from './nl'
import { ptBR } from './pt-BR'
import type { LocaleTables, TextTree } from './texts'
import { zhCN } from './zh-CN'
import { zhTW } from './zh-TW'

export const supportedLocales = ['en', 'es', 'fr', 'it', 'nl', 'ko', 'pt-BR', 'zh-CN', 'zh-TW'] as const
export type UiLocale = (typeof supportedLocales)[number]
export const defaultLocale: UiLocale = 'en'

/** What the language menus call each locale, the same in all of them. */
export const localeDisplayNames: Record<UiLocale, string> = {
  en: 'English',
  es: 'Español',
  fr: 'Français',
  it: 'Italiano',
  nl: 'Nederlands',
  ko: '한국어',
  'pt-BR': 'Português',
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
}

/** A locale that lacks a text shows the English one. */
export const uiStringCatalog: Record<UiLocale, Partial<LocaleTables>> = {
  en,
  es,
  fr,
  it,
  nl,
  ko,
  'pt-BR': ptBR,
  'zh-CN': zhCN,
  'zh-TW': zhTW,
}

const isSupported = (tag: string): tag is UiLocale => (supportedLocales as readonly string[]).includes(tag)

/** The supported locale closest to any language tag; English when none is. */
export function normalizeLocaleTag(tag: string | null | undefined): UiLocale {
  if (!tag) return defaultLocale
  if (isSupported(tag)) return tag

  const lowerTag = tag.toLowerCase()
  const sameInOtherCase = supportedLocales.find((locale) => locale.toLowerCase() === lowerTag)
  if (sameInOtherCase) return sameInOtherCase

  const parts = tag.split('-')
  if (parts.length >= 3) {
    const languageAndRegion = `${parts[0]}-${parts.at(-1)}`
    if (isSupported(languageAndRegion)) return languageAndRegion
  }

  const language = parts[0].toLowerCase()
  return supportedLocales.find((locale) => locale.split('-')[0].toLowerCase() === language) ?? defaultLocale
}

/** The text at a dotted path, or nothing when the path is missing or ends at a group. */
export function lookupKeyPath(table: TextTree | undefined, path: string): string | undefined {
  let node: string | TextTree | undefined = table
  for (const name of path.split('.')) {
    if (typeof node !== 'object' || !Object.hasOwn(node, name)) return undefined
    node = node[name]
  }
  return typeof node === 'string' ? node : undefined
}
