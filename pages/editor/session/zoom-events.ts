import { extensionHost } from '../../extensions/extension-host'
import type { EditorSession } from './editor-session'

/** Extensions hear of each zoom that comes or goes, whoever changes it, also by undo. Answers how to end it. */
export function tellExtensionsOfZooms(session: EditorSession): () => void {
  return session.store.subscribe(({ document, openings }, before) => {
    const zooms = document.zoomRegions
    const earlier = before.document.zoomRegions
    if (zooms === earlier || openings !== before.openings) return
    const ids = new Set(zooms.map(({ id }) => id))
    const earlierIds = new Set(earlier.map(({ id }) => id))
    for (const { id } of earlier) if (!ids.has(id)) extensionHost.emitEvent({ type: 'timeline:region-removed', data: { id } })
    for (const { id, startMs, endMs } of zooms) {
      if (!earlierIds.has(id)) extensionHost.emitEvent({ type: 'timeline:region-added', data: { id, startMs, endMs } })
    }
  })
}
