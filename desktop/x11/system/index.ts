import type { DesktopSystem, Dialogs } from '../../desktop'
import { createDialogs } from './dialogs'
import { createServices } from './services'
import { SessionBus } from './session-bus'
import type { SystemOptions } from './system-options'

export type { DocumentOptions, DocumentWindows, OpenDocument, SystemOptions } from './system-options'

export interface SystemServices {
  system: DesktopSystem
  dialogs: Dialogs
  /** Lets go of the session bus, trays, open dialogs and the machine's sleep. */
  stop(): Promise<void>
}

/** Starts nothing by itself: the session bus is first asked when somebody needs it. */
export function createSystem(options: SystemOptions): SystemServices {
  const bus = new SessionBus()
  const dialogs = createDialogs(options, bus)
  const services = createServices(options, bus)
  return {
    system: services.system,
    dialogs: dialogs.dialogs,
    async stop() {
      dialogs.stop()
      await services.stop()
      bus.close()
    },
  }
}
