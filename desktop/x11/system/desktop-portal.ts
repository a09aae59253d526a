// The desktop's own dialogs, which answer with a signal once the user has.

import { Variant } from 'dbus-next'
import type { BusTarget, SessionBus } from './session-bus'

export const portalTarget = (name: string): BusTarget => ({
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: `org.freedesktop.portal.${name}`,
})

/** Null where the desktop has none of this kind; a portal may run without anybody behind it. */
export async function portalNumber(bus: SessionBus, portal: BusTarget, property: string, timeLimitMs?: number): Promise<number | null> {
  if (!await bus.has(portal.service)) return null
  try {
    const [answer] = await bus.call({ ...portal, interface: 'org.freedesktop.DBus.Properties' }, 'Get', {
      signature: 'ss', body: [portal.interface, property], timeLimitMs,
    })
    return (answer as Variant<number>).value
  } catch {
    return null
  }
}

/** The name by which a dialog knows the window that asks. */
export const parentName = (systemId: number | null | undefined) => systemId ? `x11:${systemId.toString(16)}` : ''

interface PortalQuestion {
  member: string
  /** Of everything before the options. */
  signature: string
  body: unknown[]
  options: Record<string, Variant>
  /** Closes the dialog, as if it was dismissed. */
  signal: AbortSignal
}

let requests = 0

/** Null when the user has dismissed it. */
export async function askPortal(
  bus: SessionBus, portal: BusTarget, { member, signature, body, options, signal }: PortalQuestion,
): Promise<Record<string, unknown> | null> {
  const connection = await bus.connect()
  const token = `dialog_${process.pid}_${++requests}`
  const sender = String((connection as unknown as { name: string } | null)?.name).slice(1).replaceAll('.', '_')
  const handle = `/org/freedesktop/portal/desktop/request/${sender}/${token}`
  let settle: (answer: Record<string, unknown> | null) => void
  const answer = new Promise<Record<string, unknown> | null>((resolve) => { settle = resolve })
  // Listening first: a quick answer may come before the call returns.
  const release = await bus.onSignal({ interface: 'org.freedesktop.portal.Request', path: handle }, 'Response', ([code, results]) =>
    settle(code === 0 ? Object.fromEntries(Object.entries(results as Record<string, Variant>).map(([name, { value }]) => [name, value])) : null))
  const stop = () => {
    bus.call({ ...portal, path: handle, interface: 'org.freedesktop.portal.Request' }, 'Close').catch(() => {})
    settle(null)
  }
  signal.addEventListener('abort', stop)
  try {
    if (signal.aborted) return null
    await bus.call(portal, member, { signature: `${signature}a{sv}`, body: [...body, { handle_token: new Variant('s', token), ...options }] })
    // A cancel that came before there was a dialog has closed none.
    if (signal.aborted) stop()
    return await answer
  } finally {
    signal.removeEventListener('abort', stop)
    release()
  }
}
