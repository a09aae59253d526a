/*
 * Shows a text cut to one line and measures whether it was cut. Only then is a running copy added,
 * which takes the place of the still one on hover.
 */
import { useEffect, useRef, useState } from 'react'
import { classes } from '../../shell/ui/classes'

/** One line, cut when too long; it runs through while the pointer is over the enclosing `group`. */
export function MarqueeText({ text, className }: { text: string; className?: string }) {
  const box = useRef<HTMLSpanElement>(null)
  const [tooLong, setTooLong] = useState(false)

  useEffect(() => {
    const element = box.current!
    // A pixel of tolerance, as both widths are rounded: 201 in 200 still fits, 202 does not.
    const measure = () => setTooLong(element.scrollWidth > element.clientWidth + 1)
    // Catches a box that changes its width under the same text; a new text in an unchanged box is
    // caught by the effect's dependency.
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    measure()
    return () => sizes.disconnect()
  }, [text])

  return (
    <span className={classes('relative block min-w-0 overflow-hidden', className)}>
      <span ref={box} className={classes('block truncate', tooLong && 'group-hover:invisible')}>{text}</span>
      {tooLong && (
        <span aria-hidden className="invisible absolute inset-y-0 left-0 flex w-max animate-marquee [animation-play-state:paused] group-hover:visible group-hover:[animation-play-state:running]">
          <span className="pr-5">{text}</span>
          <span className="pr-5">{text}</span>
        </span>
      )}
    </span>
  )
}
