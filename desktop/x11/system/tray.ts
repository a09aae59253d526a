import type { Point, Tray } from '../../desktop'
import type { SystemOptions } from './system-options'
import type { SessionBus } from './session-bus'
import { StatusItem } from './status-item'
import { popupMenuDocument } from './popup-menu'
import type { TrayContent, TrayEvents } from './tray-content'
import { TrayWindow } from './tray-window'

/**
 * An icon in the panel, by the session bus where a panel listens there, else as a small window that the older kind of
 * tray takes in. Both may come and go with their panels. Where there is neither, the icon simply isn't there.
 */
export function createTray(icon: string, options: SystemOptions, bus: SessionBus): Tray {
  let content: TrayContent = { icon, tooltip: options.name, menu: [] }
  const listeners = new Set<() => void>()
  const events: TrayEvents = {
    click: () => { for (const listener of listeners) listener() },
    menu: (at) => void showMenu(at),
  }
  const window = new TrayWindow(options.display ?? process.env.DISPLAY, options.name, events)
  const item = new StatusItem(bus, options.name.toLowerCase(), events, (shown) => window.setWanted(!shown))

  async function showMenu(at: Point): Promise<void> {
    const entries = content.menu
    if (entries.length === 0 || !options.documents) return
    const popup = await options.documents.openDocument({
      html: popupMenuDocument(entries, options.theme?.() ?? 'system'),
      title: options.name,
      popupAt: at,
    })
    const answer = await popup.answer
    const entry = answer ? entries[Number(answer)] : undefined
    if (entry && entry !== 'separator') entry.run()
  }

  function change(part: Partial<TrayContent>): void {
    content = { ...content, ...part }
    item.update(content)
    window.update(content)
  }

  change({})
  item.start().catch(() => {}).finally(() => window.start()).catch(() => {})

  return {
    setIcon: (path) => change({ icon: path }),
    setTooltip: (text) => change({ tooltip: text }),
    setMenu: (entries) => change({ menu: entries }),
    onClick(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    remove() {
      item.remove()
      window.remove()
    },
  }
}
