// Whatever the report shows lies in layers over the page. The last one is alive; the rest of the page, dialogs and other
// layers among it, rests until that layer has gone.

const layers: HTMLElement[] = []
const resting = new Set<HTMLElement>()

/** What dialogs below listen for to tell that somebody has left them, and to keep the keyboard and the wheel to themselves. */
const keptEvents = ['pointerdown', 'mousedown', 'focusin', 'focusout', 'wheel', 'touchmove']

/** New dialogs may come up below at any time. */
const newcomers = new MutationObserver(arrange)

function arrange(): void {
  const alive = layers.at(-1)
  for (const element of document.body.children) {
    if (!(element instanceof HTMLElement)) continue
    const rests = alive !== undefined && element !== alive
    if (rests && !element.inert) {
      element.inert = true
      resting.add(element)
    } else if (!rests && resting.delete(element)) element.inert = false
  }
}

export interface OpenLayer {
  element: HTMLElement
  /** The keyboard goes back to where it was. */
  close(): void
}

export function openLayer(): OpenLayer {
  const focusedBefore = document.activeElement
  const element = document.createElement('div')
  element.dataset.wrenlowLayer = ''
  element.tabIndex = -1
  // A dialog below takes the pointer from the whole body.
  element.style.pointerEvents = 'auto'
  for (const name of keptEvents) element.addEventListener(name, (event) => event.stopPropagation())
  // The keyboard stays here also when the control that had it goes away: the page's own keys work on the body.
  const keeper = new MutationObserver(() => {
    if (layers.at(-1) === element && document.activeElement === document.body) element.focus()
  })
  if (layers.push(element) === 1) newcomers.observe(document.body, { childList: true })
  document.body.append(element)
  arrange()
  element.focus()
  keeper.observe(element, { childList: true, subtree: true, attributeFilter: ['disabled', 'inert'] })

  return {
    element,
    close: () => {
      keeper.disconnect()
      layers.splice(layers.indexOf(element), 1)
      element.remove()
      if (!layers.length) newcomers.disconnect()
      arrange()
      if (focusedBefore instanceof HTMLElement) focusedBefore.focus()
    },
  }
}
