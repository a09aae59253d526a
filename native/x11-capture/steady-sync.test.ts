/*
 * Moves the clock by hand past the interval of `steadySync`, lets the sync fail, and checks
 * whether the next call throws.
 */
import type { FileHandle } from 'node:fs/promises'
import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { steadySync } from './steady-sync'

test.each([
  { name: 'a network drive that cannot be asked to write at once ends no take', code: 'ENOTSUP', ends: false },
  { name: 'a disk that has gone ends it', code: 'EIO', ends: true },
])('$name', async ({ code, ends }) => {
  const now = vi.spyOn(performance, 'now').mockReturnValue(0)
  const sync = steadySync({ datasync: () => Promise.reject(Object.assign(new Error(code), { code })) } as unknown as FileHandle)
  now.mockReturnValue(5000)
  sync()
  // The rejection is handled in promise callbacks, which have run by then; the failure shows only
  // in the next call.
  await setImmediate()
  if (ends) expect(sync).toThrow(code)
  else expect(sync).not.toThrow()
  now.mockRestore()
})
