/*
 * Checks that a failed font is left alone until the window reports `online`, by counting the style
 * elements that are appended.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { saveCustomFonts, storedFontsSettled } from './custom-fonts'

test('a font that could not be loaded is tried again once the network is back', async () => {
  saveCustomFonts([{ id: 'lato', name: 'Lato', fontFamily: 'Lato', importUrl: 'https://fonts.googleapis.com/css2?family=Lato' }])
  onTestFinished(() => saveCustomFonts([]))
  const load = vi.spyOn(document.head, 'append').mockImplementation((style) => queueMicrotask(() => (style as Element).dispatchEvent(new Event('error'))))
  await storedFontsSettled()
  await storedFontsSettled()
  // The first round marked the font as failed, so the second round skipped it.
  expect(load).toHaveBeenCalledTimes(1)
  window.dispatchEvent(new Event('online'))
  await storedFontsSettled()
  expect(load).toHaveBeenCalledTimes(2)
})
