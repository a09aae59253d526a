import { createContext, use, useEffect, useState, type ReactNode } from 'react'

const Memory = createContext(new Map<string, unknown>())

/** Holds what the sections remember while another one is shown, until the next project opens. */
export function PanelMemory({ children }: { children: ReactNode }) {
  const [memory] = useState(() => new Map<string, unknown>())
  return <Memory value={memory}>{children}</Memory>
}

/** State of a section that survives the way to another section and back. */
export function useRemembered<Value>(name: string, initial: () => Value) {
  const memory = use(Memory)
  const [value, setValue] = useState(() => (memory.has(name) ? (memory.get(name) as Value) : initial()))
  useEffect(() => void memory.set(name, value), [memory, name, value])
  return [value, setValue] as const
}
