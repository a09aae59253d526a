/*
 * Pointer positions become a focus in fractions of the video's rectangle, and the zoom's focus is
 * drawn back into that rectangle as a framed window. No focus is kept here: a drag reports each
 * place through the callback, and the window moves once the owner passes in a changed zoom. Both
 * directions go through the same clamp, so the window shows what was reported.
 */
import type { PointerEvent } from 'react'
import { useRef } from 'react'
import type { ZoomFocus } from '../../model/zoom'
import type { SourceZoom } from '../scene/active-zoom'
import { clampFocusForDepth, zoomScale } from '../scene/active-zoom'
import type { Rect } from '../scene/layout'

interface ZoomFocusEditorProps {
  zoom: SourceZoom
  /** The video's rectangle in page pixels. */
  mask: Rect
  onSelect?: (id: string) => void
  onFocusChange?: (id: string, focus: ZoomFocus) => void
}

/** Shows the window of a manual zoom over the whole picture and moves it to wherever the user points. */
export function ZoomFocusEditor({ zoom, mask, onSelect, onFocusChange }: ZoomFocusEditorProps) {
  const areaRef = useRef<HTMLDivElement>(null)
  // A ref is enough, as nothing that is drawn depends on it.
  const dragging = useRef(false)

  const moveTo = (event: PointerEvent) => {
    const area = areaRef.current?.getBoundingClientRect()
    if (!area) return
    // The divisor is at least 1, so an empty mask causes no division by zero. With a mask that
    // starts at 40 and is 400 wide, a pointer at 140 gives 0.25 and one at 20 gives 0.
    const fraction = (at: number, start: number, length: number) => Math.min(1, Math.max(0, (at - start) / Math.max(1, length)))
    const focus = {
      cx: fraction(event.clientX - area.left, mask.x, mask.width),
      cy: fraction(event.clientY - area.top, mask.y, mask.height),
    }
    onFocusChange?.(zoom.id, clampFocusForDepth(focus, zoom.depth))
  }

  const stop = () => {
    dragging.current = false
  }

  const scale = zoomScale(zoom.depth)
  const focus = clampFocusForDepth(zoom.focus, zoom.depth)
  // At a scale of 2, a mask 400 wide has a window of 200. With the mask at 40 and cx at 0.25, its
  // left is 40 + 100 - 100 = 40, right on the mask's edge.
  const width = mask.width / scale
  const height = mask.height / scale
  return (
    <div
      ref={areaRef}
      data-testid="zoom-focus-area"
      className="absolute inset-0 cursor-crosshair touch-none"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        dragging.current = true
        // Captured, the pointer keeps sending moves from outside the area, and losing the capture
        // ends the drag as well.
        event.currentTarget.setPointerCapture(event.pointerId)
        onSelect?.(zoom.id)
        moveTo(event)
      }}
      onPointerMove={(event) => dragging.current && moveTo(event)}
      onPointerUp={stop}
      onPointerCancel={stop}
      onLostPointerCapture={stop}
    >
      <div
        data-testid="zoom-focus-indicator"
        className="border-accent pointer-events-none absolute rounded-lg border-2 bg-white/5 shadow-[0_0_0_9999px_rgb(0_0_0/0.35)]"
        style={{
          left: mask.x + focus.cx * mask.width - width / 2,
          top: mask.y + focus.cy * mask.height - height / 2,
          width,
          height,
        }}
      />
    </div>
  )
}
