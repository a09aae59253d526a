/*
 * Renders the export popover in a real browser with hand-made state to check layout and wording.
 * The first test measures where the settings end and the sticky footer begins; the second checks
 * that saving shows progress instead of an old error.
 */
import type { ComponentProps } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { createStore } from 'zustand/vanilla'
import { pageRoot } from '../../../testing/page-root'
import { normalizeIntroOutro } from '../../model/cards'
import { I18nProvider } from '../../shell/i18n'
import '../../shell/theme.css'
import { ExportPopover } from './export-popover'

test.each([
  ['mp4', 900, 'Open Intro Studio'],
  ['mp4', 400, 'Open Intro Studio'],
  ['gif', 900, 'Intro and outro are left out of a GIF.'],
  ['gif', 250, 'Intro and outro are left out of a GIF.'],
] as const)('the last setting of a %s can be seen above the export button, in a window %d px high', async (exportFormat, height, last) => {
  await page.viewport(800, height)
  const introOutro = normalizeIntroOutro({ intro: { enabled: true, text: { brandName: 'Acme' } } })
  // Holds just what the settings stage reads, hence the cast through unknown; a newly read prop
  // must be added here.
  const props = {
    run: { store: createStore(() => ({ stage: 'settings', isOpen: true })) },
    settings: { exportFormat, introOutro },
    nvidiaCuda: { nvidiaCudaExportAvailable: false },
    frameSize: null,
  } as unknown as ComponentProps<typeof ExportPopover>
  pageRoot().render(<I18nProvider><ExportPopover {...props} /></I18nProvider>)
  const panel = page.getByRole('dialog')
  const button = panel.getByRole('button', { name: /^Export/ })
  await expect.element(button).toBeVisible()

  // The button's direct parent is taken for the sticky footer, so a wrapper around the button
  // would break the measurements.
  const footer = button.element().parentElement!
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom
  // Scrolled to the very end, the last setting must stop where the footer starts.
  panel.element().scrollTop = panel.element().scrollHeight
  expect(bottomOf(panel.getByText(last).element())).toBeLessThanOrEqual(footer.getBoundingClientRect().top)
  // Nor does anything show through below it.
  panel.element().scrollTop = 0
  // Probes a point 5 px above the panel's lower edge, in the footer's padding.
  expect(document.elementFromPoint(footer.getBoundingClientRect().left + 20, bottomOf(panel.element()) - 5)).toBe(footer)
})

test.each(['saving', 'saving-again'])('a film on its way to a slow disk is no longer asked about: %s', async (stage) => {
  // The error stays set on purpose: it must not show. For 'saving-again' it is isPlaced that
  // brings up the progress.
  const state = { stage, isOpen: true, isPlaced: true, progress: { phase: 'saving' }, choice: null, error: 'Save dialog canceled.' }
  const props = { run: { store: createStore(() => state) } } as unknown as ComponentProps<typeof ExportPopover>
  pageRoot().render(<I18nProvider><ExportPopover {...props} /></I18nProvider>)
  await expect.element(page.getByRole('dialog').getByRole('status')).toHaveTextContent('Saving your file...')
  expect(page.getByText('Save dialog canceled.').query()).toBeNull()
})
