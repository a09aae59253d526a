/*
 * Shows the full video frame with a crop box that is moved as a whole, by a side or by a corner,
 * with the pointer or the arrow keys. The crop belongs to the caller: each step goes out through
 * `onChange` and comes back as `cropRegion`. Pointer drags run through `useBoxDrag`, which
 * measures them against the picture's element, while keys call `dragBox` directly; both respect
 * the same `LEAST_CROP`.
 */
import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { cropInsets, LEAST_CROP } from '../../model/crop-edits'
import { dragBox, type BoxHandle, type BoxSide } from '../../model/dragged-box'
import type { CropRegion } from '../../model/framing'
import { VideoCanvas } from '../../media/video-canvas'
import { cornerHandles, placeOf } from '../../panels/box-handles'
import { useScopedTranslator } from '../../shell/i18n'
import { classes } from '../../shell/ui/classes'
import { arrowSteps, useBoxDrag } from './use-box-drag'

export interface CropEditorProps {
  video: HTMLVideoElement
  cropRegion: CropRegion
  /**
   * Called for each step of a drag, not just at its end.
   */
  onChange: (crop: CropRegion) => void
}

/**
 * First the strip that takes the press, then the visible grip. A strip is 1rem thick and lies half
 * outside the box, so it can be caught from both sides of the edge; it stops 0.75rem short of the
 * ends, where the corner handles are.
 */
const sides: readonly (readonly [BoxSide, look: string, grip: string])[] = [
  ['top', 'inset-x-3 -top-2 h-4 cursor-ns-resize', 'h-1 w-9'],
  ['bottom', 'inset-x-3 -bottom-2 h-4 cursor-ns-resize', 'h-1 w-9'],
  ['left', 'inset-y-3 -left-2 w-4 cursor-ew-resize', 'h-9 w-1'],
  ['right', 'inset-y-3 -right-2 w-4 cursor-ew-resize', 'h-9 w-1'],
]

/** The recording's whole picture, with the part that stays between edges that can be dragged. */
export function CropEditor({ video, cropRegion, onChange }: CropEditorProps) {
  const t = useScopedTranslator('settings')
  const pictureRef = useRef<HTMLDivElement>(null)
  const drag = useBoxDrag({ frame: pictureRef, least: LEAST_CROP, onDrag: onChange })
  // Both are 0 until the video's metadata has loaded, and the layout below divides by the height,
  // so the video should be that far already.
  const { videoWidth, videoHeight } = video
  const insets = cropInsets(cropRegion)

  // An empty handle moves the whole box. A press on a side or corner bubbles to the crop area,
  // which begins with `[]`; `useBoxDrag` ignores that second call for the same event, so the
  // innermost handle wins.
  const begin = (handle: BoxHandle) => (event: PointerEvent) => drag.begin(event, handle, cropRegion)
  const moveByKey = (side: BoxSide) => (event: KeyboardEvent) => {
    const by = arrowSteps[event.key]
    // Other keys leave before `preventDefault`, so Tab still moves the focus. Arrow keys would
    // otherwise scroll. One press of ArrowRight on the left side asks for 0.01 of the picture's
    // width.
    if (!by) return
    event.preventDefault()
    onChange(dragBox(cropRegion, [side], by, LEAST_CROP))
  }

  // The drag handlers sit on the outermost element, where moves bubble up from whichever handle
  // captured the pointer. The width is limited so that the height fits the window less 17rem; the
  // dialog in `CropButton` reckons with the same 17rem, so the two belong together.
  return (
    <div
      ref={pictureRef}
      className="relative mx-auto touch-none select-none"
      style={{ aspectRatio: `${videoWidth} / ${videoHeight}`, width: `min(100%, calc((100vh - 17rem) * ${videoWidth / videoHeight}))` }}
      {...drag.handlers}
    >
      <div className="absolute inset-0 overflow-hidden rounded-lg">
        <VideoCanvas video={video} />
        {/* Its shadow darkens what is cut away. */}
        <div className="absolute shadow-[0_0_0_200vmax_#0009]" style={placeOf(cropRegion)} />
      </div>
      <div data-testid="crop-area" className="absolute cursor-move shadow-[0_0_0_2px_#0006] outline-2 -outline-offset-1 outline-white" style={placeOf(cropRegion)} onPointerDown={begin([])}>
        {sides.map(([side, look, grip]) => (
          <div
            key={side}
            role="slider"
            tabIndex={0}
            aria-label={t(`crop.${side}`)}
            aria-orientation={side === 'top' || side === 'bottom' ? 'vertical' : 'horizontal'}
            aria-valuemin={0}
            aria-valuemax={100}
            aria-valuenow={insets[side]}
            aria-valuetext={`${insets[side]}%`}
            className={classes('group absolute grid place-items-center outline-none', look)}
            onPointerDown={begin([side])}
            onKeyDown={moveByKey(side)}
          >
            <span className={classes('rounded-full bg-white shadow-[0_0_0_1px_#0006] transition-colors group-hover:bg-accent group-focus-visible:bg-accent group-focus-visible:ring-3 group-focus-visible:ring-white', grip)} />
          </div>
        ))}
        {cornerHandles.map(([handle, look]) => (
          <div key={handle.join(' ')} aria-hidden className={classes('absolute size-3 rounded-[3px] bg-white shadow-[0_0_0_1px_#0006]', look)} onPointerDown={begin(handle)} />
        ))}
      </div>
    </div>
  )
}
