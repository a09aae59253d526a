import type { OpenDialog, SaveDialog } from '../../desktop'

/** One way to let the user choose files: the desktop's own dialogs, or a program's. Null when dismissed. */
export interface FilePicker {
  open(dialog: OpenDialog): Promise<string[] | null>
  save(dialog: SaveDialog): Promise<string | null>
}
