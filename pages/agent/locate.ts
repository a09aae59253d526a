import type { LocatedTarget, TargetQuery } from '../../bridge/agent-hands'
import { isDisabled, isGroup, labelOf, refAttribute, seenControls, whenStill } from './controls'

/** By reference, else by the words on it: those that are exactly these come first, then those that begin so. */
export function findTarget({ ref, text }: TargetQuery): HTMLElement | null {
  if (ref) return [...document.querySelectorAll<HTMLElement>(`[${refAttribute}]`)].find((element) => element.getAttribute(refAttribute) === ref) ?? null
  const wanted = text?.replace(/\s+/g, ' ').trim().toLowerCase()
  if (!wanted) return null
  const named = seenControls(', label').filter((element) => !isGroup(element))
    .map((element) => ({ element, label: labelOf(element).toLowerCase() }))
  const found = named.find(({ label }) => label === wanted) ?? named.find(({ label }) => label.startsWith(wanted)) ?? named.find(({ label }) => label.includes(wanted))
  return found?.element ?? null
}

export async function locate(query: TargetQuery): Promise<LocatedTarget | null> {
  await whenStill()
  const target = findTarget(query)
  if (!target) return null
  if (coverOf(target)) target.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  return { ...middleOf(target), label: labelOf(target), tag: target.tagName.toLowerCase(), disabled: isDisabled(target), coveredBy: coverOf(target) }
}

/** Of the part that the window shows. */
function middleOf(element: Element): { x: number; y: number } {
  const { left, right, top, bottom } = element.getBoundingClientRect()
  const middle = (from: number, to: number, length: number) => {
    const [start, end] = [Math.max(from, 0), Math.min(to, length)]
    return Math.round(start < end ? (start + end) / 2 : (from + to) / 2)
  }
  return { x: middle(left, right, innerWidth), y: middle(top, bottom, innerHeight) }
}

/** The name of what a click in the target's middle would reach instead. */
function coverOf(target: HTMLElement): string | null {
  const { x, y } = middleOf(target)
  const hit = document.elementFromPoint(x, y)
  if (!hit) return 'the edge of the window'
  const label = hit.closest('label')
  if (target.contains(hit) || label?.control === target) return null
  const named = hit.contains(target) ? null : hit.closest(`${layers}, button, [aria-label]`)
  // The veil of an open dialog has no name, and under a menu the rest of the page takes no clicks at all.
  return nameOf(named ?? openLayer(target) ?? hit)
}

const layers = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]'

const openLayer = (target: Element) =>
  [...document.querySelectorAll(layers)].findLast((layer) => !layer.contains(target) && layer.checkVisibility()) ?? null

function nameOf(cover: Element): string {
  const label = labelOf(cover)
  return `${cover.getAttribute('role') ?? cover.tagName.toLowerCase()}${label && ` ${JSON.stringify(label)}`}`
}
