import { Popover } from 'radix-ui'
import type { ComponentProps } from 'react'
import { stayForToasts } from './beside-toasts'
import { classes } from './classes'

/** Slides what opens a short way out of the side that it belongs to. */
export const slideFromSide =
  'data-[side=top]:[--from-y:6px] data-[side=bottom]:[--from-y:-6px] data-[side=left]:[--from-x:6px] data-[side=right]:[--from-x:-6px]'

export interface PopoverContentProps extends ComponentProps<typeof Popover.Content> {
  animated?: boolean
  /** Drawn at the end of the document; else where it stands. */
  usePortal?: boolean
  /** Keeps only the place above the page. */
  unstyled?: boolean
}

export function PopoverContent({
  align = 'center', sideOffset = 4, animated = true, usePortal = true, unstyled = false, className, ...rest
}: PopoverContentProps) {
  const content = (
    <Popover.Content
      data-slot="popover-content"
      align={align}
      sideOffset={sideOffset}
      className={classes(
        'z-50',
        !unstyled && 'w-72 rounded-xl border bg-popover p-4 text-popover-foreground shadow-high outline-none',
        animated && [
          'origin-(--radix-popover-content-transform-origin) data-[state=closed]:animate-vanish data-[state=open]:animate-appear',
          slideFromSide,
        ],
        className,
      )}
      onInteractOutside={stayForToasts}
      {...rest}
    />
  )
  return usePortal ? <Popover.Portal>{content}</Popover.Portal> : content
}
PopoverContent.displayName = Popover.Content.displayName
