/*
 * Checks which addresses count as web-font stylesheets, which family they name, and how the stored
 * list is read and saved. Storage is a map behind a stubbed `localStorage`, so the keys themselves
 * can be looked at.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { isWebFontImportUrl, readCustomFonts, saveCustomFonts, webFontFamilyFromUrl } from './custom-fonts'

const service = 'https://fonts.googleapis.com'

test.each([
  [`${service}/css2?family=Open+Sans:ital,wght@0,400&family=Roboto&display=swap`, true, 'Open Sans'],
  [`${service}/css?family=Lato`, true, 'Lato'],
  [`${service}/css2/?family=Lato`, false, 'Lato'],
  [`${service}/css2?display=swap`, false, null],
  [`${service}/css2?family=`, true, null],
  ['http://fonts.googleapis.com/css2?family=Lato', false, 'Lato'],
  ['https://example.org/css2?family=Lato', false, 'Lato'],
  ['Lato', false, null],
])('%s', (url, isImportUrl, family) => {
  // The two answers are independent: the family is read from an address of any host, and an empty
  // `family` still passes as an import address.
  expect([isWebFontImportUrl(url), webFontFamilyFromUrl(url)]).toEqual([isImportUrl, family])
})

afterEach(() => vi.unstubAllGlobals())

test('the list of fonts moves to its new name, and holds none whose address is another one', () => {
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  const lato = { id: 'lato-1', name: 'Lato', fontFamily: 'Lato', importUrl: `${service}/css2?family=Lato` }
  expect(readCustomFonts()).toEqual([])
  // Under the former name, with one entry from another host and one that is no record; both are
  // dropped on reading.
  kept.set('lumenfold_custom_fonts', JSON.stringify([lato, { ...lato, id: 'other', importUrl: 'https://example.org/' }, 'none']))
  expect(readCustomFonts()).toEqual([lato])
  saveCustomFonts([lato])
  // Saving, not reading, moves the list and removes the former key.
  expect([...kept.keys()]).toEqual(['tavrix_custom_fonts'])
  // Text that can't be parsed and JSON that is no array both read as an empty list.
  for (const broken of ['', '{"0":1}', '[']) {
    kept.set('tavrix_custom_fonts', broken)
    expect(readCustomFonts()).toEqual([])
  }
})
