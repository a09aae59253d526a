import { useEffect, type RefObject } from 'react'

/**
 * A control that has done its work often goes or rests, and would take the keyboard with it. What holds the controls then gets the
 * keyboard, so that Tab goes on from there.
 */
export function useKeptFocus(card: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const holder = card.current!
    let last: Element | null = null
    const follow = () => { last = holder.contains(document.activeElement) ? document.activeElement : null }
    const observer = new MutationObserver(() => {
      if (!last || (last.checkVisibility() && !last.matches(':disabled'))) return
      const isLost = document.activeElement === document.body || document.activeElement === last
      last = null
      if (isLost) holder.querySelector<HTMLElement>('[role=tabpanel][data-state=active]')?.focus({ preventScroll: true })
    })
    observer.observe(holder, { subtree: true, childList: true, attributes: true, attributeFilter: ['disabled'] })
    document.addEventListener('focusin', follow)
    return () => {
      observer.disconnect()
      document.removeEventListener('focusin', follow)
    }
  }, [card])
}
