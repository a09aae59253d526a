import { Tooltip } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { slideFromSide } from './popover'
import { classes } from './classes'

/** Once one tip has shown, those beside it come at once. One a window. */
export const TipProvider = ({ children }: { children: ReactNode }) => (
  <Tooltip.Provider delayDuration={350} skipDelayDuration={500} disableHoverableContent>
    {children}
  </Tooltip.Provider>
)

export interface TipProps extends ComponentProps<typeof Tooltip.Trigger> {
  text: string
  side?: ComponentProps<typeof Tooltip.Content>['side']
}

/** Says what its only child is for, soon after the pointer rests on it or the keyboard leads there. */
export function Tip({ text, side = 'bottom', children, ...rest }: TipProps) {
  return (
    <Tooltip.Root>
      <Tooltip.Trigger asChild {...rest}>{children}</Tooltip.Trigger>
      <Tooltip.Portal>
        <Tooltip.Content
          side={side}
          sideOffset={6}
          collisionPadding={8}
          className={classes(
            'pointer-events-none z-[10001] max-w-64 rounded-md bg-foreground px-2 py-1 text-xs leading-snug font-medium text-background shadow-low',
            'data-[state=delayed-open]:animate-appear',
            slideFromSide,
          )}
        >
          {text}
        </Tooltip.Content>
      </Tooltip.Portal>
    </Tooltip.Root>
  )
}
