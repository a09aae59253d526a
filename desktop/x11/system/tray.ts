import type { Tray } from '../../desktop'
import type { SystemOptions } from './system-options'
import type { SessionBus } from './session-bus'
import { StatusItem } from './status-item'
import { showPopupMenu } from './popup-menu'
import type { TrayContent, TrayEvents } from './tray-content'
import { TrayWindow } from './tray-window'

export interface XTray extends Tray {
  isShown(): boolean
}

/**
 * An icon in the panel, by the session bus where a panel listens there, else as a small window that the older kind of
 * tray takes in. Both may come and go with their panels. Where there is neither, the icon simply isn't there.
 */
export function createTray(icon: string, options: SystemOptions, bus: SessionBus): XTray {
  let content: TrayContent = { icon, tooltip: options.name, menu: [] }
  const listeners = new Set<() => void>()
  let isItemShown = false
  const events: TrayEvents = {
    click: () => { for (const listener of listeners) listener() },
    menu: (at) => void showPopupMenu(content.menu, at, options),
  }
  const window = new TrayWindow(options.display ?? process.env.DISPLAY, options.name, events)
  const item = new StatusItem(bus, options.name.toLowerCase(), events, (shown) => {
    isItemShown = shown
    window.setWanted(!shown)
  })

  function change(part: Partial<TrayContent>): void {
    content = { ...content, ...part }
    item.update(content)
    window.update(content)
  }

  change({})
  item.start().catch(() => {}).finally(() => window.start()).catch(() => {})

  return {
    isShown: () => isItemShown || window.isDocked,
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
