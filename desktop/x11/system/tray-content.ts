import type { MenuEntry, Point } from '../../desktop'

export interface TrayContent {
  /** PNG file. */
  icon: string
  tooltip: string
  menu: MenuEntry[]
}

export interface TrayEvents {
  click(): void
  /** Only from trays that don't draw the menu themselves. */
  menu(at: Point): void
}
