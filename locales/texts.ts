// The form of the text tables: for each locale a tree of texts in each of these namespaces.

export const i18nNamespaces = ['common', 'launch', 'editor', 'timeline', 'settings', 'dialogs', 'shortcuts', 'extensions'] as const
export type I18nNamespace = (typeof i18nNamespaces)[number]

export interface TextTree {
  readonly [name: string]: string | TextTree
}
export type LocaleTables = Record<I18nNamespace, TextTree>
