/** Whether the X display is only a guest of a Wayland desktop, which shows programs neither its screens nor its pointer. */
export function isWaylandSession(environment: NodeJS.ProcessEnv = process.env): boolean {
  const session = environment.XDG_SESSION_TYPE?.trim().toLowerCase()
  return session === 'wayland' || (session !== 'x11' && Boolean(environment.WAYLAND_DISPLAY))
}
