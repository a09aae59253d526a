/*
 * Follows one bar through showing, putting away and showing again, with a made-up desktop and fake
 * timers. The window reports itself loaded but never ready to show, so the delay after loading
 * alone makes the bar ready.
 */
import '../../testing/own-user-data'
import { expect, test, vi } from 'vitest'
import type { Desktop } from '../../desktop/desktop'
import { useDesktop } from '../running-desktop'
import { putHudAway, showHudWindow } from './hud-window'
import { usePageOrigin } from './page-address'

test('a bar that was put away before it had shown comes when it is asked for again', async () => {
  vi.useFakeTimers()
  const bounds = { x: 0, y: 0, width: 1000, height: 800 }
  let isVisible = false
  const bar = {
    url: 'http://127.0.0.1:1/?windowType=hud-overlay',
    isGone: () => false, isMinimized: () => false, isVisible: () => isVisible, bounds: () => bounds,
    show: () => { isVisible = true }, hide: () => { isVisible = false },
    on: () => () => {}, whenLoaded: async () => {}, guardClose() {}, raise() {}, setBounds() {}, setOutline() {},
  }
  usePageOrigin('http://127.0.0.1:1')
  useDesktop({
    abilities: {}, displays: { primary: () => ({ workArea: bounds }), onChange: () => () => {} }, openWindow: async () => bar,
  } as unknown as Desktop)
  await showHudWindow()
  putHudAway()
  // The delayed first showing marks the bar as ready but leaves it hidden, because it was put
  // away.
  await vi.runAllTimersAsync()
  expect(isVisible).toBe(false)
  // Being ready, it is shown within this call, without another timer.
  await showHudWindow()
  expect(isVisible).toBe(true)
  vi.useRealTimers()
})
