/*
 * Asks desktop services on the session bus to hold off sleep and screen blanking. A table gives
 * each service's address, argument signature and releasing method, so one loop can treat them
 * alike. The loop runs in the background and the caller gets its release function at once. Each
 * cookie that a service hands out stays in a closure that later gives it back.
 */
import type { Release } from '../../desktop'
import type { BusTarget, SessionBus } from './session-bus'

interface Inhibitor {
  target: BusTarget
  signature: string
  body: (name: string, reason: string) => unknown[]
  release: string
}

const simple = (service: string, path: string): Inhibitor => ({
  target: { service, path, interface: service },
  signature: 'ss',
  body: (name, reason) => [name, reason],
  release: 'UnInhibit',
})

const INHIBITORS: Inhibitor[] = [
  {
    target: { service: 'org.gnome.SessionManager', path: '/org/gnome/SessionManager', interface: 'org.gnome.SessionManager' },
    signature: 'susu',
    // 4 keeps the machine from sleeping, 8 from counting as idle.
    body: (name, reason) => [name, 0, reason, 4 | 8],
    release: 'Uninhibit',
  },
  simple('org.freedesktop.ScreenSaver', '/org/freedesktop/ScreenSaver'),
  simple('org.freedesktop.PowerManagement.Inhibit', '/org/freedesktop/PowerManagement/Inhibit'),
]

/** Asks each service that knows of sleep or blank screens. Without any, nothing happens. */
export function keepAwake(bus: SessionBus, name: string, reason: string): Release {
  const held = INHIBITORS.map(async ({ target, signature, body, release }) => {
    try {
      if (!await bus.has(target.service)) return null
      const [cookie] = await bus.call(target, 'Inhibit', { signature, body: body(name, reason) })
      return () => bus.call(target, release, { signature: 'u', body: [cookie] }).catch(() => {})
    } catch {
      return null
    }
  })
  let released = false
  return () => {
    if (released) return
    released = true
    // A release that comes before a service has answered waits for its cookie, so that no
    // inhibition is left held. Services that were absent or refused gave null and are passed over.
    for (const inhibition of held) inhibition.then((release) => release?.())
  }
}
