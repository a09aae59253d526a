/*
 * Shares the editor's key bindings, the platform flag and the open state of the configuration
 * through one React context. The provider starts with the defaults and swaps in the stored
 * bindings once the host has answered. Setting shortcuts changes the state alone; storing them is
 * a separate call that reports whether it worked.
 */
import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react'
import { pageObjects } from './page-objects'
import { isMacPlatform } from './platform'
import type { ShortcutMap } from './shortcuts'
import { defaultShortcuts, readShortcuts } from './shortcuts'

interface EditorShortcuts {
  shortcuts: ShortcutMap
  isMac: boolean
  setShortcuts: (shortcuts: ShortcutMap) => void
  /** Whether the host has stored them. */
  persistShortcuts: (shortcuts?: ShortcutMap) => Promise<boolean>
  isConfigOpen: boolean
  openConfig: () => void
  closeConfig: () => void
}

const EditorShortcutsContext = createContext<EditorShortcuts | null>(null)

export function ShortcutsProvider({ children }: { children: ReactNode }) {
  const [shortcuts, setShortcuts] = useState(defaultShortcuts)
  const [isMac, setIsMac] = useState(false)
  const [isConfigOpen, setIsConfigOpen] = useState(false)

  useEffect(() => {
    // Both answers may come after unmounting. The cleanup sets this flag, and whileHere then drops
    // the value.
    let gone = false
    const whileHere = <Value,>(take: (value: Value) => void) => (value: Value) => {
      if (!gone) take(value)
    }
    isMacPlatform().then(whileHere(setIsMac), () => {})
    // Null means that nothing is stored, so the defaults stay. Without a host the whole chain,
    // "then" included, is skipped.
    pageObjects.appApi?.getShortcuts?.().then(whileHere((stored) => stored !== null && setShortcuts(readShortcuts(stored))), () => {})
    return () => {
      gone = true
    }
  }, [])

  // Without an argument it stores the bindings of the render it was made in. A caller that has
  // just set new ones must pass them, as this closure still holds the old.
  const persistShortcuts = useCallback(
    async (changed = shortcuts) => {
      try {
        // No host, a refusal and a rejected call all come out as false.
        return (await pageObjects.appApi?.saveShortcuts?.(changed))?.success === true
      } catch {
        return false
      }
    },
    [shortcuts],
  )

  const value = useMemo<EditorShortcuts>(
    () => ({
      shortcuts,
      isMac,
      setShortcuts,
      persistShortcuts,
      isConfigOpen,
      openConfig: () => setIsConfigOpen(true),
      closeConfig: () => setIsConfigOpen(false),
    }),
    [shortcuts, isMac, persistShortcuts, isConfigOpen],
  )
  return <EditorShortcutsContext value={value}>{children}</EditorShortcutsContext>
}

export function useShortcuts(): EditorShortcuts {
  const value = use(EditorShortcutsContext)
  if (!value) throw new Error('useShortcuts must be used within <ShortcutsProvider>')
  return value
}
