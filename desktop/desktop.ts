// What the application needs of a desktop. Everything that knows the page engine, the window system or a system
// program stands behind these interfaces; another desktop is another folder that meets them.

import type { Server } from 'node:http'
import type { Socket } from 'node:net'

export interface Point { x: number; y: number }
export interface Size { width: number; height: number }
/** In logical pixels, from the top left of the whole desktop. */
export interface Rectangle extends Point, Size {}

/** Lets go of what a subscription or a registration holds. Calling it twice is harmless. */
export type Release = () => void

export interface Display {
  id: string
  name: string
  bounds: Rectangle
  /** In the window system's own pixels, by which it is recorded; `bounds` is rounded. Points on macOS. */
  physicalBounds: Rectangle
  /** `bounds` without panels and docks. */
  workArea: Rectangle
  /** Physical pixels for each logical one. */
  scaleFactor: number
  primary: boolean
}

export interface Displays {
  all(): Display[]
  primary(): Display
  /** The display that shows most of the rectangle. */
  matching(area: Rectangle): Display
  onChange(listener: (change: 'added' | 'removed' | 'metrics') => void): Release
}

export interface WindowOptions {
  /** The page; it must come from the page server that the desktop was given. */
  url: string
  title: string
  /** Then `title` stands only until the page has a title of its own. */
  namedByPage?: boolean
  bounds: Partial<Rectangle> & Size
  minimumSize?: Size
  maximumSize?: Size
  /** Drawn by the system; without it the page draws its own edge. Default true. */
  frame?: boolean
  resizable?: boolean
  alwaysOnTop?: boolean
  inTaskbar?: boolean
  /** Whether showing or clicking the window may take the keyboard. Default true. */
  focusable?: boolean
  onAllWorkspaces?: boolean
  /** Nothing is painted outside the outline that the page reports (see `setOutline`). */
  transparent?: boolean
  background?: string
  /** PNG file. */
  icon?: string
}

/** A rectangle with rounded corners, relative to the window's top left. */
export interface OutlineShape extends Rectangle { radius: number }

export interface WindowEvents {
  /** The page has painted for the first time. */
  'ready-to-show': []
  'loaded': []
  'load-failed': [reason: string]
  /** The page's process has gone. */
  'crashed': [reason: string]
  /** The window has gone, however it came to that. */
  'closed': []
  'focus': []
  'blur': []
  'moved': []
  'resized': []
  'minimized': []
  'restored': []
  'full-screen': [full: boolean]
}

export type KeyModifier = 'shift' | 'control' | 'alt' | 'meta'

/**
 * A hand inside one window's page, in the page's own pixels. The user's pointer and keyboard are not touched. Each action
 * settles when the page has taken it, or when the window closes over it.
 */
export interface WindowInput {
  movePointer(at: Point): Promise<void>
  /** Quick clicks one after the other; the page is told which one each is. */
  click(at: Point, options?: { button?: 'left' | 'right'; times?: number }): Promise<void>
  /** A key as pages name it: "a", "Enter", "ArrowUp". Rejects for names that no keyboard has. */
  pressKey(key: string, modifiers?: KeyModifier[]): Promise<void>
  insertText(text: string): Promise<void>
}

export interface DesktopWindow {
  readonly id: number
  readonly title: string
  /** The window's number in the window system, or null before the window exists there. Capture lists leave these out. */
  readonly systemId: number | null
  readonly url: string
  isGone(): boolean
  isLoading(): boolean
  /** Settles at once when the page has loaded already; rejects when the window goes away first. */
  whenLoaded(): Promise<void>

  show(options?: { focus?: boolean }): void
  hide(): void
  focus(): void
  raise(): void
  minimize(): void
  restore(): void
  maximize(): void
  setFullScreen(full: boolean): void
  isVisible(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean

  bounds(): Rectangle
  setBounds(bounds: Partial<Rectangle>): void
  /** A window that has the keyboard when it may no longer take it gives it back to the program that had it before, where that is known. */
  setFocusable(focusable: boolean): void
  setInTaskbar(inTaskbar: boolean): void
  /** A window that is always on top would lie over the file dialog that it has opened. */
  setUnderDialog(isUnder: boolean): void
  /** Cuts the window to these shapes; clicks outside them reach the window below. Null: the whole window. */
  setOutline(shapes: OutlineShape[] | null): void
  /** Lets all clicks through, where the system can; see `Desktop.abilities`. */
  setIgnoreMouse(ignore: boolean): void
  /** Keeps the window out of screen recordings, where the system can. */
  setHiddenFromCapture(hidden: boolean): void

  /** Asked on each attempt to close the window, by anybody; answering false keeps it. One guard a window. */
  guardClose(guard: () => boolean | Promise<boolean>): void
  /** Asks the guard, then closes. */
  close(): void
  /** Closes at once, without asking. The page still puts down what it holds, unless it hangs. */
  destroy(options?: { hangs?: boolean }): void

  /** Loads the page once more. */
  reload(): void
  /** Sends an event to the window's page. Kept until the page's script is there. */
  send(channel: string, ...values: unknown[]): void
  /** The window's picture as PNG, made smaller when it is wider than asked for. */
  capture(options?: { widest?: number }): Promise<Buffer>
  readonly input: WindowInput
  /** The message box that must be answered before this window takes clicks and keys. */
  readonly heldBy: DesktopWindow | null
  /** Runs code in the page as if the user had just acted. Rejects with the page's own error. */
  evaluate(code: string): Promise<unknown>
  /** Settles as soon as the page gets round to it. One that its own code holds up for good never does. */
  whenResponsive(): Promise<void>
  on<Name extends keyof WindowEvents>(event: Name, listener: (...values: WindowEvents[Name]) => void): Release
}

/** The host's side of the channels to its pages. Only pages that the desktop opened can reach them. */
export interface PageChannels {
  /** The answer, or the rejection, goes back to the page. Registering a channel twice is an error. */
  answer(channel: string, handler: (page: DesktopWindow, ...args: unknown[]) => unknown): Release
  /** One-way messages. */
  listen(channel: string, listener: (page: DesktopWindow, ...args: unknown[]) => void): Release
  /** The page waits; the answer must be there when the handler returns. */
  answerSync(channel: string, handler: (page: DesktopWindow, ...args: unknown[]) => unknown): Release
}

export interface MessageBox {
  /** The window that waits for the answer. */
  parent?: DesktopWindow | null
  kind?: 'none' | 'info' | 'warning' | 'error' | 'question'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  defaultButton?: number
  /** The answer when the box is dismissed. */
  cancelButton?: number
}

export interface FileFilter { name: string; extensions: string[] }

export interface OpenDialog {
  parent?: DesktopWindow | null
  title?: string
  folder?: string
  filters?: FileFilter[]
  pick: 'file' | 'files' | 'folder'
}

export interface SaveDialog {
  parent?: DesktopWindow | null
  title?: string
  /** Full path: the folder to start in and the suggested name. */
  path?: string
  filters?: FileFilter[]
  /** Closes the dialog, as if it was dismissed. */
  signal?: AbortSignal
}

export interface Dialogs {
  /** The pressed button's place in the list. */
  message(box: MessageBox): Promise<number>
  /** Null when dismissed. */
  open(dialog: OpenDialog): Promise<string[] | null>
  /** Null when dismissed. The dialog itself asks before it answers an existing file. */
  save(dialog: SaveDialog): Promise<string | null>
  /** Whether one of the two is open now. They are the system's own, and only the user can answer them. */
  areFilesAskedFor(): boolean
}

export type MenuEntry = { label: string; enabled?: boolean; run: () => void } | 'separator'

/** What the system does by itself, under its own name and keys. */
export type MenuRole =
  | 'about' | 'services' | 'hide' | 'hide-others' | 'show-all' | 'quit'
  | 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'select-all'
  | 'reload' | 'force-reload' | 'toggle-developer-tools' | 'actual-size' | 'zoom-in' | 'zoom-out' | 'toggle-full-screen'
  | 'minimize' | 'zoom' | 'bring-all-to-front'

export interface ApplicationMenu {
  label: string
  entries: ({ role: MenuRole } | { id?: string; label: string; accelerator?: string; run: () => void } | 'separator')[]
}

export interface Tray {
  /** PNG file. */
  setIcon(path: string): void
  setTooltip(text: string): void
  setMenu(entries: MenuEntry[]): void
  onClick(listener: () => void): Release
  remove(): void
}

export interface Notice {
  title: string
  body: string
  /** PNG file. */
  icon?: string
  onClick?: () => void
  /** It has gone from the screen, in whatever way. */
  onClose?: () => void
}

export interface ShareScreenOptions {
  /** The window that waits for the answer. */
  parent: DesktopWindow | null
  /** Closes the dialog, as if it was dismissed. */
  signal: AbortSignal
}

/** A screen or window that the user has chosen in the system's own dialog. */
export interface SharedScreen {
  /** The number under which its pictures can be read. */
  stream: number
  /** The pointer's place comes with the pictures, which do not show it. */
  pointerIsBeside: boolean
  /** How many pixels of the pictures one step of the pointer is. */
  pointerScale: number
  /** The user has ended the sharing on the system's own sign, or the window has gone. */
  onEnded(listener: () => void): void
  release(): void
}

export interface DesktopSystem {
  /** Null when dismissed. Only where the system asks what to record; see `Desktop.abilities`. */
  shareScreen(options: ShareScreenOptions): Promise<SharedScreen | null>
  writeClipboardText(text: string): Promise<void>
  /** Web addresses in the user's browser; folders and files in their programs. */
  openUrl(url: string): Promise<void>
  openPath(path: string): Promise<void>
  /** Opens the file's folder with the file selected, where the system can. */
  revealFile(path: string): Promise<void>
  /** Answers what takes the notice away again; null where nothing shows notices. */
  notify(notice: Notice): Promise<Release | null>
  /** Registers the application as the system's handler of its link scheme, and in the desktop's menu if it is to be started from there. */
  registerLinkScheme(scheme: string, command: string[], options?: { isInMenu?: boolean }): Promise<void>
  /** Keeps the machine awake until released. */
  keepAwake(reason: string): Release
  /** Text that only this user on this machine can read again. */
  encrypt(text: string): Promise<Buffer>
  decrypt(data: Buffer): Promise<string>
  createTray(icon: string): Promise<Tray>
  /** Only on systems that show one menu for the whole application, as macOS does. */
  setApplicationMenu?(menus: ApplicationMenu[]): void
  /** Only on systems with a dock; PNG file. */
  setDockIcon?(icon: string): void
  /** Whether the user sees an icon of ours in a tray; many desktops have none. */
  hasTray(): boolean
  /** Whether a loopback connection comes from a program of this user or of the system; true where nobody can tell. */
  isOwnConnection(socket: Socket): Promise<boolean>
}

export interface DesktopAbilities {
  /** Clicks pass through a window's transparent parts by themselves. */
  mousePassThrough: boolean
  hideFromCapture: boolean
  /** The system itself asks what to record, when a recording starts. Before, and beside it, screens and pointer cannot be seen. */
  asksWhatToRecord: boolean
}

export type Theme = 'light' | 'dark' | 'system'

export interface DesktopOptions {
  /** The application's name, as users read it. */
  name: string
  /** The application's icon; PNG file. */
  icon?: string
  /** Lock, engine profile and everything else that the desktop keeps live here. */
  userDataDir: string
  /** The built script that gives each page its objects; runs before the page's own code. */
  pageScript: string
  /** What this start was called with. */
  args?: string[]
  /** How the user starts the application, for advice. */
  startLine?: string
  /** Opens the engine's debugger on this loopback port, for tests and automation. */
  debugPort?: number
  /** Further command-line switches of the page engine. */
  engineSwitches?: string[]
}

/**
 * Takes the lock of the user-data folder and starts what takes longest, so that the host can load the rest of itself
 * meanwhile. Null when the application runs already: that one has been given `args`.
 */
export type BeginDesktop = (options: DesktopOptions) => Promise<BegunDesktop | null>

export interface BegunDesktop {
  readonly instance: SingleInstance
  /** `theme`: the user's, asked whenever the desktop shows a dialog of its own. Default: the system's. */
  start(options?: { theme?: () => Theme }): Promise<Desktop>
}

export interface Desktop {
  readonly abilities: DesktopAbilities
  readonly displays: Displays
  readonly pages: PageChannels
  readonly dialogs: Dialogs
  readonly system: DesktopSystem
  /** The server whose pages may use the channels; its origin is the only one that windows may show. */
  usePageServer(server: Server, origin: string): void
  openWindow(options: WindowOptions): Promise<DesktopWindow>
  /** Open windows, oldest first; hidden ones count. */
  windows(): DesktopWindow[]
  /** Message boxes and menus that the desktop itself shows now. */
  boxes(): DesktopWindow[]
  focusedWindow(): DesktopWindow | null
  /** Nobody at the screen asks for the windows that come up in the next seconds: who works in another program types on. */
  leaveKeyboard(): void
  /** Called after each window that closes when none is left. */
  onLastWindowClosed(listener: () => void): Release
  /** What drives the pages' graphics and which parts of it are in use, for reports. */
  describeGraphics(): Promise<{ features: unknown; info: unknown }>
  /** Called when a fault is about to close all windows at once. New ones can be opened afterwards. */
  onCrash(listener: (reason: string) => void): Release
  /** Ends the engine and everything else that the desktop started. */
  stop(): Promise<void>
}

/** The one running application of a user-data folder. */
export interface SingleInstance {
  /** Arguments of later starts, handed over by them. */
  onSecondStart(listener: (args: string[]) => void): Release
  release(): Promise<void>
}

export interface DownloadProgress {
  percent: number
  transferredBytes: number
  totalBytes: number
  bytesPerSecond: number
}

export interface ReleaseUpdaterOptions {
  /** Where the newest release is named. */
  feedUrl: string
  /** The running version. */
  version: string
  /** The folder of the installed application, above its versions. */
  root: string
  /** Where archives are loaded to when an installer of the system puts them in place. Default: into `root`. */
  downloadDir?: string
  /** Checks a signature against the maker's key; null without one. */
  isSigned(content: Uint8Array, signature: Uint8Array): Promise<boolean | null>
}

/** Finds, loads and installs newer releases. Whatever fails, the running version stays the one that starts. */
export interface ReleaseUpdater {
  /** The newest version, when it is newer than the running one. */
  check(): Promise<string | null>
  /** Loads what the last check found and verifies it; the archive's path. */
  download(onProgress: (progress: DownloadProgress) => void): Promise<string>
  /** Lets the next start be the downloaded version's. Rejects with the code "NOT_READY" while the machine lacks what that needs. */
  install(): Promise<void>
  /** Ends a running download and removes what was loaded. */
  stop(): Promise<void>
}
