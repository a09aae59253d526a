import { RadioGroup } from 'radix-ui'
import { classes } from './classes'

export interface ChoiceOption<Value extends string> {
  value: Value
  label: string
  /** A second, quiet line. */
  detail?: string
}

export interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  options: readonly ChoiceOption<Value>[]
  onChange: (value: Value) => void
}

/** One of a few options, all of them in sight. */
export function Choice<Value extends string>({ label, value, options, onChange }: ChoiceProps<Value>) {
  return (
    <div className="grid gap-1.5">
      <span className="text-xs font-medium text-muted-foreground">{label}</span>
      <RadioGroup.Root
        aria-label={label}
        value={value}
        onValueChange={(next) => onChange(next as Value)}
        className="grid auto-cols-fr grid-flow-col gap-0.5 rounded-lg bg-muted p-0.5"
      >
        {options.map((option) => (
          <RadioGroup.Item
            key={option.value}
            value={option.value}
            className={classes(
              'grid min-h-7 place-content-center rounded-md px-1 text-center font-medium text-muted-foreground transition-colors hover:text-foreground',
              'data-[state=checked]:bg-surface data-[state=checked]:text-foreground data-[state=checked]:shadow-low dark:data-[state=checked]:bg-border-strong/60',
              option.detail && 'py-1.5',
            )}
          >
            {option.label}
            {option.detail && <span className="tabular text-[11px] font-normal text-muted-foreground">{option.detail}</span>}
          </RadioGroup.Item>
        ))}
      </RadioGroup.Root>
    </div>
  )
}
