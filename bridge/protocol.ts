// What the page's script and the desktop layer say to each other, apart from the operations themselves.

/** What the desktop layer puts in front of the page's script. */
export interface PageSettings {
  /** Known to this window's page and the host only. */
  secret: string
  origin: string
  /** Whether the window is cut to what the page marks. */
  cut: boolean
}

/** A rectangle with rounded corners, in the page's pixels. */
export interface OutlineShape { x: number; y: number; width: number; height: number; radius: number }

export const socketPath = '/~page/line'
export const syncPath = '/~page/sync'
export const secretHeader = 'x-page-secret'
/** Offered beside the secret, because a socket's opening carries no headers of the page's choice. */
export const socketProtocol = 'page-line'

/** First text on a new socket, from both ends. `load` tells one load of a page from the next. */
export interface Hello { load: string; count: number }

export type PagePacket =
  | ['ask', id: number, channel: string, args: unknown[]]
  | ['tell', channel: string, args: unknown[]]
  /** The user drags the window by a region that the page marks with `data-window-drag`. */
  | ['drag', phase: 'start' | 'move' | 'end', x: number, y: number]
  | ['outline', shapes: OutlineShape[]]
  /** The user asks for the menu of a text field, at this place of the screen. */
  | ['edit-menu', x: number, y: number, hasSelection: boolean]
  /** The page wanted to go to this address, or to open it in a further window. */
  | ['leave', url: string]

export type HostPacket =
  | ['answer', id: number, value: unknown]
  | ['refuse', id: number, message: string]
  | ['event', channel: string, values: unknown[]]
