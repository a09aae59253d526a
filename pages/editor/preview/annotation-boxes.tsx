import { useEffect, useRef, type KeyboardEvent, type MouseEvent, type PointerEvent, type RefObject } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AnnotationRegion } from '../../model/annotation'
import { setAnnotationBox } from '../../model/annotation-edits'
import { dragBox, type Box, type BoxHandle } from '../../model/dragged-box'
import { selectedId } from '../../model/selection'
import { selectRegion } from '../../model/selection-edits'
import type { SourceMs } from '../../model/time'
import { cornerHandles } from '../../panels/box-handles'
import { annotationsAt } from '../../render/scene/annotations'
import { useScopedTranslator } from '../../shell/i18n'
import { classes } from '../../shell/ui/classes'
import { useEditor, useSession, useTransport } from '../editor'
import { arrowSteps, useBoxDrag } from './use-box-drag'

type Annotation = AnnotationRegion<SourceMs>

const edges: readonly (readonly [BoxHandle, look: string])[] = [
  [['top'], 'inset-x-1.5 -top-1 h-2 cursor-ns-resize'],
  [['bottom'], 'inset-x-1.5 -bottom-1 h-2 cursor-ns-resize'],
  [['left'], 'inset-y-1.5 -left-1 w-2 cursor-ew-resize'],
  [['right'], 'inset-y-1.5 -right-1 w-2 cursor-ew-resize'],
]
const cornerLook = 'size-3 rounded-full border-2 border-accent bg-white'
const handles = [...edges, ...cornerHandles.map(([handle, look]) => [handle, classes(cornerLook, look)] as const)]

/** As small as an annotation may be, in fractions of the frame. */
const LEAST_SIDE = 0.01

function holds({ position, size }: Annotation, { clientX, clientY }: MouseEvent, frame: HTMLElement): boolean {
  const { x, y, width, height } = frame.getBoundingClientRect()
  const isWithin = (at: number, from: number, length: number) => at >= from && at <= from + length
  return isWithin((100 * (clientX - x)) / width, position.x, size.width) && isWithin((100 * (clientY - y)) / height, position.y, size.height)
}

/** Over the picture, a box for each annotation that it shows, to select, move and resize it with. */
export function AnnotationBoxes({ annotations }: { annotations: readonly Annotation[] }) {
  const { session } = useEditor()
  const frame = useRef<HTMLDivElement>(null)
  const chosenId = useSession(({ document }) => selectedId(document, 'annotation'))
  const boxes = useTransport(useShallow(({ sourceMs, isPlaying }) => annotationsAt(annotations, sourceMs, sourceMs, isPlaying ? null : chosenId)))

  const pressedId = useRef('')

  /** Pressing the selected one again leads on to the next under the pointer, as one may lie hidden beneath another. */
  const press = ({ id }: Annotation, event: MouseEvent) => {
    // The second press of two quick ones belongs to the first.
    if (event.detail > 1) return
    pressedId.current = id
    const under = boxes.filter((box) => holds(box, event, frame.current!))
    const next = id === chosenId ? (under[(under.findIndex((box) => box.id === id) + 1) % under.length] ?? { id }) : { id }
    session.select((document) => selectRegion(document, 'annotation', next.id))
  }

  return (
    <div ref={frame} className="pointer-events-none absolute inset-0 isolate">
      {boxes.map((annotation, place) => (
        <AnnotationOverlayBox
          key={annotation.id}
          annotation={annotation}
          frame={frame}
          isSelected={annotation.id === chosenId}
          level={annotation.id === chosenId ? boxes.length : place}
          onPress={(event) => press(annotation, event)}
          onWrite={() => session.write(pressedId.current || annotation.id)}
          onMove={({ x, y, width, height }) =>
            session.commit((document) => setAnnotationBox(document, annotation.id, { position: { x: 100 * x, y: 100 * y }, size: { width: 100 * width, height: 100 * height } }))
          }
        />
      ))}
    </div>
  )
}

interface AnnotationOverlayBoxProps {
  annotation: Annotation
  /** What the boxes lie in. */
  frame: RefObject<HTMLElement | null>
  isSelected: boolean
  level: number
  onPress: (event: MouseEvent) => void
  onWrite: () => void
  onMove: (box: Box) => void
}

function AnnotationOverlayBox({ annotation, frame, isSelected, level, onPress, onWrite, onMove }: AnnotationOverlayBoxProps) {
  const t = useScopedTranslator('editor')
  const rootRef = useRef<HTMLDivElement>(null)
  const drag = useBoxDrag({ frame, least: LEAST_SIDE, onDrag: onMove })
  const { type, content, position, size, figureData } = annotation
  const box = { x: position.x / 100, y: position.y / 100, width: size.width / 100, height: size.height / 100 }

  useEffect(() => {
    const current = document.activeElement
    // The arrow keys go to the one that the Tab key has led to, and not away from a field.
    if (isSelected && (current === document.body || current?.matches('[data-annotation]'))) rootRef.current!.focus({ preventScroll: true })
  }, [isSelected])

  const begin = (handle: BoxHandle) => (event: PointerEvent) => drag.begin(event, isSelected ? handle : null, box)
  const moveByKey = (event: KeyboardEvent) => {
    const by = arrowSteps[event.key]
    if (!by || !isSelected) return
    event.preventDefault()
    onMove(dragBox(box, event.shiftKey ? ['bottom', 'right'] : [], by, LEAST_SIDE))
  }

  const missing =
    type === 'image' && !content.startsWith('data:image') ? t('annotations.noImage')
    : type === 'figure' && !figureData ? t('annotations.noArrow')
    : null
  return (
    <div
      ref={rootRef}
      role="button"
      tabIndex={-1}
      data-annotation={annotation.id}
      aria-label={type === 'text' ? content : t(`annotations.${type === 'figure' ? 'arrow' : type}`)}
      aria-pressed={isSelected}
      className={classes('pointer-events-auto absolute cursor-move touch-none', isSelected ? 'bg-accent/5 outline-2 outline-accent' : 'outline-none')}
      style={{ left: `${position.x}%`, top: `${position.y}%`, width: `${size.width}%`, height: `${size.height}%`, zIndex: level }}
      onPointerDown={begin([])}
      {...drag.handlers}
      onClick={(event) => drag.hasMoved.current || onPress(event)}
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
