/*
 * Opens a camera stream for whatever video element React hands to the returned callback, and stops
 * it when the element, the device or the component goes.
 */
import { useEffect, useState, type RefCallback } from 'react'
import { releaseDevices } from '../devices/release-devices'

/** Shows the camera in the element that gets the reference; the camera is open only while there is one. */
export function useCameraPreview(deviceId: string | undefined): RefCallback<HTMLVideoElement> {
  const [element, setElement] = useState<HTMLVideoElement | null>(null)

  useEffect(() => {
    if (!element) return
    let gone = false
    let stream: MediaStream | null = null
    const open = async () => {
      stream = await navigator.mediaDevices.getUserMedia({
        video: {
          ...(deviceId && { deviceId: { exact: deviceId } }),
          width: { ideal: 320 }, height: { ideal: 320 }, frameRate: { ideal: 24, max: 30 },
        },
        audio: false,
      })
      // The camera may answer after the cleanup has run, which found no stream to release; without
      // this the late one would stay open.
      if (gone) return releaseDevices(stream)
      element.srcObject = stream
      await element.play()
    }
    open().catch(() => {})
    return () => {
      gone = true
      element.srcObject = null
      if (stream) releaseDevices(stream)
    }
  }, [element, deviceId])

  // The state setter is itself the ref: React calls it with the element, later with null, and
  // either runs the effect again.
  return setElement
}
