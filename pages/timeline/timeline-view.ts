import { createStore, type StoreApi } from 'zustand/vanilla'
import type { ClipRegion } from '../model/clip'
import { footageFinder } from '../model/clip-map'
import type { SourceMs, TimelineMs } from '../model/time'
import { shownRange, wholeRange, type VisibleRange } from './visible-range'

/** A picture of the recording to which the playhead can skip. */
export interface Keyframe {
  readonly id: string
  readonly moment: SourceMs
}

/** The marks that the timeline has now, with their places. One whose picture is cut out waits until it is back. */
export function shownKeyframes(keyframes: readonly Keyframe[], clips: readonly ClipRegion[]): { readonly id: string; readonly time: TimelineMs }[] {
  const find = footageFinder(clips)
  return keyframes.flatMap(({ id, moment }) => {
    const time = find(moment)
    return time === null ? [] : { id, time }
  })
}

export interface TimelineViewState {
  readonly range: VisibleRange
  /** In the order in which they were set. */
  readonly keyframes: readonly Keyframe[]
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

  /** The timeline has become longer or shorter, with its intro and outro and the sounds behind them. */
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

  forgetMarker(): void {
    if (this.state.pendingMarkerMs !== null) this.store.setState({ pendingMarkerMs: null })
  }

  addKeyframe(moment: SourceMs): void {
    const { keyframes } = this.state
    if (keyframes.some((keyframe) => keyframe.moment === moment)) return
    this.store.setState({ keyframes: [...keyframes, { id: crypto.randomUUID(), moment }] })
  }

  selectKeyframe(selectedKeyframeId: string | null): void {
    if (this.state.selectedKeyframeId !== selectedKeyframeId) this.store.setState({ selectedKeyframeId })
  }

  moveKeyframe(id: string, moment: SourceMs): void {
    this.store.setState(({ keyframes }) => ({ keyframes: keyframes.map((keyframe) => (keyframe.id === id ? { id, moment } : keyframe)) }))
  }

  /** Answers whether one was selected. */
  deleteSelectedKeyframe(): boolean {
    const { keyframes, selectedKeyframeId } = this.state
    if (selectedKeyframeId === null) return false
    this.store.setState({ keyframes: keyframes.filter(({ id }) => id !== selectedKeyframeId), selectedKeyframeId: null })
    return true
  }
}
