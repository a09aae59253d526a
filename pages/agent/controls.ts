// The page's controls as an agent knows them: what counts as one, and what it is called.

export const refAttribute = 'data-wl-ref'
const longestLabel = 80

const roles = ['button', 'tab', 'checkbox', 'switch', 'radio', 'option', 'slider', 'link', 'combobox', 'menuitem', 'menuitemradio', 'menuitemcheckbox']
const controls = [
  'button', 'a[href]', 'input', 'textarea', 'select', 'summary',
  ...roles.map((role) => `[role="${role}"]`),
  '[contenteditable=""]', '[contenteditable="true"]', '[tabindex]:not([tabindex="-1"])',
  // What stands on the timeline is pressed and dragged, though no key leads there.
  '[data-timeline-item]',
].join(',')

const collapsed = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()

const isSeen = (element: Element) => {
  const { width, height } = element.getBoundingClientRect()
  return width >= 2 && height >= 2 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
}

/** In document order, without what nobody sees. */
export const seenControls = (also = ''): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(controls + also)].filter(isSeen)

/** A toolbar or a list has the name of what it holds, and is no target itself. */
export const isGroup = (element: Element) => !element.matches('label') && element.querySelector(controls) !== null

const textOf = (element: Element) => (element instanceof HTMLElement ? element.innerText : element.textContent)

/** Words of other elements that name this one. */
function namedElsewhere(element: Element): string {
  const ids = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
  const labels = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement ? element.labels : null
  return [...ids.map((id) => document.getElementById(id)), ...(labels ?? [])].map((label) => label && textOf(label)).join(' ')
}

export function labelOf(element: Element): string {
  const attribute = (name: string) => collapsed(element.getAttribute(name))
  const label = attribute('aria-label') || collapsed(namedElsewhere(element)) || collapsed(textOf(element))
    || attribute('title') || attribute('placeholder') || attribute('alt')
  return label.slice(0, longestLabel)
}

export function roleOf(element: Element): string {
  const role = element.getAttribute('role')
  if (role) return role
  const item = element.getAttribute('data-item-kind')
  if (item) return `timeline:${item}`
  return element instanceof HTMLInputElement ? `input:${element.type || 'text'}` : element.tagName.toLowerCase()
}

export const isDisabled = (element: Element) => element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true'

export const isOn = (element: Element) =>
  element.matches('input:checked') || ['aria-checked', 'aria-selected', 'aria-pressed'].some((name) => element.getAttribute(name) === 'true')

/** What a field holds now, never that of a password. */
export function valueOf(element: Element): string | undefined {
  if (element instanceof HTMLInputElement) return ['password', 'checkbox', 'radio'].includes(element.type) ? undefined : element.value
  if (element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement) return element.value
  switch (element.getAttribute('role')) {
    case 'slider':
      return element.getAttribute('aria-valuetext') ?? element.getAttribute('aria-valuenow') ?? undefined
    case 'combobox':
      return collapsed(textOf(element))
  }
}

/** What opens or moves has to come to rest before it can be read or hit. */
export async function whenStill(): Promise<void> {
  const moving = document.body.getAnimations({ subtree: true }).filter(({ effect, playState }) => {
    const { endTime, duration } = effect?.getComputedTiming() ?? {}
    return playState === 'running' && endTime !== Infinity && Number(duration) < 1000
  })
  const impatient = new Promise((resolve) => setTimeout(resolve, 500))
  await Promise.race([Promise.allSettled(moving.map(({ finished }) => finished)), impatient])
}
