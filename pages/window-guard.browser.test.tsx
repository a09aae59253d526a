/*
 * Lets a view fail in a browser and follows the way out that the guard offers an editor window.
 * The host's API is faked, so its call can be counted.
 */
import { useEffect } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { WindowGuard } from './window-guard'

function FailsSoon(): null {
  // An effect fails after the first render is committed, so the guard has to replace a view
  // already mounted.
  useEffect(() => {
    throw new Error('The view has failed')
  }, [])
  return null
}

test('a window whose view fails says so and leads on, instead of staying blank', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  document.documentElement.dataset.windowType = 'editor'
  // Must return a promise, as the button's handler calls catch on the result.
  const openHome = vi.fn(async () => ({ ok: true }))
  Object.assign(window, { appApi: { openHome } })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  root.render(<WindowGuard><FailsSoon /></WindowGuard>)

  await expect.element(page.getByRole('alert')).toHaveTextContent('Something went wrong')
  await expect.element(page.getByRole('button', { name: 'Reload' })).toBeVisible()
  await page.getByRole('button', { name: 'Back to Home' }).click()
  expect(openHome).toHaveBeenCalledOnce()
  root.unmount()
})
