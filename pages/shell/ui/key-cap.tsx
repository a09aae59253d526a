import type { ReactNode } from 'react'

/** A key, or keys pressed together, as they look on the keyboard. */
export const KeyCap = ({ children }: { children: ReactNode }) => (
  <kbd className="grid h-5.5 min-w-5.5 place-items-center rounded-md border bg-surface px-1.5 font-sans text-[11px] font-medium whitespace-nowrap text-foreground shadow-low">
    {children}
  </kbd>
)
