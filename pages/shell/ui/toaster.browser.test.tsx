/*
 * Checks in a real browser how toasts get along with what else is on the page. One test samples,
 * picture by picture, what lies at the middle of a button while a toast comes and goes; the other
 * closes a toast beside an open dialog or panel and looks whether that has stayed open with its
 * text.
 */
import { Dialog, Popover } from 'radix-ui'
import { toast } from 'sonner'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { pageRoot } from '../../../testing/page-root'
import { ThemeProvider } from '../theme'
import '../theme.css'
import { DialogContent, DialogTitle } from './dialog'
import { PopoverContent } from './popover'
import { Toaster } from './toaster'

const nextPicture = () => new Promise(requestAnimationFrame)

test.each([{ expand: true }, { expand: false }])('a toast never lies over the button beside it, neither as it comes nor as it goes: %o', async ({ expand }) => {
  // The button is 56 px high and the toasts keep 62 px from the bottom, which leaves 6 px between
  // them. `mobileOffset` says the same for narrow windows.
  pageRoot().render(
    <ThemeProvider>
      <button className="fixed bottom-0 left-0 h-14 w-full">Stop</button>
      <Toaster expand={expand} position="bottom-center" offset={{ bottom: 62 }} mobileOffset={{ bottom: 62 }} />
    </ThemeProvider>,
  )
  const button = page.getByRole('button', { name: 'Stop' })
  await expect.element(button).toBeVisible()
  // Measured once, as the button is fixed in its place.
  const { left, width, top, height } = button.element().getBoundingClientRect()
  const id = toast.info('Falling back', { duration: Infinity })
  const seen = { button: 0, others: 0 }
  const shows = () => document.querySelector('[data-sonner-toast]') !== null
  while (!shows()) await nextPicture()
  // Dismissed by a timer while the loop below is already sampling, so that arrival, rest and
  // departure are all seen. With an endless duration nothing else ends the toast.
  setTimeout(() => toast.dismiss(id), 500)
  while (shows()) {
    seen[document.elementFromPoint(left + width / 2, top + height / 2) === button.element() ? 'button' : 'others']++
    await nextPicture()
  }
  // Without this, a loop that never ran would pass the next check with a count of 0.
  expect(seen.button).toBeGreaterThan(0)
  expect(seen.others).toBe(0)
})

test.each([
  {
    what: 'a dialog',
    open: <Dialog.Root defaultOpen><DialogContent aria-describedby={undefined}><DialogTitle>Open</DialogTitle><input aria-label="Name" /></DialogContent></Dialog.Root>,
  },
  { what: 'a panel', open: <Popover.Root defaultOpen><Popover.Trigger>Panel</Popover.Trigger><PopoverContent><input aria-label="Name" /></PopoverContent></Popover.Root> },
])('a toast is put away while $what is open, and what was typed there stays', async ({ open }) => {
  // The toasts are drawn outside the open element, so a click on one counts as a click outside,
  // which by default closes a Radix dialog or popover.
  pageRoot().render(<ThemeProvider>{open}<Toaster position="bottom-right" /></ThemeProvider>)
  const field = page.getByRole('textbox', { name: 'Name' })
  await field.fill('Offer')
  toast.error('Refused', { duration: Infinity })
  await page.getByRole('button', { name: 'Close toast' }).click()
  await expect.element(page.getByText('Refused')).not.toBeInTheDocument()
  await expect.element(field).toHaveValue('Offer')
})
