import type { ComponentProps } from 'react'
import { classes } from '../../shell/ui/classes'

export interface BarButtonProps extends ComponentProps<'button'> {
  /** Names the button for tooltip and screen readers. */
  label: string
  /** What it stands for is on. */
  active?: boolean
}

/** A button of the recording bar; opens its popover with its state shown. */
export function BarButton({ label, active, className, ...rest }: BarButtonProps) {
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      className={classes(
        'flex h-9 min-w-9 shrink-0 items-center justify-center rounded-[10px] px-2 text-muted-foreground transition-colors duration-100',
        'hover:bg-muted hover:text-foreground data-[state=open]:bg-muted data-[state=open]:text-foreground disabled:pointer-events-none disabled:opacity-45',
        active && 'text-accent-text hover:text-accent-text data-[state=open]:text-accent-text',
        className,
      )}
      {...rest}
    />
  )
}
