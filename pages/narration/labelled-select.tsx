/*
 * Puts a select under its visible name, and wraps both in a tip if there is a hint; the name is
 * hidden from screen readers because the same label is handed to the select too.
 */
import { Select, type SelectProps } from '../shell/ui/select'
import { classes } from '../shell/ui/classes'
import { Tip } from '../shell/ui/tip'

/** One of the studio's choices, under its name. */
export function LabelledSelect<Value extends string>({ hint, className, ...select }: SelectProps<Value> & { hint?: string }) {
  const field = (
    <div className={classes('grid gap-1.5', className)}>
      <span aria-hidden className="text-xs font-medium text-muted-foreground">{select.label}</span>
      <Select {...select} />
    </div>
  )
  return hint ? <Tip text={hint}>{field}</Tip> : field
}
