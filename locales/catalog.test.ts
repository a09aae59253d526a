/*
 * Checks the text tables and the two lookups of the catalogue. `leaves` flattens a tree into pairs
 * of dotted path and text, and the checks on tables work on those pairs. Most compare a filtered
 * list with an empty one, so that a failure prints the offending paths and texts. The English
 * tables are tested by themselves first, as the other locales are then measured against them. The
 * script of a text is judged by Unicode properties, and for Chinese also by character sets decoded
 * when the tests load.
 */
import { describe, expect, it } from 'vitest'
import { lookupKeyPath, normalizeLocaleTag, uiStringCatalog } from './catalog'
import { en } from './en'
import { i18nNamespaces, type TextTree } from './texts'

/**
 * Calls itself for each group with the path so far and a dot: `{ a: { b: 'x' } }` gives `['a.b',
 * 'x']`. Pairs come in the order of the table, on which the test of key order relies; an empty
 * group gives none.
 */
function leaves(tree: TextTree, path = ''): [path: string, text: string][] {
  return Object.entries(tree).flatMap(([name, node]) =>
    typeof node === 'string' ? [[path + name, node] as [string, string]] : leaves(node, `${path}${name}.`),
  )
}

describe('the English texts', () => {
  it('hold every key of every namespace, none of them blank', () => {
    // Arrays are compared in order, so the namespaces must also stand as `i18nNamespaces` lists
    // them.
    expect(Object.keys(en)).toEqual([...i18nNamespaces])
    expect(leaves(en).filter(([, text]) => !text.trim())).toEqual([])
  })

  it('carry placeholders that views can fill', () => {
    // Well-formed placeholders are taken out first, so any brace left over is a mistake: `{count}`
    // and `{{ count }}` both fail, `{{count}}` passes.
    expect(leaves(en).filter(([, text]) => /[{}]/.test(text.replace(/\{\{\w+\}\}/g, '')))).toEqual([])
  })
})

/**
 * Decodes every pair of a lead byte and a trail byte in the given ranges, both ends included. For
 * GBK that is 72 leads times 94 trails, or 6768 pairs.
 */
const hanOf = (encoding: string, [from, to]: [number, number], trails: [number, number][]) => {
  const bytes: number[] = []
  for (let lead = from; lead <= to; lead += 1) {
    for (const [first, last] of trails) for (let trail = first; trail <= last; trail += 1) bytes.push(lead, trail)
  }
  // A set made from a string holds whole characters. Pairs that stand for nothing decode to
  // replacement signs, which do no harm here, since just Han characters are looked up.
  return new Set(new TextDecoder(encoding).decode(new Uint8Array(bytes)))
}
// The two old national character sets hold each one script: 录 is in the first alone, 錄 in the second.
const simplified = hanOf('gbk', [0xb0, 0xf7], [[0xa1, 0xfe]])
/**
 * Trail bytes of Big5 come in two runs with a gap between them, hence two ranges.
 */
const traditional = hanOf('big5', [0xa4, 0xf9], [[0x40, 0x7e], [0xa1, 0xfe]])

/**
 * Common covers digits, blanks and punctuation. Accents must be part of their letter: a separate
 * combining mark belongs to neither script and fails.
 */
const isLatin = (text: string) => /^[\p{Script=Latin}\p{Script=Common}]+$/u.test(text)
/**
 * One Hangul character is enough, so Latin names may stand beside it, but a single Han character
 * fails the text.
 */
const isHangul = (text: string) => /\p{Script=Hangul}/u.test(text) && !/\p{Script=Han}/u.test(text)
const isHanIn = (known: Set<string>) => (text: string) => {
  // Without any Han character this is null, and the text counts as untranslated.
  const characters = text.match(/\p{Script=Han}/gu)
  return characters !== null && characters.every((character) => known.has(character)) && !/\p{Script=Hangul}/u.test(text)
}

/** Names and signs, the same in every language. */
const universal = [
  'Tavrix', 'macOS', 'Tahoe', 'Parched', 'Chooper', 'Among Us', 'MP4', 'GIF', 'FPS', 'REC', 'Tab', en.dialogs.addFont.urlPlaceholder,
]
/**
 * Whole texts are compared, not words, which is why "Zoom" and "Zoom {{index}}" both need an
 * entry.
 */
const latin = ['Audio', 'Clip', 'Cursor', 'Deco', 'Editor', 'Volume', 'Webcam', 'Zoom', 'Zoom {{index}}']

// A text in `alsoEnglish` is excused wherever it occurs in that locale, not at one key. `as const`
// keeps each locale a literal type, without which it could not index the catalogue.
describe.each([
  { locale: 'es', isWritten: isLatin, alsoEnglish: [...latin, 'Color', 'Error: {{message}}', 'General', 'Manual', 'Original'] },
  { locale: 'fr', isWritten: isLatin, alsoEnglish: [...latin, 'Active', 'Animation', 'Annotation', 'Auto', 'Description', 'Extensions', 'Format', 'Image', 'Pause', 'Simple'] },
  { locale: 'it', isWritten: isLatin, alsoEnglish: [...latin, 'Auto', 'Font', 'Home'] },
  { locale: 'nl', isWritten: isLatin, alsoEnglish: [...latin, 'Modern', 'Radius', 'Status'] },
  { locale: 'ko', isWritten: isHangul, alsoEnglish: [] },
  { locale: 'pt-BR', isWritten: isLatin, alsoEnglish: [...latin, 'Linear', 'Manual', 'Original', 'Status'] },
  { locale: 'zh-CN', isWritten: isHanIn(simplified), alsoEnglish: [] },
  { locale: 'zh-TW', isWritten: isHanIn(traditional), alsoEnglish: [] },
] as const)('the texts in $locale', ({ locale, isWritten, alsoEnglish }) => {
  const english = new Map(leaves(en))
  const texts = new Map(leaves(uiStringCatalog[locale] as TextTree))

  it('hold its keys in the English order', () => {
    // Both sides are cut down to the keys they share, so a key that one of them lacks does not
    // fail here; just the order of the rest counts.
    expect([...texts.keys()].filter((key) => english.has(key))).toEqual([...english.keys()].filter((key) => texts.has(key)))
  })

  it('keep placeholders, emphasis and names', () => {
    // Sorted, because a translation may put its placeholders in another order; repeated ones must
    // still occur equally often. A key that English lacks counts as an empty text, so its
    // translation may hold none of these.
    const fixed = (text = '') => text.match(/\{\{\w+\}\}|<\/?\w+>|Tavrix|Google Fonts|GitHub|@import/g)?.sort() ?? []
    // The key leads both lists just so that a failure names it.
    for (const [key, text] of texts) expect([key, ...fixed(text)]).toEqual([key, ...fixed(english.get(key))])
    expect(texts.get('dialogs.addFont.cancel')).toBe(texts.get('dialogs.shortcutsConfig.cancel'))
  })

  it('are in its language and its script', () => {
    const known = new Set<string>([...universal, ...alsoEnglish])
    const translated = [...texts].filter(([, text]) => !known.has(text))
    // Compared key by key: a text equal to the English one at its own key was left untranslated,
    // unless it is known to be the same in both.
    expect(translated.filter(([key, text]) => text === english.get(key))).toEqual([])
    // The check for blanks is needed beside the script, as a text of blanks alone would pass for
    // Latin.
    expect(translated.filter(([, text]) => !text.trim() || !isWritten(text))).toEqual([])
  })
})

it('French marks are not torn from their words at the end of a line', () => {
  // The pattern holds ordinary blanks, at which a line may break; a no-break space in the same
  // place passes.
  expect(leaves(uiStringCatalog.fr as TextTree).filter(([, text]) => / [:;!?%»]|« /.test(text))).toEqual([])
})

describe('normalizeLocaleTag', () => {
  // `zh-Hant-TW` matches once its first and last parts are joined. `zh-HK` has no match of its own
  // and takes the first locale of its language, and `zh-CN` stands before `zh-TW`. `zh_TW` has no
  // hyphen, so all of it is taken for the language, and English remains.
  it.each([
    ['', 'en'], ['fr', 'fr'], ['ZH-tw', 'zh-TW'], ['zh-Hant-TW', 'zh-TW'], ['zh-hant-tw', 'zh-CN'], ['zh-HK', 'zh-CN'],
    ['zh-Hant-HK', 'zh-CN'], ['pt', 'pt-BR'], ['pt-PT', 'pt-BR'], ['es-419', 'es'], ['nl-BE', 'nl'], ['de-DE', 'en'], ['zh_TW', 'en'],
  ])('%s gives %s', (tag, locale) => {
    expect(normalizeLocaleTag(tag)).toBe(locale)
  })
})

// Each undefined has its own cause: a path that ends at a group, one that goes on below a text, a
// name that objects merely inherit, and a missing group.
it.each([
  ['app.name', 'Tavrix'], ['app', undefined], ['app.name.more', undefined], ['app.constructor', undefined], ['nowhere.title', undefined],
])('the path %s gives %s', (path, text) => {
  expect(lookupKeyPath(en.common, path)).toBe(text)
})
