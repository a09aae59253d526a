// The bar's window is larger than what it shows. Where the system can, the mouse passes through the rest; elsewhere the
// window is cut to the outline of its pieces. A piece is an element marked with `data-hud-piece`.

import { createContext, use, useEffect, useState, type RefObject } from 'react'
import type { HudShape } from '../../../bridge/records'
import { pageObjects } from '../../shell/page-objects'

export interface HudPlace {
  /** The window is cut to its pieces. Nothing outside them shows, so nothing may cast a shadow or grow. */
  cut: boolean
  /** Where popovers have room: a bar at the top of the screen opens them downwards. */
  opens: 'up' | 'down'
}

export const HudPlaceContext = createContext<HudPlace>({ cut: false, opens: 'up' })
export const useHudPlace = () => use(HudPlaceContext)

const pieceSelector = '[data-hud-piece], [data-sonner-toast]'
/** On a busy machine the page learns so late where a drag has left its window. */
const LONGEST_DROP_MS = 6000
const LOOK_EVERY_MS = 300
/** The tallest popover with its distance from the bar. No less than the window has there, whose top some desktops keep on the screen. */
const popoverRoom = 430

export function useHudWindow(stage: RefObject<HTMLElement | null>, bar: RefObject<HTMLElement | null>): HudPlace | null {
  const [cut, setCut] = useState<boolean | null>(null)
  const [opens, setOpens] = useState<HudPlace['opens']>('up')

  useEffect(() => {
    const answer = pageObjects.appApi?.getHudOverlayMousePassthroughSupported() ?? Promise.reject()
    answer.then(({ supported }) => setCut(supported === false), () => setCut(false))
  }, [])

  useEffect(() => {
    const host = pageObjects.appApi
    if (cut === null || !stage.current || !bar.current || !host) return
    document.documentElement.classList.toggle('see-through', !cut)
    const release = cut
      ? followOutline(stage.current, bar.current, (shape) => host.hudOverlaySetShape(shape))
      : followPointer((ignore) => host.hudOverlaySetIgnoreMouse(ignore))
    host.hudOverlayRendererReady()
    return release
  }, [cut, opens, stage, bar])

  useEffect(() => {
    if (!cut) return
    const look = () => {
      if (!bar.current) return
      const { top, bottom } = bar.current.getBoundingClientRect()
      const { availTop = 0, availHeight } = screen as Screen & { availTop?: number }
      const above = window.screenY + top - availTop
      const below = availTop + availHeight - (window.screenY + bottom)
      setOpens(above >= popoverRoom || above >= below ? 'up' : 'down')
    }
    // The window moves when its menus change sides. Best right after a drag: never under a press, and least of all in a hand that drags it,
    // whose next step would take the bar off the screen.
    let timer = 0
    const lookSoon = (looks: number) => {
      clearTimeout(timer)
      timer = window.setTimeout(() => {
        look()
        if (looks > 1) lookSoon(looks - 1)
      }, LOOK_EVERY_MS)
    }
    const dropped = () => lookSoon(LONGEST_DROP_MS / LOOK_EVERY_MS)
    const pressed = () => clearTimeout(timer)
    const entered = ({ buttons }: PointerEvent) => { if (buttons === 0) look() }
    document.addEventListener('pointerdown', pressed, true)
    document.addEventListener('pointerup', dropped, true)
    document.addEventListener('pointerenter', entered, true)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('pointerdown', pressed, true)
      document.removeEventListener('pointerup', dropped, true)
      document.removeEventListener('pointerenter', entered, true)
    }
  }, [cut, bar])

  return cut === null ? null : { cut, opens }
}

/** Reports the outline now and whenever it changes. The window itself keeps one size, so that nothing in it jumps. */
function followOutline(stage: HTMLElement, bar: HTMLElement, report: (shape: HudShape) => void): () => void {
  let reported = ''
  let timer = 0
  const measure = () => {
    timer = 0
    const around = bar.getBoundingClientRect()
    const shape: HudShape = {
      width: Math.ceil(stage.offsetWidth),
      height: Math.ceil(stage.offsetHeight),
      anchor: { x: Math.round(around.left + around.width / 2), y: Math.round(around.bottom) },
      outline: [...document.querySelectorAll<HTMLElement>(pieceSelector)].filter((piece) => piece.offsetWidth).map(outlineOf),
    }
    const text = JSON.stringify(shape)
    if (text !== reported) report(shape)
    reported = text
  }
  // Not by frame: a hidden window has none, and is shown only once its outline is known.
  const changed = () => {
    timer ||= window.setTimeout(measure)
  }

  const mutations = new MutationObserver((records) => {
    const moves = ({ type, target }: MutationRecord) =>
      type === 'childList' || (target as Element).matches(`${pieceSelector}, [data-radix-popper-content-wrapper]`)
    if (records.some(moves)) changed()
  })
  mutations.observe(document.body, { subtree: true, childList: true, attributeFilter: ['style', 'class', 'data-mounted', 'data-removed'] })
  const sizes = new ResizeObserver(changed)
  sizes.observe(bar)
  sizes.observe(stage)
  document.addEventListener('transitionend', changed)
  measure()

  return () => {
    clearTimeout(timer)
    mutations.disconnect()
    sizes.disconnect()
    document.removeEventListener('transitionend', changed)
  }
}

function outlineOf(piece: HTMLElement): HudShape['outline'][number] {
  const { left, top, right, bottom } = piece.getBoundingClientRect()
  const x = Math.round(left)
  const y = Math.round(top)
  return { x, y, width: Math.round(right) - x, height: Math.round(bottom) - y, radius: parseFloat(getComputedStyle(piece).borderTopLeftRadius) || 0 }
}

/** Takes the mouse over a piece and lets it through elsewhere, a little late so that a slip off the edge costs nothing. */
function followPointer(ignoreMouse: (ignore: boolean) => void): () => void {
  let taking = false
  let timer = 0
  const moved = (event: PointerEvent) => {
    const over = event.buttons > 0 || !!(event.target as Element | null)?.closest?.(pieceSelector)
    if (over) {
      clearTimeout(timer)
      timer = 0
      if (!taking) ignoreMouse(false)
      taking = true
    } else if (taking && !timer) {
      timer = window.setTimeout(() => {
        timer = 0
        taking = false
        ignoreMouse(true)
      }, 300)
    }
  }
  document.addEventListener('pointermove', moved)
  return () => {
    clearTimeout(timer)
    document.removeEventListener('pointermove', moved)
  }
}
