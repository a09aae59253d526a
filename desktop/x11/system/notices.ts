/*
 * Sends notices to the desktop's notification service and leads its signals back to the handlers
 * of the notice they belong to. The id from the Notify reply links the two: `show` stores the
 * notice under it, and the signal listeners look it up until the notice closes. Failures here end
 * in null, so callers need no error handling.
 */
import { Variant } from 'dbus-next'
import type { Notice, Release } from '../../desktop'
import type { BusTarget, SessionBus } from './session-bus'

const SERVICE: BusTarget = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

/** The desktop's notices, with the clicks that come back for them. */
export class Notices {
  /**
   * Holds only notices with a handler. Signals also come for other programs' notices; their ids
   * find nothing here.
   */
  private readonly shown = new Map<number, Notice>()
  private listening: Promise<unknown> | null = null

  constructor(private readonly bus: SessionBus, private readonly name: string) {}

  async show(notice: Notice): Promise<Release | null> {
    const { title, body, icon, onClick, onClose } = notice
    try {
      if (!await this.bus.has(SERVICE.service)) return null
      // Listens before sending, so that a quick click is not missed. Sharing one promise keeps
      // simultaneous calls from registering the listeners twice.
      if (onClick || onClose) await (this.listening ??= this.listen())
      const [id] = await this.bus.call(SERVICE, 'Notify', {
        signature: 'susssasa{sv}i',
        body: [
          this.name, 0, icon ?? '', title, escapeMarkup(body),
          onClick ? ['default', ''] : [],
          icon ? { 'image-path': new Variant('s', icon) } : {},
          -1,
        ],
      })
      if (onClick || onClose) this.shown.set(id as number, notice)
      return () => void this.bus.call(SERVICE, 'CloseNotification', { signature: 'u', body: [id] }).catch(() => {})
    } catch {
      return null
    }
  }

  private async listen(): Promise<void> {
    await this.bus.onSignal(SERVICE, 'ActionInvoked', ([id]) => this.shown.get(id as number)?.onClick?.())
    await this.bus.onSignal(SERVICE, 'NotificationClosed', ([id]) => {
      this.shown.get(id as number)?.onClose?.()
      this.shown.delete(id as number)
    })
  }
}

/** Services read a few HTML marks in the body; a file name may hold them by chance. */
const escapeMarkup = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
