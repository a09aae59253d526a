/**
 * Turns a touched element into a short name by looking outwards for the nearest ancestor of a
 * known sort. The order of the checks decides: a button inside a timeline item is named after the
 * item, not after itself. Whatever fits none ends as "preview" or its tag.
 */
const longestLabel = 40

const quoted = (label: string | null | undefined) => (label ? ` "${label}"` : '')
const tagOf = (element: Element) => element.tagName.toLowerCase()

/** Names what the user was touching, for a line in the log. */
export function describeUiElement(element: Element | null): string {
  if (!element) return 'page'
  const slider = element.closest('[role="slider"]')
  if (slider) return `slider "${slider.getAttribute('aria-label') ?? '?'}"`
  const item = element.closest('[data-timeline-item]')
  if (item) return `timeline ${item.getAttribute('data-item-kind') ?? 'item'}`

  const field = element.closest('input, textarea, select, [contenteditable]:not([contenteditable="false"])')
  if (field) {
    // The first that is neither missing nor empty. What was typed into the field is never read.
    const label = ['aria-label', 'name', 'placeholder'].map((name) => field.getAttribute(name)).find(Boolean)
    return tagOf(field) + quoted(label?.slice(0, longestLabel))
  }
  const control = element.closest('button, [role="button"], [role="tab"], [role="menuitem"], [role="option"]')
  if (control) {
    // Only the visible text is shortened; its line breaks and runs of spaces become single spaces
    // first.
    const label = control.getAttribute('aria-label') || control.textContent.replace(/\s+/g, ' ').trim().slice(0, longestLabel)
    return (control.getAttribute('role') ?? 'button') + quoted(label)
  }
  const named = element.closest('[aria-label]')
  if (named) return tagOf(named) + quoted(named.getAttribute('aria-label')!.slice(0, longestLabel))
  return element.closest('canvas, video') ? 'preview' : tagOf(element)
}
