import { vi } from 'vitest'

/** Waits for what a test means, however busy the machine is: the limit is there for what hangs, not for what is slow. */
export const eventually = <Value>(check: () => Value | Promise<Value>) => vi.waitFor(check, { timeout: 40_000 })
