/*
 * Lays a box over the picture for each annotation shown at the playhead and turns presses, drags
 * and keys on it into selections and edits. For each one, placed works out the whole box, the part
 * that is seen and the room it may move in, all as fractions of the frame. A moved box is
 * committed to the session's document. A double click builds on the click before it, which has
 * noted the annotation that was pressed.
 */
import { useEffect, useRef, type KeyboardEvent, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { AnnotationRegion } from '../../model/annotation'
import { setAnnotationBox } from '../../model/annotation-edits'
import { LEAST_SIDE, seenBox, type SeenRecording } from '../../model/annotation-place'
import { boxAround, commonBox, dragBox, wholeBox, withSidesOf, type Box, type BoxHandle } from '../../model/dragged-box'
import { selectedId } from '../../model/selection'
import { selectRegion } from '../../model/selection-edits'
import type { SourceMs } from '../../model/time'
import { cornerHandles, placeOf } from '../../panels/box-handles'
import type { VideoPlaybackHandle } from '../../render/preview/video-playback'
import { annotationsAt } from '../../render/scene/annotations'
import { useScopedTranslator } from '../../shell/i18n'
import { classes } from '../../shell/ui/classes'
import { useEditor, useSession, useTransport } from '../editor'
import { arrowSteps, useBoxDrag } from './use-box-drag'

type Annotation = AnnotationRegion<SourceMs>

/**
 * Each strip stops short of the corners, which leaves those to the corner handles.
 */
const edges: readonly (readonly [BoxHandle, look: string])[] = [
  [['top'], 'inset-x-1.5 -top-1 h-2 cursor-ns-resize'],
  [['bottom'], 'inset-x-1.5 -bottom-1 h-2 cursor-ns-resize'],
  [['left'], 'inset-y-1.5 -left-1 w-2 cursor-ew-resize'],
  [['right'], 'inset-y-1.5 -right-1 w-2 cursor-ew-resize'],
]
const cornerLook = 'size-3 rounded-full border-2 border-accent bg-white'
/**
 * Corners come after the edges, so they are drawn later and lie on top where the two meet.
 */
const handles = [...edges, ...cornerHandles.map(([handle, look]) => [handle, classes(cornerLook, look)] as const)]

/** An annotation where the frame shows it; lengths are fractions of the frame. */
interface PlacedAnnotation {
  /**
   * The box is what an edit changes; the seen part is what is drawn and can be pressed. They
   * differ where a blur reaches past the recording's edge.
   */
  annotation: Annotation
  box: Box
  /** The part of the box that can be seen. */
  seen: Box
  /** Where the box may go. */
  room: Box
}

/** What lies on the recording ends with it. Null where none of it is in the frame. */
function placed(annotation: Annotation, recording: SeenRecording | null): PlacedAnnotation | null {
  const box = seenBox(annotation, recording)
  const onFrame = { annotation, box, seen: box, room: wholeBox }
  // Anything but a blur has the whole frame as its room, unless it is marked as lying on the
  // recording, which gives it no box here. A blur is treated the same while the recording's place
  // is not known.
  if (annotation.type !== 'blur' || !recording) return annotation.onRecording ? null : onFrame
  // The part of the recording that is inside the frame, as a zoomed one may reach beyond it.
  const picture = commonBox(recording.shown, wholeBox)
  // With the recording shown from 0.1 to 0.9 across, a blur that starts at 0.8 and is 0.3 wide is
  // seen only from 0.8 to 0.9.
  const seen = annotation.onRecording ? picture && commonBox(box, picture) : box
  return seen && { ...onFrame, seen, room: boxAround(box, picture ?? box) }
}

/**
 * Turns the pointer's pixels into fractions of the frame: in a frame 800 wide that starts at 100,
 * a press at 500 is 0.5. The edges count as inside, and a part that is cut off cannot be hit.
 */
function holds({ seen }: PlacedAnnotation, { clientX, clientY }: MouseEvent, frame: HTMLElement): boolean {
  const { x, y, width, height } = frame.getBoundingClientRect()
  const isWithin = (at: number, from: number, length: number) => at >= from && at <= from + length
  return isWithin((clientX - x) / width, seen.x, seen.width) && isWithin((clientY - y) / height, seen.y, seen.height)
}

/** Over the picture, a box for each annotation that it shows, to select, move and resize it with. */
export function AnnotationBoxes({ annotations, preview }: { annotations: readonly Annotation[]; preview: VideoPlaybackHandle }) {
  const { session } = useEditor()
  const frame = useRef<HTMLDivElement>(null)
  const chosenId = useSession(({ document }) => selectedId(document, 'annotation'))
  // The transport moves on constantly during playback. The shallow comparison keeps the old array
  // while it holds the same annotations, so a new moment alone does not render again.
  const shown = useTransport(useShallow(({ sourceMs, isPlaying }) => annotationsAt(annotations, sourceMs, sourceMs, isPlaying ? null : chosenId)))
  const hasBlurred = shown.some(({ type }) => type === 'blur')
  // Only blurs need the recording's place. Without one the selector keeps giving null, so a moving
  // recording causes no renders.
  const recording = useStore(preview.seen, (state) => (hasBlurred ? state.recording : null))
  const boxes = shown.map((annotation) => placed(annotation, recording)).filter((box) => box !== null)

  // A ref rather than state, as it is only read by a later double click and changes nothing on
  // screen.
  const pressedId = useRef('')

  /** Pressing the selected one again leads on to the next under the pointer, as one may lie hidden beneath another. */
  const press = ({ id }: Annotation, event: MouseEvent, isDrag: boolean) => {
    // The second press of two quick ones belongs to the first.
    if (event.detail > 1) return
    // Keeps the one that was pressed, not the one led on to. The first click can raise another box
    // under the pointer, and the double click must still write in the one meant.
    pressedId.current = id
    // Keeps the drawing order, so the lowest box comes first.
    const under = boxes.filter((box) => holds(box, event, frame.current!))
    // With A, B and C under the pointer and B selected, place 1 leads to 2, which is C; from C it
    // wraps round to A. A box that is alone leads back to itself.
    const next = id === chosenId ? under[(under.findIndex(({ annotation }) => annotation.id === id) + 1) % under.length] : null
    // An annotation that was not yet selected is taken as pressed. So is the selected one when no
    // box is found under the pointer.
    const pressed = next?.annotation.id ?? id
    // Only after a plain click are letters the text's own.
    if (isDrag) session.select((document) => selectRegion(document, 'annotation', pressed))
    else session.write(pressed, true)
  }

  // The layer lets presses through, and only the boxes take them. Isolating it keeps their
  // stacking levels from mixing with the rest of the page.
  return (
    <div ref={frame} className="pointer-events-none absolute inset-0 isolate">
      {boxes.map((box, place) => {
        const { annotation } = box
        const { id } = annotation
        // The selected box goes above all others: among three boxes it gets level 3, over 0 to 2.
        // onMove asks the store for the recording's place at that moment, because the value held
        // above is null when no blur is shown.
        return (
          <AnnotationOverlayBox
            key={id}
            placed={box}
            frame={frame}
            isSelected={id === chosenId}
            level={id === chosenId ? boxes.length : place}
            onPress={(event, isDrag) => press(annotation, event, isDrag)}
            onWrite={() => session.write(pressedId.current || id)}
            onMove={(moved) => session.commit((document) => setAnnotationBox(document, id, moved, preview.seen.getState().recording))}
          />
        )
      })}
    </div>
  )
}

interface AnnotationOverlayBoxProps {
  placed: PlacedAnnotation
  /** What the boxes lie in. */
  frame: RefObject<HTMLElement | null>
  isSelected: boolean
  level: number
  /**
   * A drag only selects, while a plain click also lets typed letters go into the text.
   */
  onPress: (event: MouseEvent, isDrag: boolean) => void
  onWrite: () => void
  /**
   * Takes the whole box, including any part that is not seen.
   */
  onMove: (box: Box) => void
}

/**
 * Draws the seen part of one annotation as a button and reports what is done to it through the
 * three callbacks. It keeps no position of its own: the box moves on screen when the document's
 * new value comes back through the props.
 */
function AnnotationOverlayBox({ placed: { annotation, box, seen, room }, frame, isSelected, level, onPress, onWrite, onMove }: AnnotationOverlayBoxProps) {
  const t = useScopedTranslator('editor')
  const rootRef = useRef<HTMLDivElement>(null)
  const drag = useBoxDrag({ frame, least: LEAST_SIDE, onDrag: onMove })
  const { type, content, figureData } = annotation

  // Runs when the selection changes, so the focus follows it from box to box. The view must not
  // scroll on that account.
  useEffect(() => {
    const current = document.activeElement
    // The arrow keys go to the one that the Tab key has led to, and not away from a field.
    if (isSelected && (current === document.body || current?.matches('[data-annotation]'))) rootRef.current!.focus({ preventScroll: true })
  }, [isSelected])

  // An empty handle means moving the whole box. One that is not selected passes null instead of a
  // handle. The starting box is made with the seen part as well, since the handles sit on the
  // edges that are seen and not on the cut-off ones.
  const begin = (handle: BoxHandle) => (event: PointerEvent) => drag.begin(event, isSelected ? handle : null, withSidesOf(box, handle, seen), room)
  const moveByKey = (event: KeyboardEvent) => {
    const by = arrowSteps[event.key]
    // Other keys pass through untouched, and so do arrows on a box that has the focus without
    // being selected.
    if (!by || !isSelected) return
    // Keeps the arrow key from scrolling the page as well.
    event.preventDefault()
    // With Shift the bottom and right sides move, which resizes; without it the empty handle moves
    // the box. The least side and the room limit both.
    onMove(dragBox(box, event.shiftKey ? ['bottom', 'right'] : [], by, LEAST_SIDE, room))
  }

  // An image without picture data or an arrow without its figure gets a label in its box, so that
  // there is something to see and press.
  const missing =
    type === 'image' && !content.startsWith('data:image') ? t('annotations.noImage')
    : type === 'figure' && !figureData ? t('annotations.noArrow')
    : null
  // A tab index of -1 lets code focus the box without making it a stop for the Tab key. The click
  // that ends a drag is ignored, as hasMoved is set by then. Handles keep their clicks to
  // themselves, because on the selected box a click would lead on to the next annotation beneath.
  return (
    <div
      ref={rootRef}
      role="button"
      tabIndex={-1}
      data-annotation={annotation.id}
      aria-label={type === 'text' ? content : t(`annotations.${type === 'figure' ? 'arrow' : type}`)}
      aria-pressed={isSelected}
      className={classes('pointer-events-auto absolute cursor-move touch-none', isSelected ? 'bg-accent/5 outline-2 outline-accent' : 'outline-none')}
      style={{ ...placeOf(seen), zIndex: level }}
      onPointerDown={begin([])}
      {...drag.handlers}
      onClick={(event) => drag.hasMoved.current || onPress(event, drag.isAway(event))}
      onDoubleClick={() => drag.hasMoved.current || onWrite()}
      onKeyDown={moveByKey}
    >
      {missing && <span className="grid size-full place-items-center overflow-hidden rounded border border-dashed border-white/60 bg-black/40 text-xs text-white">{missing}</span>}
      {isSelected &&
        handles.map(([handle, look]) => (
          <span key={handle.join(' ')} data-handle={handle.join(' ')} className={classes('absolute', look)} onPointerDown={begin(handle)} onClick={(event) => event.stopPropagation()} />
        ))}
    </div>
  )
}
