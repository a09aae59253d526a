/*
 * Styles the Radix switch, which keeps the on or off state and marks it as `data-state` on both
 * track and thumb; colour and position follow from that mark.
 */
import { Switch as SwitchPrimitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classes } from './classes'

export function Switch({ className, ...rest }: ComponentProps<typeof SwitchPrimitive.Root>) {
  // The thumb's travel fits the track: 2 px padding, 16 px thumb, 16 px shift and 2 px padding
  // make the 36 px of `w-9`. Change these together.
  return (
    <SwitchPrimitive.Root
      className={classes(
        'inline-flex h-5 w-9 shrink-0 items-center rounded-full px-0.5 transition-colors duration-150',
        'data-[state=checked]:bg-accent data-[state=unchecked]:bg-faint-foreground/80 disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...rest}
    >
      <SwitchPrimitive.Thumb className="size-4 rounded-full bg-white shadow-sm transition-transform duration-150 ease-settle data-[state=checked]:translate-x-4" />
    </SwitchPrimitive.Root>
  )
}
Switch.displayName = SwitchPrimitive.Root.displayName
