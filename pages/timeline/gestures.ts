// One surface hears every press, so that click, drag, edge, scrub and Shift never answer the same one:
//
// pressed            let go within 3 px     dragged                     with Shift             with Ctrl or Cmd
// header, button     its own                -                           its own                its own
// keyframe           selected               moves                       marker                 as without
// playhead           as what lies there     moves, holds at keyframes   marker                 as without
// zoom               selected               moves                       selected up to there   selected too
// other block        selected               moves, also between rows    marker                 as without
// end of a clip      selected               resizes                     marker                 as without
// end of another     selected               resizes                     as its block           as its block
// free zoom row      new zoom               -                           marker                 as without
// anywhere else      playhead, deselects    playhead goes along         marker                 as without
//
// An end of a block right under the playhead's line goes before the line. Escape takes back what a drag has done so far.

import { carveClips } from '../model/clip-edits'
import { shownMomentAt, timelineEndMs } from '../model/clip-map'
import { roomForZoom } from '../model/placement'
import type { RegionKind } from '../model/region'
import { clearSelection, selectRegion, selectZoom, type SelectModifiers } from '../model/selection-edits'
import { timelineItems } from '../model/timeline-items'
import { timelineMs, type TimelineMs } from '../model/time'
import { addZoom } from '../model/zoom-edits'
import { clampRange } from '../model/values'
import { gripAt } from './block'
import { moveBlock, type BlockMove, type Grip } from './moved-block'
import type { Timeline } from './timeline-context'
import { shownKeyframes } from './timeline-view'
import type { TrackSurface } from './track-surface'

export interface Point {
  readonly x: number
  readonly y: number
}

/** What a press has begun. */
export interface Gesture {
  /** The pointer has moved. Called at most once a frame, and not before it has left the place where it was pressed. */
  move?(at: Point): void
  /** The pointer is let go; `hasMoved` is false for a click. */
  end?(at: Point, hasMoved: boolean): void
  /** Puts everything back. */
  cancel?(): void
  /** The timeline moves on while the pointer is held at its edge, a clip's also behind its end: it grows with the clip. */
  readonly pans?: 'within' | 'behind-end'
}

export interface Press extends Point, SelectModifiers {
  readonly target: Element
}

export const clickPx = 3
/** A keyframe this near takes hold of the playhead. */
const keyframeHoldMs = 150

/** What follows from a press. Null when the surface has no part in it. */
export function beginGesture(timeline: Timeline, surface: TrackSurface, press: Press): Gesture | null {
  const find = (selector: string) => press.target.closest<HTMLElement>(selector)
  if (find('[data-track-header],button')) return null
  const block = find('[data-region]')
  const kind = block?.dataset.kind as RegionKind | undefined
  if (press.shift && kind !== 'zoom') return placeMarker(timeline, surface, press)

  const keyframe = find('[data-keyframe]')
  if (keyframe) return moveKeyframe(timeline, surface, keyframe.dataset.keyframe!)
  if (find('[data-playhead]')) return pressPlayhead(timeline, surface, press)
  if (block) return pressBlock(timeline, surface, press, pressedBlock(block, press))
  return find('[data-zoom-lane]') ? placeZoom(timeline, surface) : scrub(timeline, surface, press)
}

interface PressedBlock {
  readonly id: string
  readonly kind: RegionKind
  readonly grip: Grip
  /** It goes where its clip goes. */
  readonly isFixed: boolean
}

const pressedBlock = (block: HTMLElement, { x }: Point): PressedBlock => ({
  id: block.dataset.region!, kind: block.dataset.kind as RegionKind, grip: gripAt(block, x), isFixed: block.dataset.fixed === 'true',
})

function pressPlayhead(timeline: Timeline, surface: TrackSurface, press: Press): Gesture {
  const beneath = document.elementsFromPoint(press.x, press.y).find((element) => !element.closest('[data-playhead]'))
  const block = beneath?.closest<HTMLElement>('[data-region]')
  if (!block) return movePlayhead(timeline, surface)
  const { left, right } = block.getBoundingClientRect()
  const pressed = pressedBlock(block, press)
  const end = press.x - left <= clickPx ? 'start' : right - press.x <= clickPx ? 'end' : null
  // A fresh cut or speed point lies just there and wants to be taken. Elsewhere the line itself is held: it stands where
  // blocks begin, and dragging their ends along would cut away footage.
  if (end && !pressed.isFixed && isJoint(timeline, pressed.id, end)) return pressBlock(timeline, surface, press, pressed)
  const gesture = movePlayhead(timeline, surface)
  return {
    ...gesture,
    end(at, hasMoved) {
      gesture.end?.(at, hasMoved)
      if (!hasMoved) pressBlock(timeline, surface, press, { ...pressed, grip: 'body' })
    },
  }
}

/** Whether another clip meets this end of a clip. */
function isJoint({ session }: Timeline, clipId: string, end: 'start' | 'end'): boolean {
  const { clipRegions } = session.state.document
  const clip = clipRegions.find(({ id }) => id === clipId)
  return clip !== undefined && clipRegions.some((other) => Math.abs(end === 'start' ? other.endMs - clip.startMs : other.startMs - clip.endMs) < 1)
}

function pressBlock(timeline: Timeline, surface: TrackSurface, press: Press, { id, kind, grip, isFixed }: PressedBlock): Gesture {
  const { session, view } = timeline
  // The start of a clip may set the speed of the selected one before it, which therefore stays selected.
  if (kind !== 'clip' || grip === 'body' || isFixed) {
    view.selectKeyframe(null)
    session.select((document) => (kind === 'zoom' ? selectZoom(document, id, press) : selectRegion(document, kind, id)))
  }
  return isFixed || (kind === 'zoom' && (press.shift || press.meta)) ? {} : dragBlock(timeline, surface, press, id, grip)
}

function dragBlock({ view, session, playhead, leadInMs, tailMs }: Timeline, surface: TrackSurface, press: Press, id: string, grip: Grip): Gesture {
  const { document } = session.state
  const item = timelineItems(document, false).find((candidate) => candidate.id === id)
  if (!item) return {}
  const shownEndMs = timelineMs(playhead.endMs + tailMs)
  // A sound that goes on behind the timeline's end is held where its block is seen to end. One that begins there has no such place.
  const isHeldAtEnd = item.variant === 'audio' && grip === 'end' && item.span.startMs < shownEndMs && shownEndMs < item.span.endMs
  const endMs = isHeldAtEnd ? shownEndMs : item.span.endMs
  const held = { id, span: { ...item.span, endMs } }
  const pressedAt = surface.timeAt(press.x)
  const row = surface.rowPlace(item.rowId)
  const { range } = view.state

  const moveTo = ({ x, y }: Point): BlockMove => {
    // Taken to another row, a block keeps its time unless it is moved along, too.
    const isAlong = Math.abs(x - press.x) > clickPx || view.state.range !== range
    return { item: held, grip, byMs: isAlong ? surface.timeAt(x) - pressedAt : 0, overRowId: surface.rowUnder(row, y - press.y) }
  }
  const letGo = () => {
    surface.preview(document, document)
    surface.readOut(null)
    surface.holdAs(null)
    view.hold(0)
    view.store.setState({ isDragging: false })
  }
  return {
    pans: item.variant === 'clip' ? 'behind-end' : 'within',
    move(at) {
      if (!view.state.isDragging) view.store.setState({ isDragging: true })
      surface.holdAs(grip === 'body' ? 'move' : 'resize')
      const moved = moveBlock(document, playhead.endMs, moveTo(at))
      surface.preview(document, moved?.document ?? document)
      if (moved && item.variant === 'clip') view.hold(leadInMs + timelineEndMs(moved.document.clipRegions, 0) + tailMs)
      surface.readOut(moved && (timelineItems(moved.document, false).find((candidate) => candidate.id === id)?.span ?? null), at.x)
    },
    end(at, hasMoved) {
      const move = hasMoved ? moveTo(at) : null
      letGo()
      if (!hasMoved && item.variant === 'clip') session.select((current) => selectRegion(current, 'clip', id))
      if (move) session.commit((current) => moveBlock(current, playhead.endMs, move) ?? current)
    },
    cancel: letGo,
  }
}

function moveKeyframe({ view, session }: Timeline, surface: TrackSurface, id: string): Gesture {
  const from = view.state.keyframes.find((keyframe) => keyframe.id === id)?.moment
  view.selectKeyframe(id)
  if (from === undefined) return {}
  const moveTo = ({ x }: Point) => view.moveKeyframe(id, shownMomentAt(surface.timeAt(x), session.state.document.clipRegions))
  return {
    move(at) {
      surface.holdAs('resize')
      moveTo(at)
    },
    end(at, hasMoved) {
      if (hasMoved) moveTo(at)
      surface.holdAs(null)
    },
    cancel() {
      view.moveKeyframe(id, from)
      surface.holdAs(null)
    },
  }
}

/** The playhead goes with the pointer from now on. */
function takePlayhead({ playhead }: Timeline, surface: TrackSurface, timeAt: (at: Point) => TimelineMs): Gesture {
  const from = playhead.timelineMs
  const letGo = () => {
    surface.holdAs(null)
    playhead.drop()
  }
  return {
    move(at) {
      surface.holdAs('playhead')
      playhead.drag(timeAt(at))
    },
    end(at, hasMoved) {
      if (hasMoved) playhead.drag(timeAt(at))
      letGo()
    },
    cancel() {
      playhead.drag(from)
      letGo()
    },
  }
}

function movePlayhead(timeline: Timeline, surface: TrackSurface): Gesture {
  const { view, session, leadInMs } = timeline
  return takePlayhead(timeline, surface, ({ x }) => {
    const time = surface.momentAt(x)
    const { keyframes, range } = view.state
    const near = shownKeyframes(keyframes, session.state.document.clipRegions).find((keyframe) => {
      const shown = keyframe.time + leadInMs
      return Math.abs(keyframe.time - time) <= keyframeHoldMs && shown >= range.startMs && shown <= range.endMs
    })
    return near?.time ?? time
  })
}

function scrub(timeline: Timeline, surface: TrackSurface, press: Press): Gesture {
  const { view, session, playhead } = timeline
  const gesture = takePlayhead(timeline, surface, ({ x }) => surface.momentAt(x))
  view.selectKeyframe(null)
  session.commit(clearSelection)
  playhead.drag(surface.momentAt(press.x))
  return gesture
}

/** The first press marks a place, the second makes the stretch between the two a clip of its own. Escape takes the first one away. */
function placeMarker({ view, session, playhead }: Timeline, surface: TrackSurface, press: Press): Gesture {
  const marker = timelineMs(Math.round(clampRange(surface.timeAt(press.x), 0, playhead.endMs)))
  const { pendingMarkerMs: first } = view.state
  view.store.setState({ pendingMarkerMs: first === null ? marker : null })
  if (first !== null) session.select((document) => carveClips(document, { startMs: first, endMs: marker }))
  return {}
}

function placeZoom({ session }: Timeline, surface: TrackSurface): Gesture {
  return {
    end(at, hasMoved) {
      const { document, durationSec } = session.state
      const room = hasMoved ? null : roomForZoom(document, surface.timeAt(at.x), durationSec * 1000)
      if (room) session.select((current) => addZoom(current, room))
    },
  }
}
