/*
 * Checks the order in which a text is looked up and its placeholders are filled, then how the
 * starting locale is picked from the host's setting, the page's and the system's languages.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { detectInitialLocale, translate } from './translate'

describe('translate', () => {
  // Passing no values differs from passing an empty object: the first leaves "{{name}}" standing,
  // the second removes it. Values go in literally and in one pass, so "$&" and "{{name}}" within a
  // value survive.
  it.each([
    ['a key without a namespace is one of "common"', 'app.name', undefined, undefined, 'Tavrix'],
    ['a group is no text', 'settings.effects', undefined, undefined, 'settings.effects'],
    ['a missing text gives the caller’s, placeholders filled', 'launch.common.count', '{{ n }} of {{n}}', { n: 3 }, '3 of 3'],
    ['an empty fallback counts', 'launch.common.dark', '', undefined, ''],
    ['without values the placeholders stay', 'extensions.toast.uninstalled', undefined, undefined, 'Uninstalled {{name}}'],
    ['a missing value leaves nothing', 'extensions.toast.uninstalled', undefined, {}, 'Uninstalled '],
    ['a value is taken as it is', 'extensions.toast.uninstalled', undefined, { name: '$& {{name}}' }, 'Uninstalled $& {{name}}'],
  ])('%s', (_, key, fallback, values, text) => {
    expect(translate('en', key, fallback, values)).toBe(text)
  })

  // No fallback is given, so a text that the locale lacks comes from English or from the
  // uncatalogued ones. The last row finds none and gets its key back.
  it.each([
    ['ko', 'extensions.toast.uninstalled', 'Foo 확장 기능을 제거했습니다'],
    ['ko', 'settings.effects.cursorClickEffects.title', 'Click Effects'],
    ['ko', 'launch.common.dark', 'Dark'],
    ['it', 'settings.effects.motionPresets.focused.label', 'Deciso'],
    ['ko', 'settings.effects.motionPresets.focused.label', 'Focused'],
    ['en', 'settings.captions.editCurrent', 'settings.captions.editCurrent'],
  ] as const)('in %s %s reads "%s"', (locale, key, text) => {
    expect(translate(locale, key, undefined, { name: 'Foo' })).toBe(text)
  })
})

describe('detectInitialLocale', () => {
  // The stubs replace globals, which would otherwise stay replaced for later tests.
  afterEach(() => vi.unstubAllGlobals())

  // A stored locale ends the search even if it isn't supported: "de" gives "en", and the system's
  // "fr" is never asked. Among the system's languages an unsupported one is skipped, so "de-DE"
  // leads on to "fr-FR", but "en-GB" is a real match and stops there.
  it.each([
    { hostHas: 'ko', pageHas: 'fr', languages: ['it'], locale: 'ko' },
    { hostHas: null, pageHas: 'ZH-tw', languages: ['it'], locale: 'zh-TW' },
    { hostHas: null, pageHas: 'de', languages: ['fr'], locale: 'en' },
    { hostHas: null, pageHas: null, languages: ['de-DE', 'fr-FR'], locale: 'fr' },
    { hostHas: null, pageHas: null, languages: ['de-DE', 'en-GB', 'fr-FR'], locale: 'en' },
    { hostHas: null, pageHas: null, languages: ['de-DE'], locale: 'en' },
  ])('host $hostHas, page $pageHas, system $languages: $locale', ({ hostHas, pageHas, languages, locale }) => {
    // Without a window the function would return the default locale before reading anything.
    vi.stubGlobal('window', { appApi: { getAppSetting: () => hostHas, setAppSetting: () => true } })
    vi.stubGlobal('localStorage', { getItem: () => pageHas })
    vi.stubGlobal('navigator', { languages })
    expect(detectInitialLocale()).toBe(locale)
  })
})
