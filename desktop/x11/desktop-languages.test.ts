/*
 * Compares environments with the tags they give: LC_ALL goes before LC_MESSAGES and LANG, empty
 * ones are passed over, and LANGUAGE leads unless the locale is C or POSIX.
 */
import { expect, test } from 'vitest'
import { desktopLanguages } from './desktop-languages'

test.each([
  [{}, ['en-US']],
  [{ LANG: 'C.UTF-8', LANGUAGE: 'de' }, ['en-US']],
  [{ LANG: 'pt_BR.UTF-8' }, ['pt-BR']],
  [{ LANG: 'de_DE.UTF-8@euro', LC_MESSAGES: 'fr_FR', LC_ALL: '' }, ['fr-FR']],
  [{ LANG: 'de_DE.UTF-8', LC_ALL: 'POSIX' }, ['en-US']],
  [{ LANG: 'en_GB.UTF-8', LANGUAGE: 'en:fr_CA:not a language:' }, ['en-GB', 'fr-CA']],
  [{ LANG: 'de_AT.UTF-8', LANGUAGE: 'zh_TW:zh' }, ['zh-TW', 'zh', 'de-AT']],
])('%o: %o', (environment, languages) => {
  expect(desktopLanguages(environment)).toEqual(languages)
})
