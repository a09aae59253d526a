// What a user does in the recording bar, with the real pointer.

import type { Page } from 'playwright-core'
import type { TestApplication } from './application'
import { pause } from './screen'

/** One of the bar's buttons, most of which are only a picture. */
export const button = (name: string) => `button:is([title="${name}"], [aria-label="${name}"])`
export const recordButton = 'button:text-is("Record")'

/** From its list of screens and windows. */
export async function chooseSource(application: TestApplication, bar: Page, name: string): Promise<void> {
  await application.click(bar, button('Screen'))
  await bar.waitForSelector(`text=${name}`)
  await application.click(bar, `text=${name}`)
  await bar.waitForSelector(button(name))
}

/** Without the countdown. */
export async function recordAtOnce(application: TestApplication, bar: Page): Promise<void> {
  await application.click(bar, '[aria-label^="Countdown delay"]')
  await application.click(bar, 'text=No delay')
  await application.click(bar, recordButton)
  await bar.waitForSelector(button('Stop'))
}

/** Pauses a running take for about this long. */
export async function pauseTake(application: TestApplication, bar: Page, ms: number): Promise<void> {
  await application.click(bar, button('Pause'))
  await bar.waitForSelector('text=PAUSED')
  await pause(ms)
  await application.click(bar, button('Resume'))
  await bar.waitForSelector(button('Pause'))
}
