import type { Edit, EditorDocument } from '../model/editor-document'

/** Runs one edit of regions or of what is selected, which undo takes back. */
export type OnEdit = (operation: (document: EditorDocument) => Edit) => void
