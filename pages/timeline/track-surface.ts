import type { EditorDocument } from '../model/editor-document'
import type { Region } from '../model/region'
import { timelineMs, type TimelineMs } from '../model/time'
import { rowOfAnnotation, rowOfAudio } from '../model/timeline-rows'
import { clampRange } from '../model/values'
import { formatTimelineSpan } from './ruler-ticks'
import { totalMsOf, type Timeline } from './timeline-context'
import { lengthOf } from './visible-range'

interface Placed extends Region {
  readonly rowId?: string
}

/** Every block's region. Those that can change rows say where they lie. */
const regionsOf = ({ clipRegions, zoomRegions, annotationRegions, audioRegions }: EditorDocument): Placed[] => [
  ...clipRegions,
  ...zoomRegions,
  ...annotationRegions.map((annotation) => ({ ...annotation, rowId: rowOfAnnotation(annotation) })),
  ...audioRegions.map((audio) => ({ ...audio, rowId: rowOfAudio(audio) })),
]

interface RowPlace {
  readonly top: number
  readonly bottom: number
}

/** Where a held block makes the rows scroll, and how far in a frame. */
const edgePx = 14
const scrollPx = 4

const isSamePlace = (a: Placed, b: Placed) => a.startMs === b.startMs && a.endMs === b.endMs && a.rowId === b.rowId

/** Where a block lies; the rest is worked out by the style sheet, from the visible range. */
export const placeStyle = ({ startMs, endMs }: { readonly startMs: number; readonly endMs: number }) =>
  ({ '--at': startMs, '--end': endMs }) as React.CSSProperties

/**
 * The drawn timeline under the pointer: which time and row lie where. It shows what a drag would give by moving the blocks
 * that are there, without drawing anything anew.
 */
export class TrackSurface {
  private readonly timeline: Timeline
  private readonly root: HTMLElement
  private readonly lane: HTMLElement
  private readonly moved = new Set<HTMLElement>()

  constructor(timeline: Timeline, root: HTMLElement) {
    this.timeline = timeline
    this.root = root
    this.lane = root.querySelector<HTMLElement>('[data-lane]')!
  }

  get widthPx(): number {
    return this.lane.clientWidth
  }

  /** How far along the visible part a place is, 0 to 1 within it. */
  shareAt(clientX: number): number {
    const { left, width } = this.lane.getBoundingClientRect()
    return (clientX - left) / Math.max(1, width)
  }

  timeAt(clientX: number): TimelineMs {
    const { view, leadInMs } = this.timeline
    const { range } = view.state
    return timelineMs(range.startMs + this.shareAt(clientX) * lengthOf(range) - leadInMs)
  }

  /** The moment of the timeline nearest to a place, intro and outro included. */
  momentAt(clientX: number): TimelineMs {
    const { leadInMs } = this.timeline
    return timelineMs(clampRange(this.timeAt(clientX), -leadInMs, totalMsOf(this.timeline) - leadInMs))
  }

  /** Those that show their blocks: a folded one takes none. */
  private get rows(): (RowPlace & { id: string })[] {
    return [...this.root.querySelectorAll<HTMLElement>('[data-row]:not([data-collapsed=true])')].map((row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return { id: row.dataset.row!, top, bottom }
    })
  }

  rowPlace(rowId: string): RowPlace {
    return this.rows.find(({ id }) => id === rowId) ?? { top: 0, bottom: 0 }
  }

  /** The row that a block lies over the most, when it has been moved up or down from its own. */
  rowUnder({ top: ownTop, bottom: ownBottom }: RowPlace, byPx: number): string | null {
    const shared = this.rows.map(({ id, top, bottom }) => ({ id, px: Math.min(bottom, ownBottom + byPx) - Math.max(top, ownTop + byPx) }))
    const most = shared.reduce((best, row) => (row.px > best.px ? row : best))
    return most.px > 0 ? most.id : null
  }

  /** Scrolls the rows while the pointer is held at their upper or lower edge. */
  scrollAt(clientY: number): boolean {
    const scroll = this.root.closest('[data-timeline-scroll]')!
    const { top, bottom } = scroll.getBoundingClientRect()
    const before = scroll.scrollTop
    scroll.scrollTop += clientY < top + edgePx ? -scrollPx : clientY > bottom - edgePx ? scrollPx : 0
    return scroll.scrollTop !== before
  }

  private place({ style }: HTMLElement, place: Placed | null, rowId?: string): void {
    const shiftPx = place?.rowId && rowId && place.rowId !== rowId ? this.rowPlace(place.rowId).top - this.rowPlace(rowId).top : 0
    if (place) {
      style.setProperty('--at', String(place.startMs))
      style.setProperty('--end', String(place.endMs))
    }
    style.visibility = place ? '' : 'hidden'
    style.translate = shiftPx ? `0 ${shiftPx}px` : ''
  }

  /** Shows the blocks as another document has them; with the document itself all are back in their places. */
  preview(document: EditorDocument, outcome: EditorDocument): void {
    const before = new Map(regionsOf(document).map((region) => [region.id, region]))
    const after = new Map(regionsOf(outcome).map((region) => [region.id, region]))
    // Blocks come into the page while the timeline moves on under a drag.
    for (const block of this.root.querySelectorAll<HTMLElement>('[data-region]')) {
      const id = block.dataset.region!
      const region = before.get(id)
      const now = after.get(id) ?? null
      const isAtHome = !region || (now !== null && isSamePlace(region, now))
      if (isAtHome && !this.moved.has(block)) continue
      if (isAtHome) this.moved.delete(block)
      else this.moved.add(block)
      this.place(block, now, region?.rowId)
    }
  }

  /** Names a span beside the pointer; without one, nothing. */
  readOut(span: { readonly startMs: number; readonly endMs: number } | null, clientX = 0): void {
    const label = this.root.querySelector<HTMLElement>('[data-readout]')!
    label.dataset.shown = String(span !== null)
    if (!span) return
    label.textContent = formatTimelineSpan(span, this.timeline.leadInMs)
    const { left, width } = this.lane.getBoundingClientRect()
    label.style.left = `${clampRange(clientX - left, 0, width - label.offsetWidth)}px`
  }

  /** The pointer's shape while something is held. */
  holdAs(hand: 'move' | 'resize' | 'playhead' | null): void {
    if (hand) this.root.dataset.hand = hand
    else delete this.root.dataset.hand
  }
}
