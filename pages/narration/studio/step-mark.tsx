import { CheckIcon } from '@phosphor-icons/react'
import { classes } from '../../shell/ui/classes'
import type { StepStatus } from './use-step-statuses'

/** The number of a step, and a check mark once it is done. */
export const StepMark = ({ step, isDone }: StepStatus) => (
  <span
    className={classes(
      'grid size-5 shrink-0 place-content-center rounded-full text-[11px] font-semibold tabular',
      isDone ? 'bg-success/15 text-success' : 'bg-foreground/8 text-muted-foreground',
    )}
  >
    {isDone ? <CheckIcon size={11} weight="bold" /> : step}
  </span>
)

/** Its status; what still runs is marked. */
export const StepText = ({ text, isDone }: StepStatus) => (
  <span className={classes('truncate text-[11px] font-normal', text.endsWith('…') ? 'text-accent-text' : isDone ? 'text-success' : 'text-faint-foreground')}>
    {text}
  </span>
)
