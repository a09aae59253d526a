/*
 * Checks the durations and close buttons that importing `./toaster` gives to sonner's `toast`
 * methods. No list is drawn: the toasts are read back from sonner's own store.
 */
import { toast, type ExternalToast } from 'sonner'
import { expect, test } from 'vitest'
import './toaster'

const button = { action: { label: 'Show in Folder', onClick() {} } }

// Each row holds a name, the call, and the expected duration and close button. Undefined in the
// last row means that the options went through untouched.
test.each([
  ['an error', () => toast.error('Failed'), 10_000, true],
  ['one that has its own time', () => toast.error('Failed', { duration: 20_000 }), 20_000, true],
  ['a notice with a button', () => toast.success('Saved', button), 10_000, true],
  ['one that waits for its button', () => toast.warning('Read this', { ...button, dismissible: false }), 10_000, false],
  ['any other notice', () => toast.success('Added'), undefined, undefined],
])('%s stays until it can have been read, and can be put away', (_name, raise, duration, closeButton) => {
  const id = raise()
  const raised = toast.getToasts().find((each) => each.id === id) as ExternalToast
  expect([raised.duration, raised.closeButton]).toEqual([duration, closeButton])
})
