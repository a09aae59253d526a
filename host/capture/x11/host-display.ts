import { XDisplay } from '../../../desktop/x11/x-display'

let opening: Promise<XDisplay> | null = null

/** The host's one connection for looking at windows and pointer; opened anew after it broke. */
export async function hostDisplay(): Promise<XDisplay> {
  const display = await (opening ??= XDisplay.open()).catch((error) => {
    opening = null
    throw error
  })
  if (display.isOpen) return display
  opening = null
  return hostDisplay()
}
