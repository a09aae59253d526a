/*
 * Draws a button, or its only child, in one of several looks and sizes. The caller's classes are
 * merged last, so they win over those of the variant and the size.
 */
import { Slot } from 'radix-ui'
import type { ComponentProps } from 'react'
import { classes } from './classes'

const variants = {
  default: 'bg-accent text-accent-foreground shadow-low hover:bg-accent-hover',
  secondary: 'bg-muted text-foreground hover:bg-border',
  outline: 'border bg-surface text-foreground shadow-low hover:bg-surface-hover',
  ghost: 'text-muted-foreground hover:bg-muted hover:text-foreground',
  destructive: 'bg-destructive text-destructive-foreground shadow-low hover:bg-destructive-hover',
}

const sizes = {
  default: 'h-8 gap-2 px-3',
  sm: 'h-7 gap-1.5 px-2.5 text-xs',
  lg: 'h-10 gap-2 px-5 text-sm',
  icon: 'size-8',
}

/**
 * Taken from the keys of the table, so a new entry there is accepted as a prop at once.
 */
export type ButtonVariant = keyof typeof variants
export type ButtonSize = keyof typeof sizes

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: ButtonSize
  /** Gives the look to the only child, such as a link. */
  asChild?: boolean
}

export function Button({ variant = 'default', size = 'default', asChild, className, ...rest }: ButtonProps) {
  // Slot passes the props on to the child. The type is left out then, as the child may be a link;
  // a real button gets "button", because the HTML default would submit a surrounding form. A type
  // from the caller still overrides it.
  const Element = asChild ? Slot.Root : 'button'
  return (
    <Element
      type={asChild ? undefined : 'button'}
      className={classes(
        'inline-flex shrink-0 items-center justify-center rounded-lg font-medium whitespace-nowrap transition-colors duration-100',
        'disabled:pointer-events-none disabled:opacity-50',
        variants[variant],
        sizes[size],
        className,
      )}
      {...rest}
    />
  )
}
