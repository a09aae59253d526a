// Whatever the report shows lies in layers over the page. The last one is alive; the rest of the page, dialogs and other
// layers among it, rests until that layer has gone.

/** All that the report shows. */
export const reportLayers = '[data-wrenlow-layer],.wl-inline-report-backdrop'

interface Layer {
  element: HTMLElement
  /** Where the keyboard goes back to. */
  focusedBefore: Element | null
}

const layers: Layer[] = []
const resting = new Set<HTMLElement>()

/** What dialogs below listen for to tell that somebody has left them, and to keep the keyboard and the wheel to themselves. */
const keptEvents = ['pointerdown', 'mousedown', 'focusin', 'focusout', 'wheel', 'touchmove']

/** New dialogs may come up below at any time. */
const newcomers = new MutationObserver(arrange)

function arrange(): void {
  const alive = layers.at(-1)?.element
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
  const element = document.createElement('div')
  const layer: Layer = { element, focusedBefore: document.activeElement }
  element.dataset.wrenlowLayer = ''
  element.tabIndex = -1
  // A dialog below takes the pointer from the whole body.
  element.style.pointerEvents = 'auto'
  for (const name of keptEvents) element.addEventListener(name, (event) => event.stopPropagation())
  // The keyboard stays here also when the control that had it goes away: the page's own keys work on the body.
  const keeper = new MutationObserver(() => {
    if (layers.at(-1) === layer && document.activeElement === document.body) element.focus()
  })
  if (layers.push(layer) === 1) newcomers.observe(document.body, { childList: true })
  document.body.append(element)
  arrange()
  element.focus()
  keeper.observe(element, { childList: true, subtree: true, attributeFilter: ['disabled', 'inert'] })

  return {
    element,
    close: () => {
      keeper.disconnect()
      const place = layers.indexOf(layer)
      layers.splice(place, 1)
      element.remove()
      if (!layers.length) newcomers.disconnect()
      arrange()
      // A layer that came over this one outlasts it for a moment, but not the control here that it was opened from.
      const above = layers[place]
      if (above) {
        above.focusedBefore = layer.focusedBefore
        return
      }
      if (layer.focusedBefore instanceof HTMLElement) layer.focusedBefore.focus()
      if (document.activeElement === document.body) layers.at(-1)?.element.focus()
    },
  }
}
