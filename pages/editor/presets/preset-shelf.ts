import { createStore, type StoreApi } from 'zustand/vanilla'
import type { EditorState } from '../../model/editor-state'
import {
  applyPresetSnapshot, deleteEditorPreset, isSameSnapshot, loadEditorPresets, normalizePresetSnapshot, presetName, presetSettings, saveEditorPreset,
  type EditorPreset, type EditorPresetSnapshot,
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
  readonly store: StoreApi<PresetShelfState> = createStore<PresetShelfState>(() => ({ presets: [], chosenId: null }))
  private readonly session: EditorSession

  constructor(session: EditorSession) {
    this.session = session
  }

  /** Reads what is kept now: other windows may have changed it. */
  async refresh(): Promise<void> {
    this.store.setState({ presets: await loadEditorPresets() })
  }

  async save(typed: string): Promise<SavingOutcome> {
    const name = presetName(typed)
    if (!name) return 'no-name'
    const now = new Date().toISOString()
    const snapshot = normalizePresetSnapshot(this.session.state.document)
    try {
      await this.refresh()
      const { presets } = this.store.getState()
      if (presets.some((preset) => preset.name.toLocaleLowerCase() === name.toLocaleLowerCase())) return 'name-taken'
      const preset = await saveEditorPreset({ id: crypto.randomUUID(), name, createdAt: now, updatedAt: now, snapshot })
      this.store.setState({ presets: [preset, ...presets], chosenId: preset.id })
      return 'saved'
    } catch (error) {
      console.warn('Failed to save a preset:', error)
      return 'failed'
    }
  }

  /** Rejects when its background cannot be read; nothing is changed then. */
  async apply(preset: EditorPreset): Promise<void> {
    this.store.setState({ chosenId: preset.id })
    const snapshot = await presetSettings(preset)
    // Another one was chosen meanwhile.
    if (this.store.getState().chosenId !== preset.id) return
    const { document } = this.session.state
    const applied = applyPresetSnapshot(document, suitedTo(document, snapshot))
    const keys = (Object.keys(snapshot) as (keyof EditorState)[]).filter((key) => key in document)
    this.session.change(Object.fromEntries(keys.map((key) => [key, applied[key]])))
  }

  /** Rejects when it is still there. */
  async delete(id: string): Promise<void> {
    await deleteEditorPreset(id)
    this.store.setState(({ presets }) => ({ presets: presets.filter((preset) => preset.id !== id) }))
  }
}

/** The preset whose settings are in force: the chosen one where several agree. */
export function activePreset({ presets, chosenId }: PresetShelfState, state: EditorState): EditorPreset | null {
  if (presets.length === 0) return null
  const current = normalizePresetSnapshot(state)
  const agreeing = presets.filter(({ snapshot }) => isSameSnapshot(suitedTo(state, snapshot), current))
  return agreeing.find(({ id }) => id === chosenId) ?? agreeing[0] ?? null
}
