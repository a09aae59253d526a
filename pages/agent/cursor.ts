/*
 * Draws one arrow with a label over the page and, for a click, a ring that spreads at the same
 * point. The first call builds the nodes and later ones find them by id, so the same arrow moves
 * on; CSS transitions do the gliding and fading. Each call also starts the time until the arrow
 * fades anew.
 */
import type { CursorKind } from '../../bridge/agent-hands'

const cursorId = 'wl-agent-cursor'
const colour = '#f97316'
/**
 * The largest signed 32-bit integer, where browsers cap a z-index. The ring takes one less and so
 * stays under the arrow.
 */
const topmost = 2147483647
const glideMs = 380
const shownMs = 4000

const labels: Record<CursorKind, string> = { move: 'Agent', click: 'Agent · click', type: 'Agent · typing' }

const arrow = `<svg width="22" height="22" viewBox="0 0 22 22" style="display:block;filter:drop-shadow(0 1px 2px rgb(0 0 0/.4))">
  <path d="M4 2l13.5 9.6-6 1.1-3.4 5.3z" fill="${colour}" stroke="#fff" stroke-width="1.6" stroke-linejoin="round"/></svg>`

declare global {
  interface Window {
    /**
     * On the window, so that the script, run once more in the same page, can still cancel a timer
     * of its earlier run.
     */
    __wlAgentCursorHide?: number
  }
}

/** Who watches, or sees it in a recording, follows an arrow that glides to where the agent acts. */
export function showCursor(x: number, y: number, kind: CursorKind): void {
  const cursor = document.getElementById(cursorId) ?? createCursor()
  const label = cursor.querySelector<HTMLElement>(`#${cursorId}-label`)!
  // Has to come before the label is measured. In a window 1000 px wide, x = 950 and a label of 90
  // px give 1000 - 950 - 18 - 90 = -58, a shift of 58 px to the left.
  label.textContent = labels[kind]
  // At the window's right and lower edge it would be cut off.
  label.style.translate = `${Math.min(0, innerWidth - x - 18 - label.offsetWidth)}px ${y + 40 > innerHeight ? '-42px' : '0'}`
  // Measuring the label has made the browser compute the styles, so a new cursor too fades in from
  // 0 and glides from the window's corner.
  cursor.style.opacity = '1'
  // The arrow's tip lies at 4, 2 in its drawing; taking that off puts the tip exactly on the
  // point.
  cursor.style.transform = `translate(${x - 4}px, ${y - 2}px)`
  // Otherwise the timer of an earlier call would hide the arrow too soon.
  clearTimeout(window.__wlAgentCursorHide)
  window.__wlAgentCursorHide = window.setTimeout(() => { cursor.style.opacity = '0' }, shownMs)
  // The ring waits until the arrow has arrived.
  if (kind === 'click') setTimeout(() => showRing(x, y), glideMs)
}

/** Beside the body: neither its text nor its movement is the page's. */
function createCursor(): HTMLElement {
  const style = document.createElement('style')
  style.id = `${cursorId}-style`
  // Both steps repeat the shift by -50%, because an animated transform replaces the whole value
  // and the ring would lose its centre.
  style.textContent = `@keyframes wlAgentPulse {
    from { transform: translate(-50%, -50%) scale(.3); opacity: .9 }
    to { transform: translate(-50%, -50%) scale(1.6); opacity: 0 }
  }`
  const cursor = document.createElement('div')
  cursor.id = cursorId
  cursor.ariaHidden = 'true'
  // Without pointer-events:none the hit test in locate would find the arrow instead of the control
  // beneath it.
  cursor.style.cssText = `position:fixed;left:0;top:0;z-index:${topmost};pointer-events:none;opacity:0;`
    + `transition:transform ${glideMs}ms cubic-bezier(.2,.8,.2,1),opacity .3s`
  cursor.innerHTML = `${arrow}<span id="${cursorId}-label" style="position:absolute;left:18px;top:18px;padding:2px 7px;border-radius:99px;`
    + `background:${colour};color:#fff;font:bold 11px/15px system-ui,sans-serif;white-space:nowrap"></span>`
  document.documentElement.append(style, cursor)
  return cursor
}

function showRing(x: number, y: number): void {
  const ring = document.createElement('div')
  ring.style.cssText = `position:fixed;left:${x}px;top:${y}px;width:34px;height:34px;box-sizing:border-box;border:3px solid ${colour};border-radius:50%;`
    + `z-index:${topmost - 1};pointer-events:none;animation:wlAgentPulse .55s ease-out forwards`
  document.documentElement.append(ring)
  // A little after the 550 ms of the animation; "forwards" keeps the ring transparent until then.
  setTimeout(() => ring.remove(), 600)
}
