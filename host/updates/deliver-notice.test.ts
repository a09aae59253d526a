/*
 * Checks both ways an update notice can reach the user: as a notification of the system, and on
 * macOS in a window. A made-up desktop is put in place first; its notify keeps a list of what is
 * on the screen, and its openWindow hands out a toast that writes down what happens to it. Both
 * records start empty for each test, while the module under test keeps its own memory of the shown
 * notification from one test to the next.
 */
import '../../testing/own-user-data'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateToastPayload } from '../../bridge/update-records'
import type { Desktop, Notice } from '../../desktop/desktop'
import { usePageOrigin } from '../windows/page-address'
import { useDesktop } from '../running-desktop'
import { deliverUpdateNotice } from './deliver-notice'
import { availableNotice, downloadingNotice, installErrorNotice } from './update-notices'

const facts = { version: '2.0.0', currentVersion: '1.0.0' }
const clicked = vi.fn()
const deliver = (notice: UpdateToastPayload | null) => deliverUpdateNotice(notice, clicked)

/** The system's notifications that are on the screen. */
let shown: Notice[]
/**
 * Answers the function that takes this notification off the screen, found by identity, so another
 * with the same title stays.
 */
const notify = vi.fn(async (notice: Notice) => {
  shown.push(notice)
  return () => { shown = shown.filter((one) => one !== notice) }
})

/** What happens to the window of the notice, in order. */
let events: unknown[]
const toast = {
  // Visible while the latest 'show' comes after the latest 'hide'. With neither in the list both
  // are -1, which reads as hidden.
  isGone: () => false, isVisible: () => events.lastIndexOf('show') > events.lastIndexOf('hide'), on: () => () => {}, setBounds: () => {}, raise: () => {},
  whenLoaded: async () => void events.push('loaded'), show: () => events.push('show'), hide: () => events.push('hide'),
  send: (_channel: string, notice: UpdateToastPayload | null) => events.push(notice?.phase ?? null),
}
const workArea = { x: 0, y: 0, width: 1000, height: 800 }

beforeEach(() => {
  vi.clearAllMocks()
  shown = []
  events = []
  usePageOrigin('http://127.0.0.1:1')
  useDesktop({ system: { notify }, displays: { primary: () => ({ workArea }) }, openWindow: async () => toast } as unknown as Desktop)
})
afterEach(() => void vi.unstubAllGlobals())

test('one notification at a time tells what is new, and comes back only when it has gone', async () => {
  expect(await deliver(availableNotice(facts))).toBe(true)
  await deliver(availableNotice(facts))
  expect(await deliver(downloadingNotice(facts, { percent: 5 }))).toBe(true)
  // The second delivery had the same key and the download was passed over, so the first
  // notification still stands alone.
  expect(shown.map(({ title }) => title)).toEqual(['Tavrix 2.0.0 is available'])
  // Put away by the user.
  shown.pop()!.onClose!()
  await deliver(availableNotice(facts))
  expect(notify).toHaveBeenCalledTimes(2)

  const failed = installErrorNotice(facts, 'The disk is full.', 'https://example.com')
  await deliver(failed)
  expect(shown.at(-1)).toMatchObject({ title: 'Tavrix 2.0.0 needs attention', body: 'Click to download the installer.' })
  shown.at(-1)!.onClick!()
  expect(clicked).toHaveBeenCalledWith(failed)
  await deliver(null)
  expect(shown).toEqual([])
  // Null in place of a closing function means that the system showed nothing.
  notify.mockResolvedValueOnce(null as never)
  expect(await deliver(availableNotice(facts))).toBe(false)
})

test('on macOS the notice has a window, which hides when there is nothing to tell', async () => {
  // The rest of the real process stays reachable through the prototype; only the platform differs.
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }))
  expect(await deliver(null)).toBe(false)
  expect(await deliver(availableNotice(facts))).toBe(true)
  // The window is asked for twice, yet one 'show' is expected, and the notice goes out after the
  // page has loaded.
  expect(events).toEqual(['show', 'loaded', 'available'])
  expect(await deliver(null)).toBe(true)
  expect(events.slice(-2)).toEqual([null, 'hide'])
  expect(notify).not.toHaveBeenCalled()
})
