/*
 * Draws a line one pixel thick, across by default or upright; an upright one takes its height from
 * its parent, which therefore needs one.
 */
import type { ComponentProps } from 'react'
import { classes } from './classes'

export interface SeparatorProps extends ComponentProps<'div'> {
  orientation?: 'horizontal' | 'vertical'
}

export function Separator({ orientation = 'horizontal', className, ...rest }: SeparatorProps) {
  return (
    <div
      role="separator"
      aria-orientation={orientation}
      className={classes('shrink-0 bg-border', orientation === 'horizontal' ? 'h-px w-full' : 'h-full w-px', className)}
      {...rest}
    />
  )
}
Separator.displayName = 'Separator'
