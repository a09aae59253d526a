import { createContext, use, useCallback, useSyncExternalStore } from 'react'
import { useStore } from 'zustand'
import type { TextKeyOf } from '../../locales/keys'
import { useScopedTranslator } from '../shell/i18n'
import type { TextValues } from '../shell/translate'
import type { Narration, NarrationState } from './narration'
import type { NarrationEditor } from './narration-editor'
import type { NarrationWorkState } from './narration-work'

/** What the panel's views act on: the narration, and the editor's side of it. */
export const PanelContext = createContext<{ narration: Narration; editor: NarrationEditor } | null>(null)

export function useNarrationPanel() {
  const panel = use(PanelContext)
  if (!panel) throw new Error('useNarrationPanel must be used within the narration panel')
  return panel
}

export const useNarration = <Value>(select: (state: NarrationState) => Value): Value => useStore(useNarrationPanel().narration.store, select)

/** A value of the open recording's narration. */
export const useNarrationWork = <Value>(select: (state: NarrationWorkState) => Value): Value =>
  useStore(useNarration(({ work }) => work).store, select)

/** A value of the open recording as the editor has it. */
export function useFilm<Value>(select: (editor: NarrationEditor) => Value): Value {
  const { editor } = useNarrationPanel()
  return useSyncExternalStore(editor.subscribe, () => select(editor))
}

type NarrationTextKey = TextKeyOf<'editor'> extends infer Key ? (Key extends `narration.${infer Name}` ? Name : never) : never

/** The panel's own texts. */
export function useTexts() {
  const t = useScopedTranslator('editor')
  return useCallback((key: NarrationTextKey, values?: TextValues) => t(`narration.${key}` as TextKeyOf<'editor'>, undefined, values), [t])
}
