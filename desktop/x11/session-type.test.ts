/*
 * Pairs of environment and expected answer: a session type of wayland or x11 decides alone,
 * whatever its case or surrounding spaces, and WAYLAND_DISPLAY counts only without one.
 */
import { expect, test } from 'vitest'
import { isWaylandSession } from './session-type'

test.each<[NodeJS.ProcessEnv, boolean]>([
  [{ XDG_SESSION_TYPE: ' Wayland ' }, true],
  [{ WAYLAND_DISPLAY: 'wayland-0' }, true],
  [{ XDG_SESSION_TYPE: 'tty', WAYLAND_DISPLAY: 'wayland-0' }, true],
  // Left over from another session.
  [{ XDG_SESSION_TYPE: 'x11', WAYLAND_DISPLAY: 'wayland-0' }, false],
  [{ DISPLAY: ':0' }, false],
])('a session with %o is one of Wayland: %s', (environment, isWayland) => {
  expect(isWaylandSession(environment)).toBe(isWayland)
})
