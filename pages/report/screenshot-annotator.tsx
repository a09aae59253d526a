/*
 * Lets the user draw on a picture and hands back a compressed copy. Pointer events become steps
 * for a reducer, which keeps the finished strokes and the one under the hand. After each change
 * the picture and all strokes are painted again, so the canvas holds nothing that the state does
 * not. Saving reads that same canvas, and strokes are kept in its pixels, whatever size it is
 * shown in.
 */
import { ArrowCounterClockwiseIcon, CircleIcon, PencilSimpleIcon, TrashIcon, type Icon } from '@phosphor-icons/react'
import { useEffect, useLayoutEffect, useReducer, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react'
import { pressedKey } from '../shell/shortcuts'
import { Button } from '../shell/ui/button'
import { classes } from '../shell/ui/classes'
import { Slider } from '../shell/ui/slider'
import { drawAnnotationStroke, stepDrawing, type Point } from './annotation-stroke'
import { ReportLayer } from './report-layer'
import { canvasOf, compressScreenshot } from './screenshot-compression'

/**
 * Compared as text with the chosen colour. The colour input gives lower-case '#rrggbb', so these
 * must be written that way for a match to show as pressed.
 */
const annotationColors = ['#ef4444', '#f59e0b', '#22c55e', '#3b82f6', '#a855f7', '#ffffff']
/**
 * Has to lie within the slider's range of 2 to 12.
 */
const FIRST_WIDTH = 4

interface ScreenshotAnnotatorProps {
  /** Data URL. */
  imageSrc: string
  /** Takes the marked picture as a JPEG data URL. */
  onSave: (image: string) => void
  onCancel: () => void
}

/** Over everything else: pen and circles on one picture. Escape belongs to the sheet, which then calls it off. */
export function ScreenshotAnnotator({ imageSrc, onSave, onCancel }: ScreenshotAnnotatorProps) {
  const { picture, hasFailed } = usePicture(imageSrc)
  // Current is null while nothing is being drawn.
  const [{ strokes, current }, step] = useReducer(stepDrawing, { strokes: [], current: null })
  const [tool, setTool] = useState<'pen' | 'circle'>('pen')
  const [color, setColor] = useState(annotationColors[0])
  const [width, setWidth] = useState(FIRST_WIDTH)
  const canvas = useRef<HTMLCanvasElement>(null)
  // Whether the last press began on the backdrop itself. When press and release hit different
  // elements, the click goes to their common ancestor, which can be the backdrop. Without this
  // flag, a slider let go of out there could throw the drawing away.
  const pressedBackdrop = useRef(false)

  // Runs before the browser paints, so no frame shows the picture without its strokes.
  useLayoutEffect(() => {
    const context = canvas.current?.getContext('2d')
    if (!context || !picture) return
    // The picture is opaque and as large as the canvas, so drawing it wipes the old strokes. That
    // is how undo and clear become visible.
    context.drawImage(picture, 0, 0)
    // The unfinished stroke comes last and so lies on top, where it will also be once finished.
    for (const stroke of current ? [...strokes, current] : strokes) drawAnnotationStroke(context, stroke)
  }, [picture, strokes, current])

  const begin = (event: PointerEvent<HTMLCanvasElement>) => {
    // Further fingers and other mouse buttons draw nothing.
    if (!event.isPrimary || event.button !== 0) return
    // Moves and the release keep coming to the canvas even when the pointer leaves it; otherwise a
    // stroke could miss its end.
    event.currentTarget.setPointerCapture(event.pointerId)
    const { x, y } = pointOf(event.currentTarget, event)
    const look = { color, width }
    // Colour and width are stored in the stroke, so a later choice leaves earlier strokes as they
    // are. A circle starts at the pressed point with radius 0.
    step({ do: 'begin', stroke: tool === 'pen' ? { type: 'freehand', ...look, points: [{ x, y }] } : { type: 'circle', ...look, cx: x, cy: y, r: 0 } })
  }
  // Also sent when the pointer merely hovers, so stepDrawing has to cope with a move while there
  // is no current stroke.
  const lead = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!event.isPrimary) return
    // A quick hand goes through more places than there are frames.
    const places = event.nativeEvent.getCoalescedEvents()
    // The list can be empty, and then the event itself is the only place.
    step({ do: 'lead', to: (places.length ? places : [event]).map((place) => pointOf(event.currentTarget, place)) })
  }
  // A pointer that the browser cancels ends its stroke through the same step as one that is
  // lifted.
  const end = (event: PointerEvent) => event.isPrimary && step({ do: 'end' })
  const undoByKey = (event: KeyboardEvent) => {
    // Ctrl+Z or Cmd+Z. With Shift it is commonly redo, so that is left alone.
    if (pressedKey(event) === 'z' && (event.ctrlKey || event.metaKey) && !event.shiftKey) step({ do: 'undo' })
  }

  return (
    <ReportLayer>
      <div
        role="dialog"
        aria-modal
        aria-label="Annotate screenshot"
        className="flex size-full flex-col items-center justify-center gap-3 bg-black/90 p-4"
        onKeyDown={undoByKey}
        // A stroke or a slider may be let go of out here.
        onPointerDown={(event) => { pressedBackdrop.current = event.target === event.currentTarget }}
        onClick={(event) => event.target === event.currentTarget && pressedBackdrop.current && onCancel()}
      >
        {picture && (
          <canvas
            ref={canvas}
            width={picture.width}
            height={picture.height}
            className="max-h-[calc(100vh-140px)] max-w-full cursor-crosshair touch-none"
            onPointerDown={begin}
            onPointerMove={lead}
            onPointerUp={end}
            onPointerCancel={end}
          />
        )}
        {hasFailed && <p role="alert" className="m-auto text-white">This picture cannot be drawn on. It stays attached as it is.</p>}
        <div role="toolbar" aria-label="Drawing" className="flex h-11 max-w-full items-center gap-1 rounded-xl border bg-popover px-1.5">
          <Tool icon={PencilSimpleIcon} title="Freehand" name="Freehand tool" isPressed={tool === 'pen'} onClick={() => setTool('pen')} />
          <Tool icon={CircleIcon} title="Circle" name="Circle tool" isPressed={tool === 'circle'} onClick={() => setTool('circle')} />
          <Divider />
          {annotationColors.map((each) => (
            <button
              key={each}
              type="button"
              title={`Color ${each}`}
              aria-label={`Color ${each}`}
              aria-pressed={each === color}
              onClick={() => setColor(each)}
              style={{ background: each }}
              className={classes('mx-0.5 size-5 rounded-full border border-border-strong', each === color && 'ring-2 ring-foreground ring-offset-2 ring-offset-popover')}
            />
          ))}
          <input
            type="color"
            title="Custom color"
            aria-label="Custom color"
            value={color}
            onChange={(event) => setColor(event.target.value)}
            className="mx-1 h-6 w-8 rounded border border-border-strong bg-transparent p-0.5"
          />
          <Divider />
          <div title="Stroke width" className="mx-1.5 flex w-28 items-center gap-2">
            <Slider aria-label="Stroke width" min={2} max={12} step={1} value={[width]} onValueChange={([next]) => setWidth(next)} />
            <span className="tabular w-4 text-right text-xs text-muted-foreground">{width}</span>
          </div>
          <Divider />
          <Tool icon={ArrowCounterClockwiseIcon} title="Undo" disabled={!strokes.length} onClick={() => step({ do: 'undo' })} />
          <Tool icon={TrashIcon} title="Clear all" disabled={!strokes.length} onClick={() => step({ do: 'clear' })} />
        </div>
        <div className="flex gap-2">
          <Button variant="outline" onClick={onCancel}>Cancel</Button>
          <Button disabled={!picture} onClick={() => canvas.current && onSave(compressScreenshot(canvas.current))}>Save annotation</Button>
        </div>
      </div>
    </ReportLayer>
  )
}

/** The picture once it has loaded. Nothing can be drawn or saved before. */
function usePicture(source: string) {
  // The source is kept with its result. When the prop changes, the old picture stops counting in
  // that very render, before the effect has started to load the new one.
  const [loaded, setLoaded] = useState<{ source: string; picture: HTMLCanvasElement | null } | null>(null)
  useEffect(() => {
    // Turned off by the cleanup, so a slow picture cannot replace one asked for after it.
    let isWanted = true
    const image = new Image()
    image.src = source
    // A picture that fails to decode and one that no canvas can hold both end as null, and are
    // reported alike.
    void image.decode().then(() => canvasOf(image, image.naturalWidth, image.naturalHeight), () => null).then((picture) => {
      if (isWanted) setLoaded({ source, picture })
    })
    return () => { isWanted = false }
  }, [source])
  const picture = loaded?.source === source ? loaded.picture : null
  // While loading, picture is null and hasFailed is false; only a finished attempt without a
  // picture counts as a failure.
  return { picture, hasFailed: loaded?.source === source && !picture }
}

/**
 * Turns a place in the window into canvas pixels, since CSS may show the canvas smaller than it
 * is. With a canvas 1600 wide shown 800 wide from left 100, clientX 300 gives (300 - 100) * 1600 /
 * 800 = 400.
 */
function pointOf(canvas: HTMLCanvasElement, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const shown = canvas.getBoundingClientRect()
  return { x: (clientX - shown.left) * canvas.width / shown.width, y: (clientY - shown.top) * canvas.height / shown.height }
}

interface ToolProps { icon: Icon; title: string; name?: string; isPressed?: boolean; disabled?: boolean; onClick: () => void }

/**
 * Buttons that are not toggles leave isPressed undefined, and React then writes no aria-pressed at
 * all.
 */
const Tool = ({ icon: Sign, title, name = title, isPressed, disabled, onClick }: ToolProps) => (
  <Button variant="ghost" size="icon" title={title} aria-label={name} aria-pressed={isPressed} disabled={disabled} className="aria-pressed:bg-accent aria-pressed:text-accent-foreground" onClick={onClick}>
    <Sign size={17} />
  </Button>
)

const Divider = () => <span aria-hidden className="mx-1 h-5 w-px shrink-0 bg-border-strong" />
