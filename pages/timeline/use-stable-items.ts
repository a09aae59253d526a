import { useMemo, useRef } from 'react'
import { deepEqual } from '../model/deep-equal'
import type { EditorDocument } from '../model/editor-document'
import { timelineItems, type TimelineItemData } from '../model/timeline-items'

/** The document's blocks. Those that an edit left as they were stay the very same ones, and are not drawn anew. */
export function useStableItems(document: EditorDocument, narrationSilenced: boolean): readonly TimelineItemData[] {
  const known = useRef(new Map<string, TimelineItemData>())
  const { zoomRegions, clipRegions, clipTransitions, annotationRegions, audioRegions } = document
  return useMemo(() => {
    const items = timelineItems(document, narrationSilenced).map((item) => {
      const before = known.current.get(item.id)
      return before && deepEqual(before, item) ? before : item
    })
    known.current = new Map(items.map((item) => [item.id, item]))
    return items
    // eslint-disable-next-line react-hooks/exhaustive-deps -- the blocks are made of these lists
  }, [zoomRegions, clipRegions, clipTransitions, annotationRegions, audioRegions, narrationSilenced])
}
