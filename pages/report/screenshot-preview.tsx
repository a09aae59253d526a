/*
 * Shows one screenshot over the window and switches between fitted and full size. The sheet holds
 * whether it is zoomed; this component keeps only the picture's size, the clicked place and the
 * drag. A click on the fitted picture stores its place and zooms, and the layout effect then
 * scrolls there. Once zoomed, the frame's pointer handlers decide between a pan and a click that
 * fits it again.
 */
import { PencilSimpleIcon } from '@phosphor-icons/react'
import { useLayoutEffect, useRef, useState, type PointerEvent } from 'react'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { ReportLayer } from './report-layer'
import { useReport, type ReportSheet, type Screenshot } from './report-sheet'

/** Around the picture, for its caption and the way out. */
const MARGIN = { width: 32, height: 80 }
/**
 * A hand shakes a little while clicking: up to and including 4 pixels either way, a press is still
 * a click.
 */
const DRAG_PX = 4

interface ScreenshotPreviewProps { sheet: ReportSheet; screenshot: Screenshot; isZoomed: boolean }

/** One picture over the whole window, fitted or in its full size. */
export function ScreenshotPreview({ sheet, screenshot, isZoomed }: ScreenshotPreviewProps) {
  const screenshots = useReport(sheet, (state) => state.screenshots)
  const frame = useRef<HTMLDivElement>(null)
  // Zero until the picture has loaded, so it cannot be zoomed before.
  const [natural, setNatural] = useState({ width: 0, height: 0 })
  /** What the user clicked, as parts of the picture. */
  const [centre, setCentre] = useState({ x: 0.5, y: 0.5 })
  // Where the pointer and the scrolling stood at the press. Null when no drag is on.
  const drag = useRef<{ x: number; y: number; left: number; top: number; moved: boolean } | null>(null)
  // True if the fitted picture would be shrunk. A window of 1280 by 800 leaves 1248 by 720, so
  // 1300 by 600 can be zoomed. The margins must match those in the class names below.
  const canZoom = natural.width > innerWidth - MARGIN.width || natural.height > innerHeight - MARGIN.height

  // By now the frame has its scrolling size, and nothing has been painted yet. With scrollWidth
  // 2000, clientWidth 1000 and x 0.5, it scrolls to 500; the browser limits values beyond the
  // edges.
  useLayoutEffect(() => {
    const box = frame.current
    if (!box || !isZoomed) return
    box.scrollTo(centre.x * box.scrollWidth - box.clientWidth / 2, centre.y * box.scrollHeight - box.clientHeight / 2)
  }, [isZoomed, centre])

  const pan = (event: PointerEvent) => {
    if (!drag.current || !frame.current) return
    const [byX, byY] = [event.clientX - drag.current.x, event.clientY - drag.current.y]
    // Once set it stays set, so a drag that returns to its start does not count as a click.
    if (Math.abs(byX) > DRAG_PX || Math.abs(byY) > DRAG_PX) drag.current.moved = true
    // Reckoned from the press, not from the last move, so no error adds up. Dragging right by 50
    // lowers scrollLeft by 50.
    if (drag.current.moved) frame.current.scrollTo(drag.current.left - byX, drag.current.top - byY)
  }

  const caption = [
    screenshots.length > 1 && `${screenshots.indexOf(screenshot) + 1} / ${screenshots.length}`,
    canZoom && (isZoomed ? 'Drag to pan · click image to fit' : 'Click image to zoom to full size'),
    isZoomed ? 'Esc to fit' : 'Click outside to close',
  ].filter(Boolean).join(' · ')

  return (
    <ReportLayer>
      <div
        role="dialog"
        aria-modal
        aria-label="Screenshot"
        className="dark grid size-full animate-fade-in place-content-center justify-items-center gap-3 bg-black/85 text-white"
        onClick={(event) => event.target === event.currentTarget && sheet.closePreview()}
      >
        <div className="relative">
          <div
            ref={frame}
            className={classes(isZoomed && 'h-[calc(100vh-80px)] w-[calc(100vw-32px)] overflow-auto')}
            onPointerDown={(event) => {
              // Scroll bars have a hand of their own.
              if (!isZoomed || !(event.target instanceof HTMLImageElement)) return
              const { scrollLeft: left, scrollTop: top } = event.currentTarget
              drag.current = { x: event.clientX, y: event.clientY, left, top, moved: false }
              // The pan goes on when the pointer leaves the frame, and its release still arrives.
              event.currentTarget.setPointerCapture(event.pointerId)
            }}
            onPointerMove={pan}
            onPointerCancel={() => { drag.current = null }}
            onPointerUp={() => {
              if (drag.current && !drag.current.moved) sheet.zoomPreview(false)
              drag.current = null
            }}
          >
            <img
              src={screenshot.dataUrl}
              alt="Screenshot"
              draggable={false}
              onLoad={({ currentTarget }) => setNatural({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })}
              onClick={(event) => {
                // While zoomed, a click is settled by the frame's pointer handlers.
                if (isZoomed || !canZoom) return
                const { left, top, width, height } = event.currentTarget.getBoundingClientRect()
                // Kept as a fraction because the picture changes size with the zoom. A click at
                // 200 on a picture 400 wide from left 100 gives 0.25.
                setCentre({ x: (event.clientX - left) / width, y: (event.clientY - top) / height })
                sheet.zoomPreview(true)
              }}
              className={classes(
                'rounded-md',
                isZoomed ? 'max-w-none cursor-grab active:cursor-grabbing' : 'max-h-[calc(100vh-80px)] max-w-[calc(100vw-32px)]',
                canZoom && !isZoomed && 'cursor-zoom-in',
              )}
            />
          </div>
          <Button variant="secondary" className="absolute top-3 right-3 shadow-high" onClick={() => sheet.annotate(screenshot)}>
            <PencilSimpleIcon size={15} />
            Annotate
          </Button>
        </div>
        <p className="text-xs text-white/80">{caption}</p>
      </div>
    </ReportLayer>
  )
}
