/** A cursor as the window system draws it. */
export interface CursorPicture {
  readonly width: number
  readonly height: number
  /** The row that points. */
  readonly yhot: number
  /** Four bytes for each pixel, the last of which says how far it covers what lies beneath. */
  readonly cursorImage: Uint8Array
}

/** How wide the bar with its serifs may be for its height. The one of the X server itself, which xterm shows, is 9 wide and 16 high. */
const WIDEST_SHARE = 0.6

/** Whether a picture is the upright bar that stands between letters: slim, with serifs that are wider than its middle. */
export function looksLikeTextCursor({ width, height, yhot, cursorImage }: CursorPicture): boolean {
  const rows = Array.from({ length: height }, (_, row) => {
    const covered = Array.from({ length: width }, (_, column) => cursorImage[4 * (row * width + column) + 3]! > 128)
    return { first: covered.indexOf(true), last: covered.lastIndexOf(true) }
  })
  const drawn = rows.filter(({ first }) => first >= 0)
  const hot = rows[yhot]
  if (drawn.length === 0 || !hot || hot.first < 0) return false
  const widest = Math.max(...drawn.map(({ last }) => last)) - Math.min(...drawn.map(({ first }) => first)) + 1
  return widest <= drawn.length * WIDEST_SHARE && hot.last - hot.first < drawn[0]!.last - drawn[0]!.first
}
