import { createStore } from 'zustand/vanilla'
import { pageObjects } from './page-objects'

/** Work of this window that is not on disk yet: true, or why it could not be stored. The host asks before it lets go of any. */
export const unstoredWork = createStore<Readonly<Record<string, true | string>>>(() => ({}))

export const tellUnstoredWork = () => pageObjects.appApi?.setHasUnsavedChanges?.(Object.keys(unstoredWork.getState()).length > 0)

/** Null: all of it is stored. */
export function noteUnstored(work: string, state: true | string | null): void {
  const { [work]: before = null, ...others } = unstoredWork.getState()
  if (before === state) return
  unstoredWork.setState(state === null ? others : { ...others, [work]: state }, true)
  if ((before === null) !== (state === null)) tellUnstoredWork()
}
