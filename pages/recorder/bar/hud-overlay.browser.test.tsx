/*
 * Runs the whole recording bar in a real browser against a host made of a few fixed answers. Each
 * test starts from a fresh render in a viewport of the bar's size, works the page by titles and
 * roles, and changes the host, the device list or the window's position where its case needs that.
 * What comes late, such as a toast, a pause or a change of sides, is polled for.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { pageRoot } from '../../../testing/page-root'
import { I18nProvider } from '../../shell/i18n'
import { ThemeProvider } from '../../shell/theme'
import '../../shell/theme.css'
import { HudOverlay } from './hud-overlay'
import { showNotice } from './notice'

/** Has nothing to say to most questions. */
const host = {
  getPlatform: async () => 'linux',
  getAppVersion: async () => '1.0.0',
  getSources: async () => [{ id: 'window:1:0', name: 'Clock', display_id: '', thumbnail: null, appIcon: null, sourceType: 'window' }],
  getSelectedSource: async () => null,
  getRecordingPreferences: async () => ({ success: true, microphoneEnabled: true, microphoneDeviceId: 'headset', systemAudioEnabled: false }),
  // Not supported means that the window is cut to its pieces, so these tests see the bar without
  // shadows, in a stage 480 pixels high.
  getHudOverlayMousePassthroughSupported: async () => ({ success: true, supported: false }),
  chooseRecordingsDirectory: async () => ({ success: false, message: 'Failed to set recordings folder', error: 'Permission denied' }),
}
/**
 * A name that host lacks still gets a function: one starting with "on" takes a listener and
 * returns an unsubscribe that does nothing, the others resolve to a plain failure.
 */
const others = { get: (known: object, name: string) => Reflect.get(known, name) ?? (name.startsWith('on') ? () => () => {} : async () => ({ success: false })) }

beforeEach(async () => {
  // As large as the bar's own window.
  await page.viewport(880, 480)
  Object.assign(window, { appApi: new Proxy(host, others), wrenlow: undefined })
  pageRoot().render(<I18nProvider><ThemeProvider><HudOverlay /></ThemeProvider></I18nProvider>)
})

test('a folder that cannot take recordings is told, as they go on into the other one', async () => {
  await page.getByTitle('More').click()
  await page.getByRole('button', { name: 'Recordings Path' }).click()
  await expect.element(page.getByText('Failed to set recordings folder. Permission denied')).toBeVisible()
})

test('a notice that asks for another source lies under the list that offers it', async () => {
  void showNotice('The selected window is no longer capturable. Please reselect a window.')
  await page.getByTitle('Screen', { exact: true }).click()
  const row = page.getByRole('dialog').getByRole('button', { name: 'Clock' })
  await expect.element(row).toBeVisible()
  // An element that is not there yet counts as an empty rectangle, so the poll below tries again
  // instead of throwing.
  const place = (element: Element | null) => element?.getBoundingClientRect() ?? new DOMRect()
  const shared = () => {
    const [list, notice] = [place(row.element()), place(document.querySelector('[data-sonner-toast]'))]
    // The middle of the overlap: a list from 100 to 400 and a notice from 300 to 500 meet at (300
    // + 400) / 2 = 350.
    return { x: (Math.max(list.left, notice.left) + Math.min(list.right, notice.right)) / 2, y: (Math.max(list.top, notice.top) + Math.min(list.bottom, notice.bottom)) / 2 }
  }
  await expect.poll(() => document.elementsFromPoint(shared().x, shared().y).some((element) => element.closest('[data-sonner-toast]'))).toBe(true)
  // Measured again, as the toast may have moved since the poll succeeded.
  const { x, y } = shared()
  expect(row.element().contains(document.elementFromPoint(x, y))).toBe(true)
})

test('the chosen microphone is taken also when it is connected only after the bar has opened', async () => {
  const plugged = vi.spyOn(navigator.mediaDevices, 'enumerateDevices')
  // Replaces the list of devices before it fires the event, so that a listener asking again
  // already finds the new one.
  const plug = (...ids: string[]) => {
    plugged.mockResolvedValue(ids.map((deviceId) => ({ deviceId, kind: 'audioinput', label: deviceId, groupId: '' }) as MediaDeviceInfo))
    navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  }
  plug('built-in')
  await page.getByTitle('Disable microphone').click()
  const isTaken = (name: string) => expect.element(page.getByRole('dialog').getByRole('button', { name })).toHaveAttribute('aria-pressed', 'true')
  await isTaken('built-in')
  // The stored preference names the headset, so it must replace the built-in one without a click.
  plug('built-in', 'headset')
  await isTaken('headset')
  plugged.mockRestore()
})

test('a take goes on whose deletion is declined before it has paused', async () => {
  let answerPause = () => {}
  const resume = vi.fn(async () => ({ success: true }))
  Object.assign(window.appApi!, {
    // Started a minute ago, well past the five seconds within which Cancel asks nothing.
    startNativeScreenRecording: async () => ({ success: true, startedAtMs: Date.now() - 60_000 }),
    // The answer is held back, so the question is declined while the pause is still under way.
    pauseNativeScreenRecording: () => new Promise((answer) => { answerPause = () => answer({ success: true }) }),
    resumeNativeScreenRecording: resume,
  })
  await page.getByRole('button', { name: 'Record', exact: true }).click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Keep recording' }).click()
  answerPause()
  await expect.poll(() => resume.mock.calls.length).toBe(1)
})

test('the menus change sides after a drag, and never in the hand that drags the bar again', async () => {
  const edge = () => {
    const bar = document.querySelector('[data-hud-piece]')?.getBoundingClientRect()
    return bar && (bar.top === 0 ? 'top' : 'bottom')
  }
  const standsAt = (screenY: number) => vi.stubGlobal('screenY', screenY)
  const point = (type: string, buttons = 0) => document.body.dispatchEvent(new PointerEvent(type, { bubbles: true, buttons }))
  try {
    await expect.poll(edge).toBe('bottom')
    // The bar, at 426 to 480 in its window, now stands about 6 pixels below the screen's top, so
    // the menus have to open downwards.
    standsAt(-420)
    point('pointerup')
    await expect.poll(edge).toBe('top')
    standsAt(screen.height - 60)
    point('pointerdown', 1)
    point('pointerenter', 1)
    // Longer than three of the looks that follow a drop, 300 ms apart: one that was still pending
    // would show by now.
    await new Promise((done) => setTimeout(done, 1000))
    expect(edge()).toBe('top')
    point('pointerup')
    await expect.poll(edge).toBe('bottom')
  } finally {
    vi.unstubAllGlobals()
  }
})
