import type { DesktopWindow, Point, Theme } from '../../desktop'

export interface DocumentOptions {
  /** The window takes the size of its body: how long a text is, only its fonts know. */
  html: string
  title: string
  /** Waits for the answer: takes no clicks and keys while the document is open. */
  parent?: DesktopWindow | null
  /** A menu beside the pointer, which is here in physical pixels: no frame, not in the taskbar, closed when it loses the keyboard. */
  popupAt?: Point
}

export interface OpenDocument {
  /** What the page gave to `window.answer(text)`, or null when it was closed without. */
  answer: Promise<string | null>
  close(): void
  readonly systemId: number | null
}

/** Small windows that show a document of the desktop's own, without any reach to the host. */
export interface DocumentWindows {
  openDocument(options: DocumentOptions): Promise<OpenDocument>
}

export interface SystemOptions {
  /** The application's name, as users read it. */
  name: string
  /** PNG file. */
  icon?: string
  theme?: () => Theme
  userDataDir: string
  /** The X display's name. Default: that of the environment. */
  display?: string
  /** There other programs' windows stand beside ours, without the keyboard. Only the desktop's own dialogs come over them. */
  isWayland?: boolean
  /** Without it, message boxes are those of a system program. */
  documents?: DocumentWindows
}

/** The environment for programs that open windows: the desktop's screen may be one that it started itself. */
export function programEnvironment({ display }: SystemOptions): NodeJS.ProcessEnv {
  return display ? { ...process.env, DISPLAY: display } : process.env
}
