/*
 * Feeds a microphone into an analyser and reports its loudness on every animation frame until the
 * device changes or the component goes. Opening takes several awaits, so release begins as an
 * empty function and is filled in once there is something to free, while gone tells the late steps
 * to stop.
 */
import { useEffect, useState } from 'react'
import { releaseDevices } from './release-devices'

/** How loud a microphone is now, 0 to 100. It is held open only while this is used. */
export function useMicrophoneLevel(deviceId: string): number {
  const [level, setLevel] = useState(0)

  useEffect(() => {
    let gone = false
    let frame = 0
    let release = () => {}

    const listen = async () => {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: deviceId ? { deviceId: { exact: deviceId } } : true })
      const context = new AudioContext()
      release = () => {
        cancelAnimationFrame(frame)
        releaseDevices(stream)
        void context.close()
      }
      // The cleanup has already run with the empty release, so the stream and context are freed
      // here.
      if (gone) return release()

      if (context.state === 'suspended') await context.resume()
      const analyser = new AnalyserNode(context, { fftSize: 256, smoothingTimeConstant: 0.8 })
      context.createMediaStreamSource(stream).connect(analyser)
      const magnitudes = new Uint8Array(analyser.frequencyBinCount)
      const read = () => {
        analyser.getByteFrequencyData(magnitudes)
        setLevel(loudness(magnitudes))
        frame = requestAnimationFrame(read)
      }
      // Resuming can also outlast the cleanup; starting the loop then would leave it running with
      // nobody to cancel it.
      if (!gone) read()
    }
    listen().catch(() => setLevel(0))

    return () => {
      gone = true
      release()
    }
  }, [deviceId])

  return level
}

/** Half of full scale already reads 100: nobody speaks louder. */
function loudness(magnitudes: Uint8Array): number {
  // The root mean square of the bins: if all stand at 51, the result is 51 / 255 * 200 = 40, and
  // from 128 on it is held at 100.
  const meanSquare = magnitudes.reduce((total, magnitude) => total + magnitude * magnitude, 0) / magnitudes.length
  return Math.min(100, (Math.sqrt(meanSquare) / 255) * 200)
}
