import { createStore, type StoreApi } from 'zustand/vanilla'
import { timelineMs, type TimelineMs } from '../model/time'
import { clampRange } from '../model/values'
import { shownRange, wholeRange, type VisibleRange } from './visible-range'

/** A place on the timeline to which the playhead can skip. */
export interface TimelineKeyframe {
  readonly id: string
  readonly time: TimelineMs
}

export interface TimelineViewState {
  readonly range: VisibleRange
  /** In the order in which they were set. */
  readonly keyframes: readonly TimelineKeyframe[]
  readonly selectedKeyframeId: string | null
  readonly collapsedRowIds: readonly string[]
  /** The first end of a span that is to become a clip of its own. */
  readonly pendingMarkerMs: TimelineMs | null
  /** A block is in the user's hand. */
  readonly isDragging: boolean
}

const fresh: TimelineViewState = {
  range: wholeRange(0), keyframes: [], selectedKeyframeId: null, collapsedRowIds: [], pendingMarkerMs: null, isDragging: false,
}

/** How the timeline of the opened recording is looked at. Nothing of it is saved. */
export class TimelineView {
  /** What was asked for. The timeline may be too short for it now, and as long again after a step back. */
  private chosen = fresh.range
  private totalMs = 0
  private heldEndMs = 0
  readonly store: StoreApi<TimelineViewState> = createStore<TimelineViewState>(() => fresh)

  get state(): TimelineViewState {
    return this.store.getState()
  }

  /** Another recording or project is open. */
  reset(): void {
    this.totalMs = 0
    this.heldEndMs = 0
    this.chosen = fresh.range
    this.store.setState(fresh)
  }

  /** The timeline's end, which a held clip takes along. */
  get endMs(): number {
    return Math.max(this.totalMs, this.heldEndMs)
  }

  show(range: VisibleRange): void {
    this.chosen = range
    this.follow()
  }

  /** The timeline has become longer or shorter, intro and outro included. */
  setLength(totalMs: number, range = this.chosen): void {
    this.totalMs = totalMs
    this.show(range)
  }

  /** The timeline would reach so far if the held clip were let go; 0 when none is held. */
  hold(endMs: number): void {
    this.heldEndMs = endMs
    this.follow()
  }

  private follow(): void {
    const { startMs, endMs } = this.state.range
    const range = shownRange(this.chosen, this.endMs)
    if (range.startMs !== startMs || range.endMs !== endMs) this.store.setState({ range })
  }

  toggleCollapsed(rowId: string): void {
    const { collapsedRowIds: rows } = this.state
    this.store.setState({ collapsedRowIds: rows.includes(rowId) ? rows.filter((id) => id !== rowId) : [...rows, rowId] })
  }

  addKeyframe(at: TimelineMs, endMs: TimelineMs): void {
    const { keyframes } = this.state
    const time = timelineMs(clampRange(at, 0, endMs))
    if (keyframes.some((keyframe) => Math.abs(keyframe.time - time) < 1)) return
    this.store.setState({ keyframes: [...keyframes, { id: crypto.randomUUID(), time }] })
  }

  selectKeyframe(selectedKeyframeId: string | null): void {
    if (this.state.selectedKeyframeId !== selectedKeyframeId) this.store.setState({ selectedKeyframeId })
  }

  moveKeyframe(id: string, to: number, endMs: TimelineMs): void {
    const time = timelineMs(clampRange(to, 0, endMs))
    this.store.setState(({ keyframes }) => ({ keyframes: keyframes.map((keyframe) => (keyframe.id === id ? { id, time } : keyframe)) }))
  }

  /** Answers whether one was selected. */
  deleteSelectedKeyframe(): boolean {
    const { keyframes, selectedKeyframeId } = this.state
    if (selectedKeyframeId === null) return false
    this.store.setState({ keyframes: keyframes.filter(({ id }) => id !== selectedKeyframeId), selectedKeyframeId: null })
    return true
  }
}
