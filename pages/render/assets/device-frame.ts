import { extensionHost } from '../../extensions/extension-host'
import type { FrameInsets } from '../../model/framing'
import { resolveImageSource } from './asset-sources'
import { loadImage } from './load-image'

export interface DeviceFrame {
  picture: HTMLImageElement | HTMLCanvasElement
  /** Null for a frame that covers just the video. */
  insets: FrameInsets | null
}

const drawnSize = { width: 1920, height: 1080 }

/** The device frame of an extension; null while no active extension has one of this id. Rejects when it cannot be loaded. */
export async function loadDeviceFrame(id: string | null): Promise<DeviceFrame | null> {
  const frame = id === null ? undefined : extensionHost.getFrames().find((candidate) => candidate.id === id)
  if (!frame) return null
  const insets = frame.screenInsets ?? null
  if (frame.draw) {
    const picture = Object.assign(document.createElement('canvas'), drawnSize)
    frame.draw(picture.getContext('2d')!, picture.width, picture.height)
    return { picture, insets }
  }
  return { picture: await loadImage(await resolveImageSource(frame.filePath), `Failed to load device frame image: ${id}`), insets }
}
