import { useEffect, useRef, useState, type ReactNode } from 'react'

const leaveMs = 350

export interface HoverPopoverProps {
  trigger: ReactNode
  /** Of the button, for screen readers. */
  label: string
  children: ReactNode
}

/** A button whose panel shows below it while the pointer or the keyboard is on either. */
export function HoverPopover({ trigger, label, children }: HoverPopoverProps) {
  const [open, setOpen] = useState(false)
  const leaving = useRef<number>(undefined)
  const box = useRef<HTMLDivElement>(null)
  const change = (next: boolean) => {
    clearTimeout(leaving.current)
    setOpen(next)
  }
  useEffect(() => () => clearTimeout(leaving.current), [])
  // On the whole page: after a button that waited for its work, the keyboard is nowhere, and nothing else would close the panel.
  useEffect(() => {
    if (!open) return
    const listeners = new AbortController()
    const { signal } = listeners
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && setOpen(false), { signal })
    window.addEventListener('pointerdown', ({ target }) => !box.current!.contains(target as Node) && setOpen(false), { signal })
    return () => listeners.abort()
  }, [open])
  return (
    <div
      ref={box}
      data-no-window-drag
      className="relative"
      onPointerEnter={() => change(true)}
      onPointerLeave={() => {
        clearTimeout(leaving.current)
        leaving.current = window.setTimeout(() => setOpen(false), leaveMs)
      }}
      onFocus={() => change(true)}
      onBlur={({ currentTarget, target, relatedTarget }) => {
        // A button that waits for its work loses the keyboard to nobody.
        if (!currentTarget.contains(relatedTarget) && !currentTarget.matches(':hover') && !target.matches(':disabled')) change(false)
      }}
    >
      <button
        type="button"
        aria-label={label}
        aria-expanded={open}
        onClick={() => change(true)}
        className="flex h-8 items-center gap-1.5 rounded-lg px-2 text-muted-foreground transition-colors duration-100 hover:bg-muted hover:text-foreground aria-expanded:bg-muted"
      >
        {trigger}
      </button>
      {open && (
        // The gap belongs to the panel, so that the pointer never leaves on its way there.
        <div className="absolute top-full left-0 z-50 w-80 pt-1.5">
          <section
            aria-label={label}
            className="origin-top-left animate-appear rounded-xl border bg-popover p-3.5 text-popover-foreground shadow-high [--from-y:-6px]"
          >
            {children}
          </section>
        </div>
      )}
    </div>
  )
}
