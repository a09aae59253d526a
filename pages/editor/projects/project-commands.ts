// Saving and opening as the user asks for it, with what is to be told about it.

import { toast } from 'sonner'
import type { Editor } from '../editor'
import type { SaveOutcome } from '../session/project-saver'

function errorMessageOf(error: unknown): string {
  const message = error instanceof Error ? error.message : typeof error === 'string' ? error.replace(/^Error:\s*/, '') : ''
  return message || 'Something went wrong'
}

async function tellOutcome({ library }: Editor, outcome: SaveOutcome): Promise<boolean> {
  if (outcome.canceled) toast.info(outcome.message)
  else if (!outcome.saved) toast.error(outcome.message)
  else {
    await library.refresh()
    toast.success(outcome.path ? `Project saved to ${outcome.path}` : 'Project saved')
  }
  return outcome.saved
}

/** A host that breaks down in the middle counts as a failure like any other. */
const orToldFailure = (done: Promise<boolean>) =>
  done.catch((error: unknown) => {
    toast.error(errorMessageOf(error))
    return false
  })

export const saveProject = (editor: Editor, options: { saveAs?: boolean } = {}) =>
  orToldFailure(editor.saver.save(options).then((outcome) => tellOutcome(editor, outcome)))

export const renameProject = (editor: Editor, name: string) =>
  orToldFailure(editor.saver.rename(name).then((outcome) => tellOutcome(editor, outcome)))

export async function openProject(editor: Editor, path: string): Promise<void> {
  try {
    const outcome = await editor.library.open(path)
    if (outcome.opened) toast.success(`Project loaded from ${outcome.path}`)
    else if (outcome.message) toast.error(outcome.message)
  } catch (error) {
    toast.error(errorMessageOf(error))
  }
}

/** What another window has chosen opens without a word, unless it can't. */
export async function showChosenContent(editor: Editor): Promise<void> {
  try {
    const outcome = await editor.library.showChosen()
    if (!outcome.opened && outcome.message) toast.error(outcome.message)
  } catch (error) {
    toast.error(errorMessageOf(error))
  }
}
