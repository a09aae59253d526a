/*
 * Draws the version button and, while open, the panel with the caller's children below it. The
 * open state lives here alone; the caller supplies the marks and the content. Listeners on window
 * close the panel and exist only while it is open.
 */
import { CaretDownIcon, CheckCircleIcon, CircleNotchIcon } from '@phosphor-icons/react'
import { useEffect, useRef, useState, type ReactNode } from 'react'

export interface VersionPopoverProps {
  label: string
  busy: boolean
  /** The newest version runs. */
  ok: boolean
  /** Something waits in the panel. */
  dot: boolean
  children: ReactNode
}

/** A small button that opens a panel below it. */
export function VersionPopover({ label, busy, ok, dot, children }: VersionPopoverProps) {
  const [open, setOpen] = useState(false)
  // Wraps button and panel together, so a press on either counts as inside. Were the button
  // outside, its press would close the panel and the click that follows would open it again.
  const control = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!open) return
    const press = ({ target }: PointerEvent) => {
      if (!control.current?.contains(target as Node)) setOpen(false)
    }
    const key = (event: KeyboardEvent) => {
      if (event.key === 'Escape') setOpen(false)
    }
    // Listens in the capture phase, so an element that stops the event from bubbling cannot keep
    // the panel open. Removal must pass the same flag, or the listener would stay.
    window.addEventListener('pointerdown', press, true)
    window.addEventListener('keydown', key)
    return () => {
      window.removeEventListener('pointerdown', press, true)
      window.removeEventListener('keydown', key)
    }
  }, [open])
  return (
    <div ref={control} data-no-window-drag className="relative">
      <button
        type="button"
        title="Version and updates"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="relative flex h-7 items-center gap-1 rounded-lg px-2 text-xs whitespace-nowrap text-muted-foreground tabular-nums transition-colors duration-100 hover:bg-muted hover:text-foreground aria-expanded:bg-muted"
      >
        {label}
        {busy ? <CircleNotchIcon size={13} className="animate-spin" />
          : ok ? <CheckCircleIcon size={13} weight="fill" className="text-success" /> : <CaretDownIcon size={11} />}
        {dot && <span className="absolute top-0.5 right-0.5 size-2 rounded-full bg-success ring-2 ring-surface" />}
      </button>
      {open && (
        <section
          aria-label="Version and updates"
          className="absolute top-full left-0 z-50 mt-1.5 w-[260px] origin-top-left animate-appear rounded-xl border bg-popover p-3.5 text-popover-foreground shadow-high [--from-y:-6px]"
        >
          {children}
        </section>
      )}
    </div>
  )
}
