/*
 * Gathers the desktop's services into one object for the application: links and files, clipboard,
 * notices, encryption, trays and staying awake. They share one session bus and one environment for
 * started programs. Trays and wake locks are also recorded in sets, because they last beyond the
 * call that made them and `stop` has to end them.
 */
import { statSync } from 'node:fs'
import { dirname, isAbsolute } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { DesktopSystem } from '../../desktop'
import { keepAwake } from './awake'
import { isOwnConnection } from './connection-user'
import { programEnvironment, type SystemOptions } from './system-options'
import { registerLinkScheme } from './link-scheme'
import { Notices } from './notices'
import { launchProgram } from '../../run-program'
import { shareScreen } from './screen-portal'
import { SecretText } from './secret-text'
import type { SessionBus } from './session-bus'
import { createTray, type XTray } from './tray'

/** One that is started for it first. Given up earlier, it would show the file beside a second window. */
const FILE_MANAGER_START_MS = 25_000

export function createServices(options: SystemOptions, bus: SessionBus): { system: DesktopSystem; stop(): Promise<void> } {
  const notices = new Notices(bus, options.name)
  const secrets = new SecretText(bus, options.name, options.userDataDir)
  const trays = new Set<XTray>()
  const inhibitions = new Set<() => void>()
  const env = programEnvironment(options)

  /** @param wanted what the user wants to see there */
  async function open(path: string, wanted = path): Promise<void> {
    // Checked outside the catch, so that a missing file is reported as such and not as a missing
    // file manager.
    requirePath(path)
    await launchProgram('xdg-open', [path], { env }).catch((cause) => {
      throw new Error(`It is here: ${wanted}. No program on this desktop could show it. Install a file manager, such as Thunar, and try again.`, { cause })
    })
  }

  const system: DesktopSystem = {
    shareScreen,
    // It stays in the background and answers pastes, also after the application has gone.
    writeClipboardText: (text) => launchProgram('xclip', ['-selection', 'clipboard', '-in'], { input: text, env }),

    async openUrl(url) {
      const { protocol, href } = new URL(url)
      // The opener would hand other schemes, such as file:, to whatever local program is
      // registered for them.
      if (protocol !== 'http:' && protocol !== 'https:') throw new Error(`Blocked non-HTTP URL: ${protocol}`)
      await launchProgram('xdg-open', [href], { env })
    },

    openPath: (path) => open(path),

    async revealFile(path) {
      // Stands before the try: a path that does not exist must fail here instead of falling back
      // to its folder.
      requirePath(path)
      try {
        await bus.call(
          { service: 'org.freedesktop.FileManager1', path: '/org/freedesktop/FileManager1', interface: 'org.freedesktop.FileManager1' },
          'ShowItems', { signature: 'ass', body: [[pathToFileURL(path).href], ''], timeLimitMs: FILE_MANAGER_START_MS },
        )
      } catch {
        // The folder is the next best thing without a file manager on the bus. The second argument
        // keeps the file itself in the error message.
        await open(dirname(path), path)
      }
    },

    notify: (notice) => notices.show(notice),
    registerLinkScheme: (scheme, command, { isInMenu = false } = {}) => registerLinkScheme(scheme, command, { ...options, isInMenu }),

    keepAwake(reason) {
      const release = keepAwake(bus, options.name, reason)
      inhibitions.add(release)
      // Taken out of the set first, so that `stop` does not release it a second time.
      return () => {
        inhibitions.delete(release)
        release()
      }
    },

    encrypt: (text) => secrets.encrypt(text),
    decrypt: (data) => secrets.decrypt(data),

    async createTray(icon) {
      const tray = createTray(icon, options, bus)
      trays.add(tray)
      return tray
    },
    // Having created a tray is not enough; one counts only while it reports that it is shown.
    hasTray: () => [...trays].some((tray) => tray.isShown()),
    isOwnConnection,
  }

  return {
    system,
    // The bus is left open, since it was handed in and belongs to the caller.
    async stop() {
      for (const tray of trays) tray.remove()
      for (const release of inhibitions) release()
    },
  }
}

/** Programs would take anything else for an option, an address or a place of their own. */
function requirePath(path: string): void {
  if (!isAbsolute(path)) throw new Error(`Not a full path: ${path}`)
  statSync(path)
}
