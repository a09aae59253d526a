import type { ClipRegion } from '../model/clip'
import { useTimeline, useTimelineView } from './timeline-context'
import { shownKeyframes } from './timeline-view'

/** The places that the user has marked, under the ruler. */
export function KeyframeMarkers({ clips }: { clips: readonly ClipRegion[] }) {
  const { view, leadInMs } = useTimeline()
  const keyframes = useTimelineView((state) => state.keyframes)
  const selectedId = useTimelineView((state) => state.selectedKeyframeId)
  // A marker stands at the time shownKeyframes works out from the clips, and dragging goes back
  // through shownMomentAt. The title counts from the intro: with a lead-in of 2000, a keyframe at
  // 5000 reads 7000ms, while --at stays 5000.
  return shownKeyframes(keyframes, clips).map(({ id, time }) => (
    <span
      key={id}
      data-keyframe={id}
      data-selected={id === selectedId}
      title={`Keyframe @ ${Math.round(time + leadInMs)}ms (drag to move, Delete/Backspace to remove)`}
      style={{ '--at': time } as React.CSSProperties}
      onContextMenu={(event) => {
        // Keeps the browser's own menu closed, so that a right click just selects the keyframe.
        event.preventDefault()
        view.selectKeyframe(id)
      }}
      className="pointer-events-auto absolute top-[27px] left-[calc((var(--at)-var(--from))*var(--ms))] z-10 -ml-[5px] size-2.5 rotate-45 cursor-ew-resize rounded-[2px] bg-yellow-500 opacity-80 ring-1 ring-surface hover:opacity-100 data-[selected=true]:z-10 data-[selected=true]:opacity-100 data-[selected=true]:ring-2 data-[selected=true]:ring-accent-text"
    />
  ))
}
