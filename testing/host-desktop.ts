// A desktop without windows, for parts of the host by themselves: real secrets, and message boxes that a test answers.

import { SecretText } from '../desktop/x11/system/secret-text'
import type { SessionBus } from '../desktop/x11/system/session-bus'
import type { Desktop, DesktopWindow, MessageBox } from '../desktop/desktop'
import { useChannels } from '../host/bridge'
import { useDesktop } from '../host/running-desktop'

export interface HostDesktop {
  /** Message boxes that were shown, oldest first. */
  boxes: MessageBox[]
  /** Notices beside the user's work. */
  notices: string[]
  openedUrls: string[]
  /** Events that windows were sent: channel and value. */
  sent: [channel: string, value: unknown][]
  /** The button that is pressed in the boxes to come; without one they are dismissed. */
  pressed: string | null
  /** Whether the programs that ask at the host's ports are this user's. */
  isAskedByUser: boolean
  /** Whether the page that asks has closed before its answer. */
  isPageGone: boolean
  /** Asks as a page does. */
  ask<Answer>(channel: string, ...args: unknown[]): Promise<Answer>
}

export function useHostDesktop(userDataDir: string): HostDesktop {
  const handlers = new Map<string, (page: DesktopWindow, ...args: unknown[]) => unknown>()
  const host: HostDesktop = {
    boxes: [], notices: [], openedUrls: [], sent: [], pressed: null, isAskedByUser: true, isPageGone: false,
    ask: async <Answer>(channel: string, ...args: unknown[]) => await handlers.get(channel)!(window, ...args) as Answer,
  }
  const window = {
    isGone: () => host.isPageGone, isMinimized: () => false, isVisible: () => true, raise() {}, focus() {},
    send: (channel: string, value: unknown) => void host.sent.push([channel, value]),
  } as unknown as DesktopWindow
  const secrets = new SecretText({ has: async () => false } as unknown as SessionBus, 'Tavrix', userDataDir)
  const desktop = {
    windows: () => [window],
    dialogs: {
      message: async (box: MessageBox) => {
        host.boxes.push(box)
        return host.pressed === null ? box.cancelButton ?? 0 : box.buttons.indexOf(host.pressed)
      },
    },
    system: {
      isOwnConnection: async () => host.isAskedByUser,
      encrypt: (text: string) => secrets.encrypt(text),
      decrypt: (data: Buffer) => secrets.decrypt(data),
      notify: async ({ body }: { body: string }) => host.notices.push(body) > 0,
      openUrl: async (url: string) => void host.openedUrls.push(url),
    },
  } as unknown as Desktop
  useDesktop(desktop)
  const release = () => {}
  useChannels({
    answer: (channel, handler) => { handlers.set(channel, handler); return release },
    listen: () => release,
    answerSync: () => release,
  })
  return host
}
