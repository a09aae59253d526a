import type { Rectangle } from '../desktop'

type Prepare = (place: Rectangle) => Promise<unknown>

/** What the mover does with the window; places are logical, except that of `prepare`. */
export interface MovedWindow {
  physical(place: Rectangle): Rectangle
  /** Where it is to stand is known at the end of a drag. */
  isDragged(): boolean
  /** The place that the window has in truth, physical. */
  outer(): Rectangle
  setUnseen(unseen: boolean): void
  place(place: Rectangle): void
  /** What was ordered until now is done. */
  settled(): Promise<unknown>
  whenPlaced(): Promise<unknown>
}

/** Moves a window whose next place must be prepared first: it is seen nowhere until it stands there. */
export class UnseenMove {
  /** Where it is to stand; null while it stands there and is seen. */
  heading: Rectangle | null = null
  private isOnItsWay = false

  constructor(private readonly window: MovedWindow, private readonly prepare: Prepare) {}

  to(place: Rectangle): void {
    this.heading = place
    // Already now: while the next place is prepared, nobody answers for this one any more.
    this.window.setUnseen(true)
    void this.follow()
  }

  end(): void {
    if (this.heading) this.window.place(this.heading)
    this.heading = null
    this.window.setUnseen(false)
  }

  /** One place after the other: an answer for one must not be taken for another's. */
  async follow(): Promise<void> {
    if (this.isOnItsWay) return
    this.isOnItsWay = true
    while (this.heading && !this.window.isDragged()) await this.move(this.heading)
    this.isOnItsWay = false
  }

  private async move(next: Rectangle): Promise<void> {
    const { window } = this
    const prepare = (place: Rectangle) => this.prepare(place).catch((error) => console.warn('[desktop] A window moves unprepared:', error))
    const place = window.physical(next)
    await window.settled()
    await prepare(place)
    if (next !== this.heading) return
    window.place(next)
    await window.whenPlaced()
    // The window manager may have chosen another one.
    if (next === this.heading && !isSame(window.outer(), place)) await prepare(window.outer())
    if (next !== this.heading) return
    this.heading = null
    window.setUnseen(false)
  }
}

export const isSame = (one: Rectangle, other: Rectangle) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height
