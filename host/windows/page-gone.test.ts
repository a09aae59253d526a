/*
 * Tests whenPageIsGone on a stub page that collects its listeners, so the test can fire them
 * itself.
 */
import { expect, test } from 'vitest'
import type { DesktopWindow } from '../../desktop/desktop'
import { whenPageIsGone } from './page-gone'

test('what a page began ends with it, whether it goes later or has gone already, and once', async () => {
  for (const isGone of [false, true]) {
    const listeners: (() => void)[] = []
    const page = { isGone: () => isGone, on: (_event: string, listener: () => void) => (listeners.push(listener), () => {}) } as unknown as DesktopWindow
    const ended: string[] = []
    whenPageIsGone(page, () => ended.push('export'))
    whenPageIsGone(page, () => ended.push('finished before'))()
    ended.push('begun')
    // Lets the queued microtask run, which ends a page already gone only after 'begun'.
    await Promise.resolve()
    expect(ended).toEqual(isGone ? ['begun', 'export'] : ['begun'])
    // Fires 'closed' and 'crashed' alike; 'export' must still appear once.
    for (const tell of listeners) tell()
    expect(ended).toEqual(['begun', 'export'])
  }
})
