/*
 * Lets the user move and resize the webcam's crop by pointer or arrow keys. Everything is worked
 * out in the picture as it is shown, in shares of its width and height from 0 to 1, and turned
 * back on the way out if it is mirrored. A press stores its start in `held`, each move derives a
 * new crop from that start, and release reports the last one. Between moves the square is drawn
 * from `dragged`, so it doesn't wait for the owner.
 */
import { useEffect, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react'
import { VideoCanvas } from '../media/video-canvas'
import type { BoxHandle } from '../model/dragged-box'
import type { CropRegion } from '../model/framing'
import { clampUnit } from '../model/values'
import { mirrorWebcamCrop, resizeWebcamCrop, squareWebcamCrop } from '../model/webcam-crop'
import { classes } from '../shell/ui/classes'
import { cornerHandles, placeOf } from './box-handles'

const KEY_STEP = 0.01
const LONG_KEY_STEP = 0.05
/**
 * Screen directions: y grows downwards, so ArrowUp is negative.
 */
const directions: Readonly<Record<string, { x: number; y: number }>> = {
  ArrowLeft: { x: -1, y: 0 }, ArrowRight: { x: 1, y: 0 }, ArrowUp: { x: 0, y: -1 }, ArrowDown: { x: 0, y: 1 },
}

export interface WebcamCropEditorProps {
  cropRegion: CropRegion
  /** The webcam is shown turned left to right, and so is it here. */
  mirrored: boolean
  /** The webcam's film as the preview plays it; null until it has a picture. */
  film: HTMLVideoElement | null
  /**
   * Gets the crop as stored, unmirrored, whatever way round the picture is shown.
   */
  onCropChange: (crop: CropRegion) => void
}

/** The webcam's picture under a square that says what fills the bubble. */
export function WebcamCropEditor({ cropRegion, mirrored, film, onCropChange }: WebcamCropEditorProps) {
  const rootRef = useRef<HTMLDivElement>(null)
  // The running drag: the handle, where the pointer went down, and the crop at that moment.
  // `latest` stays unset until the first move, which tells a drag from a mere press.
  const held = useRef<{ handle: BoxHandle; x: number; y: number; crop: CropRegion; latest?: CropRegion } | null>(null)
  const frame = useRef(0)
  /** While it is dragged. */
  const [dragged, setDragged] = useState<CropRegion | null>(null)
  // A frame still waiting at unmount would otherwise report a crop for an editor that is gone.
  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  // Width over height, 16/9 for a film of 1920 by 1080. Without a film the box is a square.
  const aspect = film ? film.videoWidth / film.videoHeight : 1
  // A drag's own crop wins over the owner's. Otherwise the stored crop is brought into the shown
  // orientation, which `report` undoes.
  const shown = dragged ?? (mirrored ? mirrorWebcamCrop : squareWebcamCrop)(cropRegion, aspect)
  const report = (crop: CropRegion) => onCropChange(mirrored ? mirrorWebcamCrop(crop, aspect) : crop)

  const pointed = ({ clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = rootRef.current!.getBoundingClientRect()
    // Held within 0 to 1, so a pointer dragged outside the picture counts as being on its edge.
    return { x: clampUnit((clientX - left) / width), y: clampUnit((clientY - top) / height) }
  }
  // An empty handle, as the inner button passes, means moving the whole square; the corners pass
  // the edges they pull.
  const begin = (handle: BoxHandle) => (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.focus({ preventScroll: true })
    // The root takes the pointer, since it has the move and release handlers; the drag goes on
    // when the pointer leaves the handle.
    rootRef.current!.setPointerCapture(event.pointerId)
    held.current = { handle, ...pointed(event), crop: shown }
  }
  const move = (event: PointerEvent) => {
    if (!held.current) return
    const { handle, crop, ...start } = held.current
    const { x, y } = pointed(event)
    // Measured from the press and not from the previous move, so limits met on the way don't add
    // up: pressed at x 0.4 and now at 0.55, the crop from the press is changed by 0.15.
    const latest = resizeWebcamCrop(crop, handle, { x: x - start.x, y: y - start.y }, aspect)
    held.current.latest = latest
    setDragged(latest)
    cancelAnimationFrame(frame.current)
    // At most one report per frame; a newer move replaces the one still waiting.
    frame.current = requestAnimationFrame(() => report(latest))
  }
  const end = () => {
    cancelAnimationFrame(frame.current)
    // The waiting frame was just dropped, so the last crop is reported here at once. A press
    // without a move reports nothing. A cancelled pointer ends the same way and keeps its last
    // crop.
    if (held.current?.latest) report(held.current.latest)
    held.current = null
    setDragged(null)
  }
  const moveByKey = (handle: BoxHandle) => (event: KeyboardEvent) => {
    const direction = directions[event.key]
    if (!direction) return
    event.preventDefault()
    // Keeps the arrow keys from handlers further up; preventDefault above keeps them from
    // scrolling.
    event.stopPropagation()
    const step = event.shiftKey ? LONG_KEY_STEP : KEY_STEP
    // Keys need no drag state: each press starts from the crop now shown. Shift with ArrowLeft
    // asks for x -0.05.
    report(resizeWebcamCrop(shown, handle, { x: direction.x * step, y: direction.y * step }, aspect))
  }

  const percent = Math.round(100 * shown.width)
  return (
    <div
      ref={rootRef}
      data-testid="webcam-crop"
      className="relative touch-none select-none"
      style={{ aspectRatio: aspect }}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    >
      <div className="absolute inset-0 overflow-hidden rounded-lg bg-muted">
        {film && <div className={classes('size-full', mirrored && '-scale-x-100')}><VideoCanvas video={film} /></div>}
        {/* Its shadow darkens what is cut away. */}
        <div className="absolute shadow-[0_0_0_100vmax_#00000094]" style={placeOf(shown)} />
      </div>
      <div className="absolute" style={placeOf(shown)}>
        <div
          role="button"
          tabIndex={0}
          aria-label="Move webcam crop"
          className="absolute inset-0 cursor-grab border-2 border-white outline-offset-1 active:cursor-grabbing"
          onPointerDown={begin([])}
          onKeyDown={moveByKey([])}
        >
          <span className="absolute inset-y-0 left-1/3 w-1/3 border-x border-white/45" />
          <span className="absolute inset-x-0 top-1/3 h-1/3 border-y border-white/45" />
        </div>
        {cornerHandles.map(([handle, look]) => (
          <span
            key={look}
            role="slider"
            tabIndex={0}
            aria-label={`Resize webcam crop from ${handle.join(' ')}`}
            aria-valuemin={8}
            aria-valuemax={100}
            aria-valuenow={percent}
            aria-valuetext={`${percent}%`}
            className={classes('absolute size-3 rounded-[3px] bg-white shadow-[0_0_0_1px_#0006] transition-transform focus-visible:scale-125 active:scale-125', look)}
            onPointerDown={begin(handle)}
            onKeyDown={moveByKey(handle)}
          />
        ))}
      </div>
    </div>
  )
}
