/*
 * Shows a notice that names the unreachable recordings folder and has a button to choose another.
 * onChosen runs only once chooseRecordingsFolder resolves to something truthy, so the owner hears
 * nothing of a choice that yielded no folder.
 */
import { FolderDashedIcon } from '@phosphor-icons/react'
import { chooseRecordingsFolder } from '../shell/choose-recordings-folder'
import { Button } from '../shell/ui/button'

/** What lies in the folder is not lost, only out of reach. */
export function MissingFolder({ path, onChosen }: { path: string; onChosen: () => void }) {
  return (
    <aside role="status" className="flex items-center gap-2.5 rounded-xl border bg-surface px-3.5 py-2.5 shadow-low">
      <FolderDashedIcon size={18} className="shrink-0 text-warning" />
      <p className="min-w-0 flex-1 leading-snug break-words">The recordings folder {path} cannot be reached</p>
      <Button size="sm" variant="outline" onClick={() => void chooseRecordingsFolder().then((chosen) => chosen && onChosen())}>Choose another one</Button>
    </aside>
  )
}
