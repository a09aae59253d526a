/** Tab stays within them. */
const closed = '[role=dialog],[data-editor-region=walked],[data-editor-region=timeline]'

/** What lies in the picture has Tab for itself, and belongs to no part of the window. */
const inPicture = '[data-annotation]'

const partsOfWindow = () => [...document.querySelectorAll('[data-editor-region]')]

/** Settings that make way for others are still to be seen for a moment, but take no keyboard. */
const isReachable = (control: Element) => !control.matches(':disabled, [inert] *') && control.checkVisibility()

/** What Tab stops at, in order. */
const tabStops = (part: Element) =>
  [...part.querySelectorAll<HTMLElement>('a,button,input,select,textarea,[tabindex]:not([data-radix-focus-guard])')]
    .filter((control) => control.tabIndex >= 0 && isReachable(control))

/** A user's way through the editor by Tab and F6, from one control and one part of the window to the next. */
export class KeyboardWalk {
  /** Until the pointer is pressed again. */
  isOn = false
  private part = -1
  /**
   * Where the keyboard was when its control went or was disabled, and no other one has got it. The page engine's own memory of
   * the place is gone as soon as something is scrolled into view.
   */
  private lostAt: Range | null = null

  /** Answers how to end it. */
  follow(): () => void {
    const ends = new AbortController()
    const { signal } = ends
    window.addEventListener('focusin', ({ target }) => {
      this.lostAt = null
      const part = partsOfWindow().findIndex((each) => each.contains(target as Element))
      if (part >= 0) this.part = part
    }, { signal })
    window.addEventListener('focusout', ({ target }) => {
      const control = target as Element
      if (!this.isOn || control.matches(inPicture)) return
      // A control that is being taken away is still in the page.
      const place = document.createRange()
      place.selectNode(control)
      queueMicrotask(() => {
        if (document.activeElement === document.body && !isReachable(control)) this.lostAt = place
      })
    }, { signal })
    window.addEventListener('pointerdown', () => {
      this.isOn = false
      this.lostAt = null
      this.part = -1
    }, { capture: true, signal })
    return () => ends.abort()
  }

  /** Leads the keyboard to the next part of the window, or back to the one where it got lost. */
  toNextPart(direction: -1 | 1): void {
    const parts = partsOfWindow()
    const next = this.lostAt ? this.part : this.part < 0 ? Math.min(direction, 0) : (this.part + direction) % parts.length
    parts.at(next)?.querySelector<HTMLElement>('button:not(:disabled),[role=slider]')?.focus()
  }

  /** Goes on from where the keyboard got lost. Answers whether it did. */
  goOn(backwards: boolean): boolean {
    const { lostAt } = this
    if (!lostAt) return false
    const stops = tabStops((lostAt.startContainer as Element).closest(closed) ?? document.body)
    const next = backwards ? stops.findLast((stop) => lostAt.comparePoint(stop, 0) < 0) : stops.find((stop) => lostAt.comparePoint(stop, 0) > 0)
    const other = next ?? stops.at(backwards ? -1 : 0)
    other?.focus()
    return other !== undefined
  }
}

/** Keeps Tab within a part of the window: from its last control to its first. Answers whether there was anything to do. */
export function wrapFocus(part: Element, backwards: boolean): boolean {
  const current = document.activeElement!
  const wanted = backwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
  const stops = tabStops(part)
  // The bars around their buttons are stops, too.
  if (stops.some((stop) => !stop.contains(current) && current.compareDocumentPosition(stop) & wanted)) return false
  stops.at(backwards ? -1 : 0)?.focus()
  return true
}
