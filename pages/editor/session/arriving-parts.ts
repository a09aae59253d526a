import { pageObjects } from '../../shell/page-objects'
import type { EditorSession } from './editor-session'

/** Follows what of the opened recording is still being stored. Answers how to end it. */
export function followArrivingParts(session: EditorSession): (() => void) | undefined {
  return pageObjects.appApi?.onArrivingPartsChanged(({ videoPath, parts }) => {
    if (session.state.work?.sourcePath === videoPath) session.store.setState({ arriving: parts })
  })
}

/** Settles when the whole recording is there, or another one is open. */
export function whenWhole({ state: { openings }, store }: EditorSession): Promise<void> {
  return new Promise((resolve) => {
    const isOver = () => store.getState().arriving.length === 0 || store.getState().openings !== openings
    if (isOver()) return resolve()
    const stop = store.subscribe(() => {
      if (!isOver()) return
      stop()
      resolve()
    })
  })
}
