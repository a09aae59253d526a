import type { Desktop, Displays } from '../desktop/desktop'

let desktop: Desktop | null = null

/** Start-up hands over the desktop as soon as it runs. */
export function useDesktop(running: Desktop): void {
  desktop = running
}

export function getDesktop(): Desktop {
  if (!desktop) throw new Error('The desktop was asked for before the application was ready')
  return desktop
}

/** The displays with their work areas. */
export const getScreen = (): Displays => getDesktop().displays
