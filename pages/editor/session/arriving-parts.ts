import { pageObjects } from '../../shell/page-objects'
import { whenState } from '../../shell/when-state'
import type { EditorSession } from './editor-session'

/** Follows what of the opened recording is still being stored. Answers how to end it. */
export function followArrivingParts(session: EditorSession): (() => void) | undefined {
  return pageObjects.appApi?.onArrivingPartsChanged(({ videoPath, parts }) => {
    if (session.state.work?.sourcePath === videoPath) session.store.setState({ arriving: parts })
  })
}

/** Settles when the whole recording is there, or another one is open. */
export const whenWhole = ({ state: { openings }, store }: EditorSession): Promise<void> =>
  whenState(store, (state) => state.arriving.length === 0 || state.openings !== openings)
