import { createStore, type StoreApi } from 'zustand/vanilla'
import type { EditorState } from '../../model/editor-state'
import {
  applyPresetSnapshot, isSameSnapshot, loadEditorPresets, normalizePresetSnapshot, presetName, saveEditorPresets, type EditorPreset, type EditorPresetSnapshot,
} from '../../shell/editor-presets'
import type { EditorSession } from '../session/editor-session'

export interface PresetShelfState {
  /** Newest first. */
  presets: readonly EditorPreset[]
  /** The one used last; others may hold the same settings. */
  chosenId: string | null
}

export type SavingOutcome = 'saved' | 'no-name' | 'name-taken' | 'failed'

/** Whether webcam and captions show is the recording's own choice: a preset may come from one that has neither. */
const suitedTo = ({ webcam, autoCaptionSettings }: EditorState, snapshot: EditorPresetSnapshot): EditorPresetSnapshot => ({
  ...snapshot,
  webcam: { ...snapshot.webcam, enabled: webcam.enabled },
  autoCaptionSettings: { ...snapshot.autoCaptionSettings, enabled: autoCaptionSettings.enabled },
})

/** The looks that the user has given a name, the same in every editor window. */
export class PresetShelf {
  readonly store: StoreApi<PresetShelfState> = createStore<PresetShelfState>(() => ({ presets: loadEditorPresets(), chosenId: null }))
  private readonly session: EditorSession

  constructor(session: EditorSession) {
    this.session = session
  }

  save(typed: string): SavingOutcome {
    const name = presetName(typed)
    if (!name) return 'no-name'
    const { presets } = this.store.getState()
    if (presets.some((preset) => preset.name.toLocaleLowerCase() === name.toLocaleLowerCase())) return 'name-taken'
    const now = new Date().toISOString()
    const preset = { id: crypto.randomUUID(), name, createdAt: now, updatedAt: now, snapshot: normalizePresetSnapshot(this.session.state.document) }
    const changed = [preset, ...presets]
    if (!saveEditorPresets(changed)) return 'failed'
    this.store.setState({ presets: changed, chosenId: preset.id })
    return 'saved'
  }

  apply({ id, snapshot }: EditorPreset): void {
    const { document } = this.session.state
    const applied = applyPresetSnapshot(document, suitedTo(document, snapshot))
    const keys = (Object.keys(snapshot) as (keyof EditorState)[]).filter((key) => key in document)
    this.session.change(Object.fromEntries(keys.map((key) => [key, applied[key]])))
    this.store.setState({ chosenId: id })
  }

  /** Whether the shorter list has been kept. */
  delete(id: string): boolean {
    const presets = this.store.getState().presets.filter((preset) => preset.id !== id)
    if (!saveEditorPresets(presets)) return false
    this.store.setState({ presets })
    return true
  }
}

/** The preset whose settings are in force: the chosen one where several agree. */
export function activePreset({ presets, chosenId }: PresetShelfState, state: EditorState): EditorPreset | null {
  if (presets.length === 0) return null
  const current = normalizePresetSnapshot(state)
  const agreeing = presets.filter(({ snapshot }) => isSameSnapshot(suitedTo(state, snapshot), current))
  return agreeing.find(({ id }) => id === chosenId) ?? agreeing[0] ?? null
}
