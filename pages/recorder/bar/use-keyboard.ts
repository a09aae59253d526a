import { useEffect } from 'react'

/** From one popover to the next the keyboard stays: losing it would close what has just opened. */
const handBackAfterMs = 300

let holders = 0
let handBack = 0

/** The bar leaves the keyboard to the user's programs, but for as long as something in it wants to be answered. */
export function useKeyboard(): void {
  useEffect(() => {
    clearTimeout(handBack)
    holders += 1
    if (holders === 1) window.wrenlow?.setHudFocusable(true)
    return () => {
      holders -= 1
      handBack = window.setTimeout(() => holders || window.wrenlow?.setHudFocusable(false), handBackAfterMs)
    }
  }, [])
}
