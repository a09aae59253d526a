import { useCallback, useEffect, useRef, useState, type Dispatch, type PointerEvent, type RefObject, type SetStateAction } from 'react'
import { clampRange } from '../../model/values'
import { readPageSetting, writePageSetting } from '../../shell/app-setting'
import { useSession } from '../editor'

const settingKey = 'tavrix.editor.timelineHeight'
const minTimelineHeight = 120
const previewHeight = 240

const maxTimelineHeight = (windowHeight: number) => Math.max(minTimelineHeight, windowHeight - previewHeight)

const clampTimelineHeight = (height: number, windowHeight: number) => clampRange(height, minTimelineHeight, maxTimelineHeight(windowHeight))

function storedHeight(): number | null {
  const stored = readPageSetting(settingKey)
  const height = stored ? Number(stored) : NaN
  return Number.isFinite(height) ? clampTimelineHeight(height, innerHeight) : null
}

/** How tall the timeline is: as the user wants it, else a part of the window; and more while its rows need that. */
export function usePanelHeight() {
  const panelRef = useRef<HTMLElement>(null)
  const [own, setOwn] = useState(storedHeight)
  const [grown, setGrown] = useState(0)
  const openings = useSession((state) => state.openings)

  const setHeight = useCallback((height: number | null) => {
    setOwn(height)
    setGrown(0)
  }, [])
  // What had grown for the rows of one project would leave the next one's picture small above empty room.
  useEffect(() => setHeight(storedHeight()), [openings, setHeight])
  useEffect(() => {
    const clamp = () => {
      setOwn((held) => held && clampTimelineHeight(held, innerHeight))
      setGrown((held) => Math.min(held, grownShare * innerHeight))
    }
    window.addEventListener('resize', clamp)
    return () => window.removeEventListener('resize', clamp)
  }, [])
  useGrowth(panelRef, own, setGrown)
  useEffect(() => {
    const { style } = document.documentElement
    // Toasts show above it.
    const observer = new ResizeObserver(() => style.setProperty('--timeline-height', `${panelRef.current?.offsetHeight ?? 0}px`))
    observer.observe(panelRef.current!)
    return () => observer.disconnect()
  }, [])

  return { panelRef, setHeight, style: { height: Math.max(own ?? 0, grown) || usualHeight, minHeight: minTimelineHeight } }
}

const usualHeight = '15vh'
/** With the toolbars above, about half of the window is left to the picture. Only the user's hand takes more. */
const grownShare = 0.35
/** Room above the rows that come newly, so that the last one doesn't touch the edge. */
const spareHeight = 16

/** How tall the panel would have to be to show all its rows, 0 where they fit into its own height. */
function neededHeight(panel: HTMLElement, rows: Element, own: number | null): number {
  const { height } = panel.style
  panel.style.height = own === null ? usualHeight : `${own}px`
  const hidden = rows.scrollHeight - rows.clientHeight
  const needed = hidden > 0 ? Math.ceil(panel.offsetHeight + hidden + spareHeight) : 0
  panel.style.height = height
  return needed
}

/** Makes room for rows that come newly, or that the music covers, and gives it back when they go. */
function useGrowth(panelRef: RefObject<HTMLElement | null>, own: number | null, setGrown: Dispatch<SetStateAction<number>>): void {
  const durationSec = useSession((state) => state.durationSec)
  const added = useSession(({ document, sourceAudioTracks }) => {
    const ownTracks = document.clipRegions.some(({ showSourceAudio }) => showSourceAudio) ? sourceAudioTracks.length : 0
    const strip = document.backgroundMusic ? 1 : 0
    // A changed speed may give a sound a row of its own.
    const soundRows = new Set(document.audioRegions.map(({ trackIndex }) => trackIndex)).size
    return document.audioRegions.length + soundRows + document.annotationRegions.length + ownTracks + strip
  })
  const openings = useSession((state) => state.openings)
  const fitted = useRef({ added: 0, openings: -1 })

  useEffect(() => {
    const isOpen = openings === fitted.current.openings
    // What opens begins with its first row.
    const before = isOpen ? fitted.current.added : 0
    if (!(durationSec > 0) || (isOpen && added === before)) return
    // The rows are drawn one frame later.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        const panel = panelRef.current
        const rows = panel?.querySelector('[data-timeline-scroll]')
        if (!panel || !rows) return
        fitted.current = { added, openings }
        const wanted = Math.min(neededHeight(panel, rows, own), grownShare * innerHeight)
        setGrown((held) => (added < before ? Math.min(held, wanted) : wanted))
        // What has been added is selected. It may still be out of sight where the window has no room for more.
        if (isOpen && added > before) setTimeout(() => rows.querySelector('[data-region][data-selected=true]')?.scrollIntoView({ block: 'nearest' }), 60)
      })
    })
    return () => cancelAnimationFrame(frame)
  }, [panelRef, durationSec, added, openings, own, setGrown])
}

export interface TimelineResizerProps {
  panelRef: RefObject<HTMLElement | null>
  setHeight: (height: number) => void
}

/** The upper edge of the timeline, to be dragged. */
export function TimelineResizer({ panelRef, setHeight }: TimelineResizerProps) {
  const drag = useRef<{ y: number; height: number } | null>(null)
  const heightAt = ({ clientY }: PointerEvent) => clampTimelineHeight(drag.current!.height + drag.current!.y - clientY, innerHeight)
  const release = (event: PointerEvent) => {
    if (!drag.current) return
    if (event.type === 'pointerup' && event.clientY !== drag.current.y) writePageSetting(settingKey, String(Math.round(heightAt(event))))
    drag.current = null
  }
  return (
    <div
      role="separator"
      aria-orientation="horizontal"
      aria-label="Resize timeline"
      className="group absolute inset-x-0 -top-1 z-30 h-2 cursor-ns-resize touch-none"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        drag.current = { y: event.clientY, height: panelRef.current!.offsetHeight }
      }}
      onPointerMove={(event) => drag.current && setHeight(heightAt(event))}
      onPointerUp={release}
      onPointerCancel={release}
    >
      <span className="absolute inset-x-0 top-[3px] h-0.5 bg-accent opacity-0 transition-opacity group-hover:opacity-60 group-active:opacity-100" />
    </div>
  )
}
