/*
 * Lists the controls in sight with their state and writes a numbered reference into each, by which
 * locate finds it later. Every snapshot numbers afresh, so an older reference may be gone or mean
 * another control.
 */
import type { SnapshotElement, WindowSnapshot } from '../../bridge/agent-hands'
import { isDisabled, isOn, labelOf, refAttribute, roleOf, seenControls, valueOf, whenStill } from './controls'

const longestValue = 120
const mostHeadings = 25

export async function snapshot(): Promise<WindowSnapshot> {
  await whenStill()
  // An element no longer seen would otherwise keep its old number beside the new owner of it.
  for (const element of document.querySelectorAll(`[${refAttribute}]`)) element.removeAttribute(refAttribute)
  const elements = seenControls().map((element, place) => {
    const ref = `e${place + 1}`
    element.setAttribute(refAttribute, ref)
    return describe(element, ref)
  })
  const headings = [...document.querySelectorAll<HTMLElement>('h1, h2, h3, [role="heading"], [role*="dialog"] [class*="title"]')]
    .map((heading) => heading.innerText.replace(/\s+/g, ' ').trim()).filter(Boolean).slice(0, mostHeadings)
  return { title: document.title, headings, elements }
}

/**
 * The flags are spread in only when true; a control that merely touches the window's edge from
 * outside counts as offscreen.
 */
function describe(element: HTMLElement, ref: string): SnapshotElement {
  const { left, top, right, bottom } = element.getBoundingClientRect()
  return {
    ref,
    role: roleOf(element),
    label: labelOf(element),
    value: valueOf(element)?.slice(0, longestValue),
    ...(isDisabled(element) && { disabled: true }),
    ...(isOn(element) && { on: true }),
    ...((right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) && { offscreen: true }),
  }
}
