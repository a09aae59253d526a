// What a user does in the recording bar, with the real pointer.

import type { Page } from 'playwright-core'
import type { TestApplication } from './application'
import { waitFor } from './screen'

/** One of the bar's buttons, most of which are only a picture. */
export const button = (name: string) => `button:is([title="${name}"], [aria-label="${name}"])`
export const recordButton = 'button:text-is("Record")'

/** From Home, which makes way for it. */
export async function newRecording(application: TestApplication, home: Page): Promise<Page> {
  await application.click(home, 'text=New Recording')
  const bar = await application.shownBar()
  await bar.waitForSelector(recordButton)
  // Until then it covers what lies behind the bar.
  await waitFor('Home to go', async () => !(await application.findPage('home')))
  return bar
}

/** An answer shows that the host has taken in what came before; a click or a crash would otherwise be quicker on a busy machine. */
export const hostHasHeard = (bar: Page) => bar.evaluate(() => window.appApi!.getHudOverlayCaptureProtection())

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

/** Pauses a running take for as long as this takes. */
export async function pauseTake(application: TestApplication, bar: Page, meanwhile: () => Promise<unknown>): Promise<void> {
  await application.click(bar, button('Pause'))
  await bar.waitForSelector('text=PAUSED')
  await meanwhile()
  await application.click(bar, button('Resume'))
  await bar.waitForSelector(button('Pause'))
}
