import { createContext, use } from 'react'
import { useStore } from 'zustand'
import type { EditorDocument, Operation } from '../model/editor-document'
import type { TimelineMs } from '../model/time'
import type { TimelineView, TimelineViewState } from './timeline-view'

/** The edited document. */
export interface TimelineSession {
  readonly state: { readonly document: EditorDocument; readonly durationSec: number }
  commit(operation: Operation): void
  /** Runs a press on something, whose settings then show. */
  select(operation: Operation): void
}

/** Where the preview stands. Times of the intro lie before 0, those of the outro behind `endMs`. */
export interface TimelinePlayhead {
  readonly timelineMs: TimelineMs
  /** Of the recording's part, gaps included. */
  readonly endMs: TimelineMs
  /** The film plays, and the playhead moves by itself. */
  readonly plays: boolean
  seek(time: TimelineMs): void
  /** The playhead is in the user's hand until it is dropped. */
  drag(time: TimelineMs): void
  drop(): void
  /** Answers how to stop listening. */
  onMove(listener: () => void): () => void
}

export interface Timeline {
  readonly view: TimelineView
  readonly session: TimelineSession
  readonly playhead: TimelinePlayhead
  /** How long the intro and the outro are. */
  readonly leadInMs: number
  readonly tailMs: number
}

/** Intro, recording and outro. */
export const totalMsOf = ({ playhead, leadInMs, tailMs }: Pick<Timeline, 'playhead' | 'leadInMs' | 'tailMs'>) => leadInMs + playhead.endMs + tailMs

/** How much there is to look at: a held clip takes the end along, and sounds may lie behind it. */
export const viewableMsOf = (timeline: Timeline) => Math.max(totalMsOf(timeline), timeline.view.endMs)

export const TimelineContext = createContext<Timeline | null>(null)

export function useTimeline(): Timeline {
  const timeline = use(TimelineContext)
  if (!timeline) throw new Error('useTimeline must be used within a TimelineEditor')
  return timeline
}

export const useTimelineView = <Value>(select: (state: TimelineViewState) => Value): Value => useStore(useTimeline().view.store, select)
