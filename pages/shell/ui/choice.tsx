import { RadioGroup } from 'radix-ui'
import type { ReactNode } from 'react'
import { classes } from './classes'
import { Tip } from './tip'

export interface ChoiceOption<Value extends string> {
  value: Value
  label: string
  icon?: ReactNode
  /** A second, quiet line. */
  detail?: string
  /** Why it can't be chosen now. */
  unavailable?: string
}

export interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  options: readonly ChoiceOption<Value>[]
  /** Several rows of this many. One row by default. */
  columns?: number
  disabled?: boolean
  onChange: (value: Value) => void
}

/** One of a few options, all of them in sight. */
export function Choice<Value extends string>({ label, value, options, columns = options.length, disabled, onChange }: ChoiceProps<Value>) {
  return (
    <div className="grid gap-1.5">
      <span className="text-xs font-medium text-muted-foreground">{label}</span>
      <RadioGroup.Root
        aria-label={label}
        value={value}
        disabled={disabled}
        onValueChange={(next) => onChange(next as Value)}
        // As wide as each other, as long as every word has room.
        style={{ gridTemplateColumns: `repeat(${columns}, minmax(min-content, 1fr))` }}
        className="grid gap-0.5 rounded-lg bg-muted p-0.5 break-keep data-disabled:opacity-55"
      >
        {options.map((option) =>
          option.unavailable === undefined ? (
            <Option key={option.value} {...option} />
          ) : (
            // A disabled button hears no pointer, so its place shows the tip.
            <Tip key={option.value} text={option.unavailable}>
              <span className="grid *:pointer-events-none *:opacity-55">
                <Option {...option} />
              </span>
            </Tip>
          ),
        )}
      </RadioGroup.Root>
    </div>
  )
}

function Option({ value, label, icon, detail, unavailable }: ChoiceOption<string>) {
  return (
    <RadioGroup.Item
      value={value}
      disabled={unavailable !== undefined}
      className={classes(
        'grid min-h-7 place-content-center rounded-md px-1 text-center font-medium text-muted-foreground transition-colors hover:text-foreground',
        'data-[state=checked]:bg-surface data-[state=checked]:text-foreground data-[state=checked]:shadow-low dark:data-[state=checked]:bg-border-strong/60',
        detail && 'py-1.5',
      )}
    >
      {icon ? <span className="flex items-center gap-1.5">{icon}{label}</span> : label}
      {detail && <span className="tabular text-[11px] font-normal whitespace-nowrap text-muted-foreground">{detail}</span>}
    </RadioGroup.Item>
  )
}
