import { extensionHost } from '../../extensions/extension-host'
import type { FrameInsets } from '../../model/framing'
import { resolveImageSource } from './asset-sources'
import { loadImage } from './load-image'

export interface DeviceFrame {
  picture: HTMLImageElement | HTMLCanvasElement
  /** Null for a frame that covers just the video. */
  insets: FrameInsets | null
}

const DRAWN_PIXELS = 1920 * 1080

/** The whole frame's size where its screen has this ratio. Stretched from another shape, round buttons would become slits. */
function drawnSize(screenRatio: number, { top, right, bottom, left }: FrameInsets = { top: 0, right: 0, bottom: 0, left: 0 }) {
  const ratio = (screenRatio * (1 - top - bottom)) / (1 - left - right)
  return { width: Math.round(Math.sqrt(DRAWN_PIXELS * ratio)), height: Math.round(Math.sqrt(DRAWN_PIXELS / ratio)) }
}

/**
 * The device frame of an extension; null while no active extension has one of this id. Rejects when it cannot be loaded.
 * @param screenRatio of what the frame goes around: the recording as far as it is shown
 */
export async function loadDeviceFrame(id: string | null, screenRatio = 16 / 9): Promise<DeviceFrame | null> {
  const frame = id === null ? undefined : extensionHost.getFrames().find((candidate) => candidate.id === id)
  if (!frame) return null
  const insets = frame.screenInsets ?? null
  if (frame.draw) {
    const picture = Object.assign(document.createElement('canvas'), drawnSize(screenRatio, insets ?? undefined))
    frame.draw(picture.getContext('2d')!, picture.width, picture.height)
    return { picture, insets }
  }
  return { picture: await loadImage(await resolveImageSource(frame.filePath), `Failed to load device frame image: ${id}`), insets }
}
