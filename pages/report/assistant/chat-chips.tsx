import { useEffect, useRef, type ComponentProps, type ReactNode } from 'react'
import { classes } from '../../shell/ui/classes'

export function Chip({ className, ...rest }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={classes(
        'min-h-8 rounded-2xl border border-border-strong bg-surface px-3 py-1.5 text-left leading-snug font-medium wrap-anywhere transition-colors',
        'hover:border-accent hover:bg-surface-hover',
        className,
      )}
      {...rest}
    />
  )
}

interface ChipsProps extends ComponentProps<'div'> {
  isColumn?: boolean
  /** Takes the keyboard, so that the next Tab leads to the first chip. Nothing is chosen by a key pressed a moment too long. */
  takesFocus?: boolean
  children: ReactNode
}

export function Chips({ isColumn = false, takesFocus = false, ...rest }: ChipsProps) {
  const group = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (takesFocus) group.current?.focus()
  }, [takesFocus])
  return <div ref={group} tabIndex={takesFocus ? -1 : undefined} className={classes('ml-8 flex gap-1.5 outline-none', isColumn ? 'flex-col' : 'flex-wrap')} {...rest} />
}
