import type { Display, Rectangle } from '../../desktop/desktop'
import type { XDisplay } from '../../desktop/x11/x-display'
import { XDisplays } from '../../desktop/x11/x-displays'
import { holds, overlap } from './shown-windows'

type Screen = Pick<Display, 'id' | 'physicalBounds'>

/**
 * Whether another screen has moved to the filmed place, or the filmed one away from it. One that is only gone may come back. Those
 * that were plugged in since, as to show the same, don't matter.
 */
export function isTakenOver(place: Rectangle, before: Screen[], now: Screen[]): boolean {
  const isThere = ({ physicalBounds }: Screen) => overlap(physicalBounds, place)
  const filmed = before.filter(isThere).map(({ id }) => id)
  const known = now.filter(({ id }) => before.some((screen) => screen.id === id))
  return !known.some((screen) => filmed.includes(screen.id) && isThere(screen)) && known.some((screen) => filmed.includes(screen.id) || isThere(screen))
}

/** Whether the display still reaches over the whole place. */
export async function isOnDisplay(display: XDisplay, place: Rectangle): Promise<boolean> {
  const { width, height } = await display.geometry(display.root).catch(() => display.size)
  return holds({ x: 0, y: 0, width, height }, place)
}

/**
 * Settles when the place no longer shows the screen that was chosen. The grabber of a display that got smaller doesn't tell: what is
 * laid over the film goes on, with the last picture below.
 */
export async function whenPlaceIsLost(display: XDisplay, place: Rectangle): Promise<void> {
  const screens = await XDisplays.open(display, 1)
  const before = screens.all()
  await new Promise<void>((resolve) => {
    screens.onChange(async () => {
      if (isTakenOver(place, before, screens.all()) || !await isOnDisplay(display, place)) resolve()
    })
    display.onEvent(({ name }) => { if (name === 'RRScreenChangeNotify') void screens.refresh() })
  })
}
