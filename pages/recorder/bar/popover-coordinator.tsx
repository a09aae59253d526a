// At most one popover of the bar is open, and none once the user turns to another window.

import { createContext, use, useEffect, useMemo, useState, type ReactNode } from 'react'
import { pageObjects } from '../../shell/page-objects'

export type LaunchPopoverId = 'sources' | 'mic' | 'webcam' | 'countdown' | 'projects' | 'more' | 'wrenlow'

interface LaunchPopoverCoordinator {
  openId: LaunchPopoverId | null
  requestOpen: (id: LaunchPopoverId) => void
  /** Does nothing when another popover has taken its place already. */
  requestClose: (id: LaunchPopoverId) => void
  isOpen: (id: LaunchPopoverId) => boolean
}

/** From one popover to the next the keyboard stays: losing it would close what has just opened. */
const handBackAfterMs = 300

const CoordinatorContext = createContext<LaunchPopoverCoordinator | null>(null)

export function LaunchPopoverCoordinatorProvider({ children }: { children: ReactNode }) {
  const [openId, setOpenId] = useState<LaunchPopoverId | null>(null)

  useEffect(() => {
    const closeAll = () => setOpenId(null)
    window.addEventListener('blur', closeAll)
    return () => window.removeEventListener('blur', closeAll)
  }, [])

  // The bar leaves the keyboard to the user's programs, but for as long as a popover is open.
  const wantsKeyboard = openId !== null
  useEffect(() => {
    const tell = () => pageObjects.wrenlow?.setHudFocusable(wantsKeyboard)
    const timer = setTimeout(tell, wantsKeyboard ? 0 : handBackAfterMs)
    return () => clearTimeout(timer)
  }, [wantsKeyboard])

  const coordinator = useMemo<LaunchPopoverCoordinator>(() => ({
    openId,
    requestOpen: setOpenId,
    requestClose: (id) => setOpenId((current) => (current === id ? null : current)),
    isOpen: (id) => id === openId,
  }), [openId])
  return <CoordinatorContext value={coordinator}>{children}</CoordinatorContext>
}

export function useLaunchPopoverCoordinator(): LaunchPopoverCoordinator {
  const coordinator = use(CoordinatorContext)
  if (!coordinator) throw new Error('useLaunchPopoverCoordinator must be used within LaunchPopoverCoordinatorProvider')
  return coordinator
}
