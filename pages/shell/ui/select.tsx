/*
 * Draws a labelled button that opens a Radix list and hands the picked value to the caller. The
 * component keeps no choice of its own: `value` comes in, a pick goes out through `onChange`, and
 * the button changes once the caller passes the new value back. The list is drawn in a portal, at
 * least as wide as the button and no higher than the room left beside it.
 */
import { CaretDownIcon, CheckIcon } from '@phosphor-icons/react'
import { Select as SelectPrimitive } from 'radix-ui'
import { Fragment, type CSSProperties } from 'react'
import { classes } from './classes'
import { slideFromSide } from './popover'

export interface SelectOption<Value extends string> {
  /**
   * Also the React key of its row, so no two options may share one; Radix refuses an empty one for
   * an item.
   */
  readonly value: Value
  readonly label: string
  /** A caption over this option and those that follow. */
  readonly heading?: string
  /**
   * Put on the row in the open list; the button shows the label without it.
   */
  readonly style?: CSSProperties
}

export interface SelectProps<Value extends string> {
  /**
   * Read out as the button's name, not drawn.
   */
  label: string
  value: Value
  options: readonly SelectOption<Value>[]
  /** Shown for a value that is none of the options. */
  placeholder?: string
  disabled?: boolean
  className?: string
  /**
   * Not called when the value already chosen is picked again.
   */
  onChange: (value: Value) => void
}

/** One of many options, which show when it is pressed. */
export function Select<Value extends string>({ label, value, options, placeholder, disabled, className, onChange }: SelectProps<Value>) {
  // Radix shows the placeholder only while nothing is chosen, so a value missing from the options
  // is passed on as no choice. With options `a` and `b`, a `value` of `c` shows the placeholder.
  const isOption = options.some((option) => option.value === value)
  return (
    <SelectPrimitive.Root value={isOption ? value : ''} disabled={disabled} onValueChange={(next) => onChange(next as Value)}>
      <SelectPrimitive.Trigger
        aria-label={label}
        className={classes(
          'flex h-8 min-w-0 items-center justify-between gap-2 rounded-lg border bg-surface px-2.5 shadow-low transition-colors hover:border-border-strong disabled:opacity-60',
          className,
        )}
      >
        <span className="truncate"><SelectPrimitive.Value placeholder={placeholder} /></span>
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
              <Fragment key={option.value}>
                {option.heading && <p className="px-2.5 pt-2.5 pb-1 text-[11px] font-medium text-muted-foreground">{option.heading}</p>}
                <SelectPrimitive.Item value={option.value} style={option.style} className="flex h-8 items-center justify-between gap-4 rounded-lg px-2.5 -outline-offset-2 data-highlighted:bg-muted">
                  <SelectPrimitive.ItemText>{option.label}</SelectPrimitive.ItemText>
                  <SelectPrimitive.ItemIndicator><CheckIcon size={14} weight="bold" className="text-accent-text" /></SelectPrimitive.ItemIndicator>
                </SelectPrimitive.Item>
              </Fragment>
            ))}
          </SelectPrimitive.Viewport>
        </SelectPrimitive.Content>
      </SelectPrimitive.Portal>
    </SelectPrimitive.Root>
  )
}
