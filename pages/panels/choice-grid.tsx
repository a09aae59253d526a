import { ToggleGroup } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { classes } from '../shell/ui/classes'

export interface ChoiceGridProps {
  label: string
  /** The chosen one; null when it is none of these. */
  value: string | null
  columns: number
  children: ReactNode
}

/** Things of which one is chosen: a single stop for the Tab key, and the arrow keys lead from one to the next. */
export const ChoiceGrid = ({ label, value, columns, children }: ChoiceGridProps) => (
  <ToggleGroup.Root
    type="single"
    role="radiogroup"
    aria-label={label}
    value={value ?? ''}
    className="grid gap-1.5"
    style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
  >
    {children}
  </ToggleGroup.Root>
)

export type ChoiceItemProps = ComponentProps<typeof ToggleGroup.Item>

export const ChoiceItem = ToggleGroup.Item

/** One that is known by a word or a number. */
export const TextChoice = ({ className, ...rest }: ChoiceItemProps) => (
  <ChoiceItem
    className={classes(
      'h-8 rounded-lg bg-muted text-xs font-medium text-muted-foreground tabular transition-colors hover:text-foreground',
      'aria-checked:bg-accent aria-checked:text-accent-foreground',
      className,
    )}
    {...rest}
  />
)

/** One that is known by a picture. */
export const PictureChoice = ({ className, ...rest }: ChoiceItemProps) => (
  <ChoiceItem
    className={classes(
      'bg-muted transition-colors hover:bg-border aria-checked:bg-accent-soft aria-checked:ring-2 aria-checked:ring-accent-text aria-checked:ring-inset',
      className,
    )}
    {...rest}
  />
)
