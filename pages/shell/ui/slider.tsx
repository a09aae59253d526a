/*
 * Draws a Radix slider with a thumb for each value. Value, limits and handlers pass through to the
 * Radix root, while the two naming props are taken out and put on the thumbs, which are what gets
 * the focus.
 */
import { Slider as SliderPrimitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classes } from './classes'

/** One value or a range; give an `aria-label` or `aria-labelledby`, which names the thumbs too. */
export function Slider({ className, 'aria-label': label, 'aria-labelledby': labelledBy, ...rest }: ComponentProps<typeof SliderPrimitive.Root>) {
  // Radix needs as many thumbs as there are values: `[20, 80]` gives two. With neither prop set it
  // starts with one value at the minimum, hence the one-element fallback.
  const thumbs = rest.value ?? rest.defaultValue ?? [rest.min ?? 0]
  return (
    <SliderPrimitive.Root
      className={classes('relative flex h-5 w-full touch-none items-center select-none data-disabled:opacity-50', className)}
      {...rest}
    >
      <SliderPrimitive.Track className="relative h-2.5 w-full grow overflow-hidden rounded-full bg-foreground/10">
        <SliderPrimitive.Range className="absolute h-full bg-accent" />
      </SliderPrimitive.Track>
      {thumbs.map((_, place) => (
        <SliderPrimitive.Thumb
          key={place}
          aria-label={label}
          aria-labelledby={labelledBy}
          className="block size-5 rounded-full border-2 border-surface bg-accent shadow-low transition-[box-shadow] outline-none hover:ring-4 hover:ring-accent/15 focus-visible:ring-4 focus-visible:ring-ring/35"
        />
      ))}
    </SliderPrimitive.Root>
  )
}
Slider.displayName = SliderPrimitive.Root.displayName
