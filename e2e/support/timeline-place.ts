import type { Page } from 'playwright-core'
import type { TestApplication } from './application'

/** The part of the timeline in view, in milliseconds of the recording's part. */
export const shownRange = (page: Page) =>
  page.locator('[data-canvas]').evaluate((canvas) => ['--from', '--to'].map((name) => Number((canvas as HTMLElement).style.getPropertyValue(name))))

/** A moment on a row, in pixels of the screen. */
export async function placeOnTimeline(application: TestApplication, page: Page, row: string, seconds: number): Promise<{ x: number; y: number }> {
  const [from, to] = await shownRange(page)
  const middle = await application.placeOnScreen(page, `[data-row="${row}"]`)
  const lane = await application.placeOnScreen(page, '[data-lane]')
  const width = await page.locator('[data-lane]').evaluate(({ clientWidth }) => clientWidth)
  return { x: Math.round(lane.x + ((seconds * 1000 - from!) / (to! - from!) - 0.5) * width), y: Math.round(middle.y) }
}
