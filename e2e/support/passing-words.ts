// Words that a page shows for a moment only, such as those of a notice.

import type { Page } from 'playwright-core'
import { waitFor } from './screen'

/** Looks out for them from now on. The answered function waits until they have come, and doesn't mind when they have gone again. */
export async function lookOutFor(page: Page, words: string): Promise<() => Promise<unknown>> {
  const watch = await page.evaluateHandle((awaited) => {
    const found = { hasCome: false }
    new MutationObserver((_changes, observer) => {
      found.hasCome = document.body.textContent.includes(awaited)
      if (found.hasCome) observer.disconnect()
    }).observe(document.body, { childList: true, subtree: true, characterData: true })
    return found
  }, words)
  return () => waitFor(`"${words}"`, () => watch.evaluate(({ hasCome }) => hasCome))
}
