import { useEffect, useRef, useState, type PointerEvent, type RefObject } from 'react'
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

/** How tall the timeline is: as the user wants it, else a part of the window that grows with its rows. */
export function usePanelHeight() {
  const panelRef = useRef<HTMLElement>(null)
  const [height, setHeight] = useState(storedHeight)
  const openings = useSession((state) => state.openings)

  // What had grown for the rows of one project would leave the next one's picture small above empty room.
  useEffect(() => setHeight(storedHeight()), [openings])
  useEffect(() => {
    const clamp = () => setHeight((held) => held && clampTimelineHeight(held, innerHeight))
    window.addEventListener('resize', clamp)
    return () => window.removeEventListener('resize', clamp)
  }, [])
  useGrowth(panelRef, height, setHeight)
  useEffect(() => {
    const { style } = document.documentElement
    // Toasts show above it.
    const observer = new ResizeObserver(() => style.setProperty('--timeline-height', `${panelRef.current?.offsetHeight ?? 0}px`))
    observer.observe(panelRef.current!)
    return () => observer.disconnect()
  }, [])

  return { panelRef, setHeight, style: { height: height ?? '15vh', minHeight: minTimelineHeight } }
}

/** Room above the rows that come newly, so that the last one doesn't touch the edge. */
const spareHeight = 16

/** Shows the rows that come newly, or that the music covers, as far as there is room. Only the user's own height is kept for the next time. */
function useGrowth(panelRef: RefObject<HTMLElement | null>, height: number | null, setHeight: (height: number) => void): void {
  const durationSec = useSession((state) => state.durationSec)
  const added = useSession(({ document, sourceAudioTracks }) => {
    const ownTracks = document.clipRegions.some(({ showSourceAudio }) => showSourceAudio) ? sourceAudioTracks.length : 0
    const strip = document.backgroundMusic ? 1 : 0
    return document.audioRegions.length + document.annotationRegions.length + ownTracks + strip
  })
  const openings = useSession((state) => state.openings)
  const before = useRef({ added: 0, openings: -1 })

  useEffect(() => {
    if (!(durationSec > 0)) return
    const isOpen = openings === before.current.openings
    const hasGrown = added > (isOpen ? before.current.added : 0)
    // What opens begins with its first row.
    const isNew = hasGrown && isOpen
    before.current = { added, openings }
    if (!hasGrown && height !== null) return
    // The rows are drawn one frame later.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => {
        const panel = panelRef.current
        const rows = panel?.querySelector('[data-timeline-scroll]')
        if (!panel || !rows) return
        const hidden = rows.scrollHeight - rows.clientHeight
        const current = panel.offsetHeight
        const wanted = Math.min(Math.ceil(current + hidden + spareHeight), Math.max(current, maxTimelineHeight(innerHeight)))
        if (hidden > 0 && wanted > current) setHeight(wanted)
        // What has been added is selected. It may still be out of sight where the window has no room for more.
        if (isNew) setTimeout(() => rows.querySelector('[data-region][data-selected=true]')?.scrollIntoView({ block: 'nearest' }), 60)
      })
    })
    return () => cancelAnimationFrame(frame)
  }, [panelRef, durationSec, added, openings, height, setHeight])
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
