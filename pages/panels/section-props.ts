import type { Edit, EditorDocument } from '../model/editor-document'
import type { EditorState } from '../model/editor-state'
import type { EditorPreferences } from '../shell/editor-preferences'

/** What every section of the settings works with. */
export interface SectionProps {
  document: EditorDocument
  /** Changes settings, which undo does not cover. */
  onChange: (settings: Partial<EditorState>) => void
  /** Changes regions or what is selected. */
  onEdit: (operation: (document: EditorDocument) => Edit) => void
  /** The pointer as it is drawn in this recording, whose picture may hold one already. */
  cursor: { isShown: boolean; isUnavailable: boolean; onShownChange: (isShown: boolean) => void }
  autoZooms: { isOn: boolean; onChange: (isOn: boolean) => void }
  /** The webcam's recording beside this one. */
  footage: { onLink: () => void; onRemove: () => void }
  /** What Reset goes back to. */
  preferences: EditorPreferences
}
