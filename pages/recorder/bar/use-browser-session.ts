import { useEffect, useRef } from 'react'
import type { TakePhase } from '../take/recorder-phase'

/** The browser's steps are captured beside the screen, from Record until the take ends or comes to nothing. */
export function useBrowserSession(phase: TakePhase): void {
  const session = useRef<Promise<string | null> | null>(null)
  const running = phase !== 'idle' && phase !== 'storing' && phase !== 'recovering' && phase !== 'discarding'

  useEffect(() => {
    const host = window.wrenlow
    if (!host) return
    if (running) {
      session.current ??= host.recordingStart().catch(() => null)
    } else if (session.current) {
      void session.current.then((id) => (id ? host.recordingStop(id, {}) : undefined)).catch(() => {})
      session.current = null
    }
  }, [running])
}
