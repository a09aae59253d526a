import { CaretDownIcon, CheckIcon } from '@phosphor-icons/react'
import { Select as SelectPrimitive } from 'radix-ui'
import { classes } from './classes'
import { slideFromSide } from './popover'

export interface SelectProps<Value extends string> {
  label: string
  value: Value
  options: readonly { readonly value: Value; readonly label: string }[]
  disabled?: boolean
  className?: string
  onChange: (value: Value) => void
}

/** One of many options, which show when it is pressed. */
export function Select<Value extends string>({ label, value, options, disabled, className, onChange }: SelectProps<Value>) {
  return (
    <SelectPrimitive.Root value={value} disabled={disabled} onValueChange={(next) => onChange(next as Value)}>
      <SelectPrimitive.Trigger
        aria-label={label}
        className={classes(
          'flex h-8 min-w-0 items-center justify-between gap-2 rounded-lg border bg-surface px-2.5 shadow-low transition-colors hover:border-border-strong disabled:opacity-60',
          className,
        )}
      >
        <span className="truncate"><SelectPrimitive.Value /></span>
        <SelectPrimitive.Icon><CaretDownIcon size={11} weight="bold" className="text-faint-foreground" /></SelectPrimitive.Icon>
      </SelectPrimitive.Trigger>
      <SelectPrimitive.Portal>
        <SelectPrimitive.Content
          position="popper"
          sideOffset={4}
          className={classes(
            'z-[10001] max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) overflow-hidden rounded-xl border bg-popover p-1 text-popover-foreground shadow-high',
            'data-[state=open]:animate-appear', slideFromSide,
          )}
        >
          <SelectPrimitive.Viewport>
            {options.map((option) => (
              <SelectPrimitive.Item key={option.value} value={option.value} className="flex h-8 items-center justify-between gap-4 rounded-lg px-2.5 outline-none data-highlighted:bg-muted">
                <SelectPrimitive.ItemText>{option.label}</SelectPrimitive.ItemText>
                <SelectPrimitive.ItemIndicator><CheckIcon size={14} weight="bold" className="text-accent-text" /></SelectPrimitive.ItemIndicator>
              </SelectPrimitive.Item>
            ))}
          </SelectPrimitive.Viewport>
        </SelectPrimitive.Content>
      </SelectPrimitive.Portal>
    </SelectPrimitive.Root>
  )
}
