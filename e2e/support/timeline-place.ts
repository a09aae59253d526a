import type { Page } from 'playwright-core'
import type { TestApplication } from './application'

/** The part of the timeline in view, in milliseconds of the recording's part. */
export const shownRange = (page: Page) =>
  page.locator('[data-canvas]').evaluate((canvas) => ['--from', '--to'].map((name) => Number((canvas as HTMLElement).style.getPropertyValue(name))))

/** Rows that come or go make the panel higher or lower, and that a few frames later. */
const standsStill = (page: Page) => page.getByTestId('timeline').evaluate(async (panel) => {
  let height = 0
  for (let frames = 0; frames < 5; frames += 1) {
    await new Promise(requestAnimationFrame)
    if (panel.clientHeight !== height) frames = 0
    height = panel.clientHeight
  }
})

/** A moment on a row, in pixels of the screen. */
export async function placeOnTimeline(application: TestApplication, page: Page, row: string, seconds: number): Promise<{ x: number; y: number }> {
  await standsStill(page)
  const [from, to] = await shownRange(page)
  const middle = await application.placeOnScreen(page, `[data-row="${row}"]`)
  const lane = await application.placeOnScreen(page, '[data-lane]')
  const width = await page.locator('[data-lane]').evaluate(({ clientWidth }) => clientWidth)
  return { x: Math.round(lane.x + ((seconds * 1000 - from!) / (to! - from!) - 0.5) * width), y: Math.round(middle.y) }
}
