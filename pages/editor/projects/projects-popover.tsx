/*
 * A popover with the list of saved projects, hung on whatever button the caller passes in. Whether
 * it is open lives in the library's store, so other code can open or close it too; Radix merely
 * asks for a change through `library.show`.
 */
import { Popover } from 'radix-ui'
import type { ReactElement } from 'react'
import { useStore } from 'zustand'
import { ProjectsList } from '../../home/library/projects-list'
import { PopoverContent } from '../../shell/ui/popover'
import { useEditor } from '../editor'
import { openProject } from './project-commands'

/** The saved projects, beside the button that shows them. */
export function ProjectsPopover({ align = 'start', children }: { align?: 'start' | 'center'; children: ReactElement }) {
  const editor = useEditor()
  const { entries, isOpen } = useStore(editor.library.store)
  // `asChild` needs a single child that takes props and a ref. The promise of `openProject` can be
  // left alone with `void`, since it catches failures and tells them in a toast.
  return (
    <Popover.Root open={isOpen} onOpenChange={(open) => editor.library.show(open)}>
      <Popover.Trigger asChild>{children}</Popover.Trigger>
      <PopoverContent
        aria-label="Projects"
        align={align}
        sideOffset={8}
        collisionPadding={12}
        className="flex max-h-[min(460px,var(--radix-popover-content-available-height))] w-[340px] flex-col p-1.5"
      >
        <h2 className="px-2.5 pt-2 pb-2 text-[13px] font-semibold">Projects</h2>
        <div className="-mx-1.5 min-h-0 overflow-y-auto px-1.5 pb-1">
          <ProjectsList entries={[...entries]} onOpenProject={(path) => void openProject(editor, path)} />
        </div>
      </PopoverContent>
    </Popover.Root>
  )
}
