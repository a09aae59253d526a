/*
 * Finds a start by reference, words or point, climbs to a panel that can scroll and returns the
 * distance really moved.
 */
import type { TargetQuery } from '../../bridge/agent-hands'
import { findTarget } from './locate'

/** Scrolls the innermost panel around the start that has more to show, else the page. */
export function scroll({ ref, text, x = innerWidth / 2, y = innerHeight / 2 }: TargetQuery & { x?: number; y?: number }, dy: number): number | null {
  // A missing reference or text ends in null; only a point outside the window falls back to the
  // body.
  const start = ref ? findTarget({ ref }) : text ? elementWithText(text) : document.elementFromPoint(x, y) ?? document.body
  if (!start) return null
  let panel: Element | null = start
  while (panel && panel !== document.body && !isScrollable(panel)) panel = panel.parentElement
  const moved = panel && panel !== document.body ? panel : document.scrollingElement!
  // Measured, because the browser stops at either end: asked for 100 with 30 left, it moves 30.
  const before = moved.scrollTop
  moved.scrollBy({ top: dy, behavior: 'instant' })
  return Math.round(moved.scrollTop - before)
}

const isScrollable = (element: Element) =>
  /auto|scroll/.test(getComputedStyle(element).overflowY) && element.scrollHeight > element.clientHeight

function elementWithText(text: string): Element | null {
  const wanted = text.toLowerCase()
  // Only elements without children count, or an outer wrapper would match first and the climb
  // would miss the panel inside.
  return [...document.body.querySelectorAll<HTMLElement>('*')]
    .find((element) => element.childElementCount === 0 && element.innerText?.toLowerCase().includes(wanted)) ?? null
}
