// The keys by which pages look texts up, taken from the English tables: a key that leads nowhere does not compile.

import type { en } from './en'
import type { I18nNamespace, TextTree } from './texts'
import type { uncatalogued } from './uncatalogued'

type PathsOf<Tree> = Tree extends TextTree
  ? { [Name in keyof Tree & string]: Tree[Name] extends string ? Name : `${Name}.${PathsOf<Tree[Name]>}` }[keyof Tree & string]
  : never

/** Below one namespace. */
export type TextKeyOf<Namespace extends I18nNamespace> = PathsOf<(typeof en)[Namespace]> | PathsOf<(typeof uncatalogued)[Namespace]>

/** Those of "common" stand for themselves. */
export type TextKey = { [Namespace in I18nNamespace]: `${Namespace}.${TextKeyOf<Namespace>}` }[I18nNamespace] | TextKeyOf<'common'>
