// Recording where the desktop itself asks what to film, as under Wayland, and hands over a stream of pictures.

import { appApiOperations } from '../../bridge/operations'
import { errorText } from '../../bridge/error-text'
import { getDesktop } from '../running-desktop'
import { broadcast, getHudWindow } from '../windows/window-registry'
import type { DirectSystem } from './direct-capture'
import type { PointerPlace } from './pointer'
import { nameTake } from './take-name'
import { orderFilm, pictureSize, x11Capture } from './x11-capture'

export const canCaptureShared = () => process.platform === 'linux' && getDesktop().abilities.asksWhatToRecord

/** The package that reads such streams may be absent, and so may the desktop's library. */
async function canReadStreams(): Promise<boolean> {
  try {
    const { default: koffi } = await import('koffi')
    koffi.load('libpipewire-0.3.so.0')
    return true
  } catch (error) {
    console.warn(`The page records, as the desktop's pictures cannot be read here: ${errorText(error)}`)
    return false
  }
}

let pointer: PointerPlace | null = null

export const sharedCapture: DirectSystem = {
  ...x11Capture,

  async prepare(_source, options, calledOff) {
    if (!await canReadStreams()) return { success: false, message: 'The screen cannot be read this way.' }
    const shared = await getDesktop().system.shareScreen({ parent: getHudWindow(), signal: calledOff })
    if (!shared) return { success: false, canceled: true, message: 'Nothing was chosen.' }
    shared.onEnded(() => broadcast(appApiOperations.onStopRecordingFromTray))
    pointer = null
    // Named only now: browser steps know their take by the moment in its name, and the user may have looked around before choosing.
    const order = await orderFilm({ ...options, takeName: nameTake() }, { sharedStream: shared.stream, pointerScale: shared.pointerScale }).catch((error) => {
      shared.release()
      throw error
    })
    const onMessage = (message: unknown) => {
      const { x, y, width, height, isText } = message as { x: number; y: number; width: number; height: number; isText: boolean }
      pointer = { x, y, window: { x: 0, y: 0, width, height }, shape: isText ? 'text' : 'arrow' }
    }
    return { ...order, command: { ...order.command, onMessage }, holdsPointer: !shared.pointerIsBeside, release: shared.release }
  },

  readStart: (program, order) => ({
    ...x11Capture.readStart(program, order),
    // A window may get another size meanwhile.
    windowPicture: pictureSize(program),
    ...(!order.holdsPointer && { locatePointer: () => pointer }),
  }),
}
