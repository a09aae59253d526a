import { useEffect, useState } from 'react'
import type { RecordedTime } from '../../../bridge/recorded-time'
import { steadyNow } from '../../../bridge/steady-time'

/** Whole seconds of the take, without its pauses. */
export function useElapsedSeconds(clock: RecordedTime | null): number {
  const [elapsed, setElapsed] = useState(0)

  useEffect(() => {
    if (!clock) return
    let timer = 0
    const tick = () => {
      const activeMs = Math.max(0, clock.at(steadyNow()))
      setElapsed(Math.floor(activeMs / 1000))
      // Woken just after the next full second, so that none is skipped.
      timer = window.setTimeout(tick, 1010 - (activeMs % 1000))
    }
    tick()
    return () => clearTimeout(timer)
  }, [clock])

  return clock ? elapsed : 0
}
