import { Toolbar } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { Button } from '../../shell/ui/button'
import { classes } from '../../shell/ui/classes'
import { Tip } from '../../shell/ui/tip'

export interface ToolButtonProps extends ComponentProps<'button'> {
  /** Read out, and shown when the pointer rests on it. */
  name: string
  tip?: string
  icon: ReactNode
  /** Stands beside the icon where there is room. */
  label?: string
}

/** A button of a bar. The arrow keys lead from one to the next. */
export function ToolButton({ name, tip = name, icon, label, disabled, className, ...rest }: ToolButtonProps) {
  return (
    <Tip text={tip}>
      <Toolbar.Button asChild disabled={disabled}>
        <Button
          variant="ghost"
          size={label ? 'default' : 'icon'}
          aria-label={name}
          className={classes(label && 'gap-1.5 px-2.5', 'disabled:opacity-35 @max-[560px]/main:w-6.5 @max-[560px]/main:px-0', className)}
          {...rest}
        >
          {icon}
          {label && <span className="max-lg:hidden @max-[720px]/main:hidden">{label}</span>}
        </Button>
      </Toolbar.Button>
    </Tip>
  )
}
