import { describe, expect, it } from 'vitest'
import { lookupKeyPath, normalizeLocaleTag } from './catalog'
import { en } from './en'
import { i18nNamespaces, type TextTree } from './texts'

function leaves(tree: TextTree, path = ''): [path: string, text: string][] {
  return Object.entries(tree).flatMap(([name, node]) =>
    typeof node === 'string' ? [[path + name, node] as [string, string]] : leaves(node, `${path}${name}.`),
  )
}

describe('the English texts', () => {
  it('hold every key of every namespace, none of them blank', () => {
    const counts = Object.fromEntries(i18nNamespaces.map((namespace) => [namespace, leaves(en[namespace]).length]))
    expect(counts).toEqual({
      common: 18, launch: 71, editor: 105, timeline: 29, settings: 199, dialogs: 55, shortcuts: 12, extensions: 26,
    })
    expect(leaves(en).filter(([, text]) => !text.trim())).toEqual([])
  })

  it('carry placeholders in exactly the texts that views fill', () => {
    expect(leaves(en).filter(([, text]) => text.includes('{{'))).toHaveLength(26)
  })
})

describe('normalizeLocaleTag', () => {
  it.each([
    ['', 'en'], ['fr', 'fr'], ['ZH-tw', 'zh-TW'], ['zh-Hant-TW', 'zh-TW'], ['zh-hant-tw', 'zh-CN'], ['zh-HK', 'zh-CN'],
    ['zh-Hant-HK', 'zh-CN'], ['pt', 'pt-BR'], ['pt-PT', 'pt-BR'], ['es-419', 'es'], ['nl-BE', 'nl'], ['de-DE', 'en'], ['zh_TW', 'en'],
  ])('%s gives %s', (tag, locale) => {
    expect(normalizeLocaleTag(tag)).toBe(locale)
  })
})

it.each([
  ['app.name', 'Tavrix'], ['app', undefined], ['app.name.more', undefined], ['app.constructor', undefined], ['nowhere.title', undefined],
])('the path %s gives %s', (path, text) => {
  expect(lookupKeyPath(en.common, path)).toBe(text)
})
