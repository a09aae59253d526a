/*
 * Follows the recorder's phases and keeps one host session beside each take: opened at the first
 * phase that is not over, closed at the next one that is. The session is held as a promise, so
 * both steps can be taken without waiting for the host.
 */
import { useEffect } from 'react'
import { pageObjects } from '../../shell/page-objects'
import { isFinishing, type TakePhase } from '../take/recorder-phase'
import type { ScreenRecorder } from '../take/screen-recorder'

const isOver = (phase: TakePhase) => phase === 'idle' || phase === 'discarding' || isFinishing(phase)

/** The browser's steps are captured beside the screen, from Record until the take ends or comes to nothing. */
export function useBrowserSession(recorder: ScreenRecorder | null): void {
  useEffect(() => {
    const host = pageObjects.wrenlow
    if (!recorder || !host) return
    let session: Promise<string | null> | null = null
    return recorder.state.subscribe(({ phase }) => {
      if (!isOver(phase)) {
        session ??= host.recordingStart().catch(() => null)
      } else if (session) {
        const meta = isFinishing(phase) ? {} : { discarded: true as const }
        // Stopping waits for the start to answer, so a take that ends at once is still stopped by
        // its id; after a failed start the id is null and there is nothing to stop.
        void session.then((id) => (id ? host.recordingStop(id, meta) : undefined)).catch(() => {})
        session = null
      }
    })
  }, [recorder])
}
