import { Variant } from 'dbus-next'
import type { DesktopSystem } from '../../desktop'
import type { BusTarget, SessionBus } from './session-bus'

type Notice = Parameters<DesktopSystem['notify']>[0]

const SERVICE: BusTarget = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** The desktop's notices, with the clicks that come back for them. */
export class Notices {
  private readonly clicks = new Map<number, () => void>()
  private listening: Promise<unknown> | null = null

  constructor(private readonly bus: SessionBus, private readonly name: string) {}

  async show({ title, body, icon, onClick }: Notice): Promise<boolean> {
    try {
      if (!await this.bus.has(SERVICE.service)) return false
      if (onClick) await (this.listening ??= this.listen())
      const [id] = await this.bus.call(SERVICE, 'Notify', {
        signature: 'susssasa{sv}i',
        body: [
          this.name, 0, icon ?? '', title, escapeMarkup(body),
          onClick ? ['default', ''] : [],
          icon ? { 'image-path': new Variant('s', icon) } : {},
          -1,
        ],
      })
      if (onClick) this.clicks.set(id as number, onClick)
      return true
    } catch {
      return false
    }
  }

  private async listen(): Promise<void> {
    await this.bus.onSignal(SERVICE, 'ActionInvoked', ([id]) => this.clicks.get(id as number)?.())
    await this.bus.onSignal(SERVICE, 'NotificationClosed', ([id]) => this.clicks.delete(id as number))
  }
}

/** Services read a few HTML marks in the body; a file name may hold them by chance. */
const escapeMarkup = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
