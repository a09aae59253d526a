import type { Release } from '../desktop'
import { eventsOf, type XDisplay, type XEvent } from './x-display'

/** Finds the X windows of new pages. The engine names each window's class after the address that it was opened with. */
export class WindowFinder {
  private readonly waiting = new Map<string, (window: number) => void>()
  private readonly candidates = new Map<number, Release>()
  private release: Release | null = null

  constructor(private readonly x: XDisplay) {}

  /** Watches from when the promise of `ready` settles; how long to wait is the caller's business. */
  expect(token: string): { ready: Promise<void>; found: Promise<number>; stop: Release } {
    const found = new Promise<number>((resolve) => this.waiting.set(token, resolve))
    this.release ??= this.x.watchChildren((event) => this.handle(event))
    return { ready: this.x.settled(), found, stop: () => this.stop(token) }
  }

  private stop(token: string): void {
    this.waiting.delete(token)
    if (this.waiting.size > 0) return
    this.release?.()
    this.release = null
    for (const candidate of [...this.candidates.keys()]) this.drop(candidate)
  }

  private handle(event: XEvent): void {
    const window = event.wid as number
    if (event.name === 'DestroyNotify') this.drop(window)
    // What happens to our own is listened to already.
    if (event.name !== 'CreateNotify' || event.overrideRedirect || this.x.programOf(window) === this.x.ownProgram) return
    this.candidates.set(window, this.x.watch(window, eventsOf.properties, (change) => {
      if (change.name === 'PropertyNotify' && change.atom === this.x.atom('WM_CLASS')) void this.examine(window)
    }))
    void this.examine(window)
  }

  private async examine(window: number): Promise<void> {
    const name = (await this.x.property(window, 'WM_CLASS'))?.toString('latin1')
    if (!name || !this.candidates.has(window)) return
    for (const [token, resolve] of this.waiting) {
      if (!name.includes(token)) continue
      this.waiting.delete(token)
      this.drop(window, true)
      resolve(window)
      return
    }
  }

  private drop(window: number, keepEvents = false): void {
    this.candidates.get(window)?.()
    if (this.candidates.delete(window) && !keepEvents) this.x.select(window, 0)
  }
}
