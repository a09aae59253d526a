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

const isSamePlace = (a: Placed, b: Placed) => a.startMs === b.startMs && a.endMs === b.endMs && a.rowId === b.rowId

/** Where a block lies; the rest is worked out by the style sheet, from the visible range. */
export const placeStyle = ({ startMs, endMs }: { readonly startMs: number; readonly endMs: number }) =>
  ({ '--at': startMs, '--end': endMs }) as React.CSSProperties

/**
 * The drawn timeline under the pointer: which time and row lie where. It shows what a drag would give by moving the blocks
 * that are there, without drawing anything anew.
 */
export class TrackSurface {
  readonly #timeline: Timeline
  readonly #root: HTMLElement
  readonly #lane: HTMLElement
  readonly #moved = new Set<HTMLElement>()

  constructor(timeline: Timeline, root: HTMLElement) {
    this.#timeline = timeline
    this.#root = root
    this.#lane = root.querySelector<HTMLElement>('[data-lane]')!
  }

  get widthPx(): number {
    return this.#lane.clientWidth
  }

  /** How far along the visible part a place is, 0 to 1 within it. */
  shareAt(clientX: number): number {
    const { left, width } = this.#lane.getBoundingClientRect()
    return (clientX - left) / Math.max(1, width)
  }

  timeAt(clientX: number): TimelineMs {
    const { view, leadInMs } = this.#timeline
    const { range } = view.state
    return timelineMs(range.startMs + this.shareAt(clientX) * lengthOf(range) - leadInMs)
  }

  /** The moment of the timeline nearest to a place, intro and outro included. */
  momentAt(clientX: number): TimelineMs {
    const { leadInMs } = this.#timeline
    return timelineMs(clampRange(this.timeAt(clientX), -leadInMs, totalMsOf(this.#timeline) - leadInMs))
  }

  /** The row that a block lies over the most, when it has been moved up or down. */
  rowUnder(rowId: string, byPx: number): string | null {
    const rows = [...this.#root.querySelectorAll<HTMLElement>('[data-row]')].map((row) => ({ id: row.dataset.row!, ...pick(row.getBoundingClientRect()) }))
    const own = rows.find(({ id }) => id === rowId)
    if (!own) return null
    const shared = rows.map(({ id, top, bottom }) => ({ id, px: Math.min(bottom, own.bottom + byPx) - Math.max(top, own.top + byPx) }))
    const most = shared.reduce((best, row) => (row.px > best.px ? row : best))
    return most.px > 0 ? most.id : null
  }

  #place({ style }: HTMLElement, place: Placed | null, rowId?: string): void {
    const shiftPx = place?.rowId && rowId && place.rowId !== rowId ? this.#distance(rowId, place.rowId) : 0
    if (place) {
      style.setProperty('--at', String(place.startMs))
      style.setProperty('--end', String(place.endMs))
    }
    style.visibility = place ? '' : 'hidden'
    style.translate = shiftPx ? `0 ${shiftPx}px` : ''
  }

  #distance(fromRowId: string, toRowId: string): number {
    const topOf = (id: string) => this.#root.querySelector(`[data-row="${id}"]`)?.getBoundingClientRect().top ?? 0
    return topOf(toRowId) - topOf(fromRowId)
  }

  /** Shows the blocks as another document has them; with the document itself all are back in their places. */
  preview(document: EditorDocument, outcome: EditorDocument): void {
    const before = new Map(regionsOf(document).map((region) => [region.id, region]))
    const after = new Map(regionsOf(outcome).map((region) => [region.id, region]))
    // Blocks come into the page while the timeline moves on under a drag.
    for (const block of this.#root.querySelectorAll<HTMLElement>('[data-region]')) {
      const id = block.dataset.region!
      const region = before.get(id)
      const now = after.get(id) ?? null
      const isAtHome = !region || (now !== null && isSamePlace(region, now))
      if (isAtHome && !this.#moved.has(block)) continue
      if (isAtHome) this.#moved.delete(block)
      else this.#moved.add(block)
      this.#place(block, now, region?.rowId)
    }
  }

  /** Names a span beside the pointer; without one, nothing. */
  readOut(span: { readonly startMs: number; readonly endMs: number } | null, clientX = 0): void {
    const label = this.#root.querySelector<HTMLElement>('[data-readout]')!
    label.dataset.shown = String(span !== null)
    if (!span) return
    const { leadInMs } = this.#timeline
    label.textContent = formatTimelineSpan({ startMs: span.startMs + leadInMs, endMs: span.endMs + leadInMs })
    const { left, width } = this.#lane.getBoundingClientRect()
    label.style.left = `${clampRange(clientX - left, 0, width - label.offsetWidth)}px`
  }

  /** The pointer's shape while something is held. */
  holdAs(hand: 'move' | 'resize' | 'playhead' | null): void {
    if (hand) this.#root.dataset.hand = hand
    else delete this.#root.dataset.hand
  }
}

const pick = ({ top, bottom }: DOMRect) => ({ top, bottom })
