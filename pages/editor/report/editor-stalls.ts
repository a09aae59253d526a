// Moments in which the page did not react, with what the user was doing, for bug reports.

import { recordEditorAction } from '../../shell/action-log'
import { describeUiElement } from '../../shell/describe-ui-element'

const STALL_MS = 100
const RECENT_MS = 1000
/** A page that is stuck would else push everything out of the log. */
const WINDOW_MS = 60_000
const MOST_IN_WINDOW = 12

export interface UserActivity {
  kind: 'pointer' | 'key'
  target: string
  /** Page time in ms. */
  at: number
  /** A pointer is still pressed. */
  held: boolean
}

export function describeUserActivity(activity: UserActivity | null, isPlaying: boolean, at: number): string {
  const parts = isPlaying ? ['playing'] : []
  if (activity && (activity.held || at - activity.at <= RECENT_MS)) {
    const deed = activity.held ? 'dragging' : activity.kind === 'key' ? 'pressed' : 'clicked'
    parts.push(`${deed} ${activity.target}`)
  }
  return parts.join(', ') || 'idle'
}

/** Answers how many were left out since the last that was let through, or null for one to leave out. */
export function limitStalls(): (at: number) => number | null {
  let startedAt = -Infinity
  let passed = 0
  let dropped = 0
  return (at) => {
    if (at - startedAt >= WINDOW_MS) {
      startedAt = at
      passed = 0
    }
    if (passed === MOST_IN_WINDOW) {
      dropped += 1
      return null
    }
    passed += 1
    const before = dropped
    dropped = 0
    return before
  }
}

/** Logs long tasks from now on. Answers how to stop. */
export function observeEditorStalls(isPlaying: () => boolean): () => void {
  if (!globalThis.PerformanceObserver?.supportedEntryTypes.includes('longtask')) return () => {}
  let activity: UserActivity | null = null
  const letThrough = limitStalls()
  const log = ({ startTime, duration }: PerformanceEntry) => {
    const notLogged = duration < STALL_MS ? null : letThrough(startTime)
    if (notLogged === null) return
    recordEditorAction('stall', {
      ms: Math.round(duration), while: describeUserActivity(activity, isPlaying(), startTime), ...(notLogged > 0 && { notLogged }),
    })
  }
  const observer = new PerformanceObserver((list) => list.getEntries().forEach(log))
  observer.observe({ type: 'longtask' })

  const heard = new AbortController()
  const options = { capture: true, passive: true, signal: heard.signal }
  addEventListener('pointerdown', ({ target }) => {
    activity = { kind: 'pointer', target: describeUiElement(target as Element), at: performance.now(), held: true }
  }, options)
  for (const end of ['pointerup', 'pointercancel'] as const) {
    addEventListener(end, () => {
      if (activity?.kind === 'pointer') activity.held = false
    }, options)
  }
  addEventListener('keydown', ({ key }) => {
    // What is typed is nobody's business.
    const name = [...key].length === 1 ? 'a key' : key
    activity = { kind: 'key', target: `${name} on ${describeUiElement(document.activeElement)}`, at: performance.now(), held: false }
  }, options)
  return () => {
    heard.abort()
    observer.disconnect()
  }
}
