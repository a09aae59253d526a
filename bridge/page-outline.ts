import type { SocketLink } from './page-link'
import type { OutlineShape } from './protocol'

/**
 * A window without a frame shows only what its page marks with `data-window-outline`; the rest of the desktop stays
 * visible and usable. Pages without a mark keep the whole window, or tell the host about their shape themselves.
 */
export function reportOutline(link: SocketLink): void {
  let last = '[]'
  let waiting = false
  const marked = new Set<Element>()
  const resizes = new ResizeObserver(() => schedule())

  const report = () => {
    waiting = false
    document.documentElement.toggleAttribute('data-window-cut', true)
    const elements = new Set(document.querySelectorAll('[data-window-outline]'))
    for (const element of elements) if (!marked.has(element)) resizes.observe(element)
    for (const element of marked) if (!elements.has(element)) resizes.unobserve(element)
    marked.clear()
    for (const element of elements) marked.add(element)
    const shapes = [...elements].map(shapeOf).filter(({ width, height }) => width > 0 && height > 0)
    const text = JSON.stringify(shapes)
    if (text === last) return
    last = text
    link.post(['outline', shapes])
  }
  const schedule = () => {
    if (!waiting) requestAnimationFrame(report)
    waiting = true
  }

  new MutationObserver(schedule).observe(document, {
    subtree: true, childList: true, attributeFilter: ['data-window-outline', 'class', 'style', 'data-state'],
  })
  for (const event of ['transitionend', 'animationend', 'resize'] as const) addEventListener(event, schedule)
}

function shapeOf(element: Element): OutlineShape {
  const { x, y, width, height } = element.getBoundingClientRect()
  const corner = getComputedStyle(element).borderTopLeftRadius
  const radius = corner.includes('%') ? parseFloat(corner) / 100 * width : parseFloat(corner)
  return { x, y, width, height, radius: Math.min(radius || 0, width / 2, height / 2) }
}
