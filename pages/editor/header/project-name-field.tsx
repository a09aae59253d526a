/*
 * Switches between a button that shows the project's name and a form that edits it. The button's
 * press mounts the form, and the form calls onDone to go back, whether the name was changed, left
 * blank or given up. The new name itself arrives through the session's paths, not from the form.
 */
import { PencilSimpleIcon } from '@phosphor-icons/react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { hasLeft } from '../../shell/has-left'
import { useI18n } from '../../shell/i18n'
import { Tip } from '../../shell/ui/tip'
import { useEditor, useSession } from '../editor'
import { renameProject } from '../projects/project-commands'
import { headerName, projectDisplayName, withoutColons } from '../projects/project-name'

/** The open project's name, and the field in which it gets another one. */
export function ProjectNameField() {
  const editor = useEditor()
  const { t } = useI18n()
  const projectPath = useSession((state) => state.projectPath)
  const sourcePath = useSession((state) => state.work?.sourcePath ?? null)
  // The selector asks the session rather than reading the state it is handed.
  const isUnsaved = useSession(() => editor.session.hasUnsavedChanges())
  const [isRenaming, setIsRenaming] = useState(false)
  const name = projectDisplayName(projectPath, sourcePath) || t('editor.project.untitled')

  // The header may show a different form of the name; when it does, the tip gives the full one.
  const shownName = useMemo(() => headerName(name), [name])

  // The form is mounted anew for each rename, which is what makes its text start from the current
  // name.
  if (isRenaming) return <RenameForm name={shownName} isUnsaved={isUnsaved} onDone={() => setIsRenaming(false)} />
  return (
    <Tip text={shownName === name ? t('editor.project.renameTitle') : `${name} · ${t('editor.project.renameTitle')}`}>
      <button
        type="button"
        aria-label={t('editor.project.renameTitle')}
        className="group flex h-8 max-w-full min-w-0 items-center gap-2 rounded-lg px-2.5 transition-colors duration-100 hover:bg-muted"
        onClick={() => setIsRenaming(true)}
      >
        <UnsavedDot isUnsaved={isUnsaved} />
        <span className="truncate text-[13px] font-medium">{shownName}</span>
        <PencilSimpleIcon size={14} className="shrink-0 text-faint-foreground opacity-60 transition-opacity group-hover:opacity-100" />
      </button>
    </Tip>
  )
}

/**
 * The dot stays in the layout and only fades, so the name does not shift when changes are saved.
 */
function UnsavedDot({ isUnsaved }: { isUnsaved: boolean }) {
  return (
    <span
      data-testid="unsaved-dot"
      data-unsaved={isUnsaved}
      title={isUnsaved ? 'Unsaved changes' : undefined}
      className="size-1.5 shrink-0 rounded-full bg-accent-text opacity-0 transition-opacity duration-300 data-[unsaved=true]:opacity-100"
    />
  )
}

function RenameForm({ name, isUnsaved, onDone }: { name: string; isUnsaved: boolean; onDone: () => void }) {
  const editor = useEditor()
  const { t } = useI18n()
  const fieldRef = useRef<HTMLInputElement>(null)
  const [text, setText] = useState(name)
  const [isSaving, setIsSaving] = useState(false)

  // Also after a refused name, whose field was disabled while the host looked at it.
  useEffect(() => {
    // A disabled field cannot take focus, so this waits until saving is over.
    if (isSaving) return
    fieldRef.current?.focus()
    fieldRef.current?.select()
  }, [isSaving])

  // A blank name closes the form without renaming. While the host is busy, isSaving disables the
  // field and makes onBlur ignore a lost focus, so the form stays until the answer is in. If the
  // rename is refused, the typed text is kept and selected for another try.
  const submit = async () => {
    if (!text.trim()) return onDone()
    setIsSaving(true)
    if (await renameProject(editor, withoutColons(text))) onDone()
    else setIsSaving(false)
  }

  return (
    <form
      className="flex min-w-0 items-center gap-2 pl-2.5"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        void submit()
      }}
    >
      <UnsavedDot isUnsaved={isUnsaved} />
      <input
        ref={fieldRef}
        dir="auto"
        value={text}
        disabled={isSaving}
        spellCheck={false}
        aria-label={t('editor.project.renameInput')}
        className="field-sizing-content h-8 max-w-[40vw] min-w-[10ch] rounded-lg border border-ring bg-background px-2.5 text-[13px] font-medium ring-3 ring-ring/20 outline-none select-text disabled:opacity-60"
        onChange={(event) => setText(event.target.value)}
        onBlur={(event) => !isSaving && hasLeft(event) && onDone()}
        onKeyDown={(event) => {
          // Escape drops the typed text; Enter goes through the form's submit.
          if (event.key === 'Escape') onDone()
        }}
      />
    </form>
  )
}
