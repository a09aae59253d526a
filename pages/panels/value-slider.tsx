import { memo, useEffect, useLayoutEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { clampRange } from '../model/values'

export interface ValueSliderProps {
  /** Shown at the left, and its accessible name. */
  label: string
  value: number
  min: number
  max: number
  step: number
  onChange: (value: number) => void
  /** The text at the right. */
  formatValue: (value: number) => string
}

/** The fill keeps this distance from the track's ends. */
const INSET_PX = 3

export const snapToStep = (value: number, min: number, step: number) => (step > 0 ? min + Math.round((value - min) / step) * step : value)

/** The value under a point of the track; null on a track that is too narrow to point at. */
export function valueAtPointer(x: number, box: { left: number; width: number }, { min, max, step }: Pick<ValueSliderProps, 'min' | 'max' | 'step'>) {
  const room = box.width - 2 * INSET_PX
  if (room <= 0) return null
  const share = clampRange((x - box.left - INSET_PX) / room, 0, 1)
  // Steps such as 0.05 add up to 0.15000000000000002.
  return Number(clampRange(snapToStep(min + share * (max - min), min, step), min, max).toFixed(6))
}

const stepsOfKey: Readonly<Record<string, number>> = {
  ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1, PageDown: -10, PageUp: 10, Home: -Infinity, End: Infinity,
}

/** So many steps on. A value beyond the range's end, set elsewhere, comes back step by step and goes no further. */
export function valueAfterKey(value: number, steps: number, { min, max, step }: Pick<ValueSliderProps, 'min' | 'max' | 'step'>) {
  return clampRange(snapToStep(value + steps * step, min, step), Math.min(min, value), Math.max(max, value))
}

/** A setting as one wide bar. It follows the pointer at once, however long its owner takes to draw the change. */
export const ValueSlider = memo(function ValueSlider({ label, value, min, max, step, onChange, formatValue }: ValueSliderProps) {
  const rootRef = useRef<HTMLDivElement>(null)
  const textRef = useRef<HTMLSpanElement>(null)
  const drag = useRef<{ pointerId: number; box: DOMRect } | null>(null)
  const frame = useRef(0)

  const show = (shown: number) => {
    const root = rootRef.current!
    const text = formatValue(shown)
    root.style.setProperty('--share', String(clampRange((shown - min) / (max - min || 1), 0, 1)))
    root.ariaValueNow = String(shown)
    root.ariaValueText = text
    textRef.current!.textContent = text
  }
  // The owner's value holds after each drawing, also when it has refused a change.
  useLayoutEffect(() => show(value))
  useEffect(() => () => cancelAnimationFrame(frame.current), [])

  const showPointed = (x: number) => {
    const pointed = drag.current && valueAtPointer(x, drag.current.box, { min, max, step })
    if (pointed !== null) show(pointed)
    return pointed
  }
  const pointTo = (x: number) => {
    const pointed = showPointed(x)
    if (pointed !== null) onChange(pointed)
  }
  /** The slider is drawn before its owner hears of the press: a picture may take many frames, and would hold it up. */
  const pressAt = (x: number) => {
    showPointed(x)
    frame.current = requestAnimationFrame(() => {
      frame.current = requestAnimationFrame(() => pointTo(x))
    })
  }
  const end = (event: PointerEvent, isDone: boolean) => {
    if (drag.current?.pointerId !== event.pointerId) return
    cancelAnimationFrame(frame.current)
    if (isDone) pointTo(event.clientX)
    else show(value)
    drag.current = null
  }
  const moveByKey = (event: KeyboardEvent) => {
    const steps = stepsOfKey[event.key]
    if (!steps) return
    event.preventDefault()
    onChange(valueAfterKey(value, steps, { min, max, step }))
  }

  return (
    <div
      ref={rootRef}
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      className="group relative flex h-10 w-full cursor-ew-resize touch-none items-center justify-between gap-3 overflow-hidden rounded-[10px] bg-muted px-3.5 select-none"
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.preventDefault()
        event.currentTarget.focus({ preventScroll: true })
        event.currentTarget.setPointerCapture(event.pointerId)
        drag.current = { pointerId: event.pointerId, box: event.currentTarget.getBoundingClientRect() }
        pressAt(event.clientX)
      }}
      onPointerMove={({ pointerId, clientX }) => {
        if (drag.current?.pointerId !== pointerId) return
        cancelAnimationFrame(frame.current)
        frame.current = requestAnimationFrame(() => pointTo(clientX))
      }}
      onPointerUp={(event) => end(event, true)}
      onPointerCancel={(event) => end(event, false)}
      onKeyDown={moveByKey}
    >
      {/* Its lower edge marks the value: a line at its end would cross the texts. */}
      <span className="absolute inset-y-[3px] left-[3px] w-[calc((100%-6px)*var(--share))] overflow-hidden rounded-lg bg-surface shadow-low after:absolute after:inset-x-0 after:bottom-0 after:h-0.5 after:bg-accent after:transition-[height] group-hover:after:h-[3px] dark:bg-border-strong/60 dark:after:bg-ring" />
      <span className="relative truncate">{label}</span>
      <span ref={textRef} className="relative shrink-0 text-muted-foreground tabular" />
    </div>
  )
})
