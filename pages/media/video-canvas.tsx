/*
 * Copies a video element's current picture to a canvas, once at mount and then whenever the video
 * presents a new frame.
 */
import { useEffect, useRef } from 'react'

/** What a video on the page shows, also while it plays. */
export function VideoCanvas({ video }: { video: HTMLVideoElement }) {
  const canvasRef = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const canvas = canvasRef.current!
    const context = canvas.getContext('2d')!
    // Never enlarges: 1920 × 1080 shown 400 CSS pixels wide at ratio 2 gives 800 × 450.
    const scale = Math.min(1, (canvas.clientWidth * devicePixelRatio) / video.videoWidth)
    canvas.width = Math.round(video.videoWidth * scale)
    canvas.height = Math.round(video.videoHeight * scale)
    let request = 0
    const draw = () => {
      context.drawImage(video, 0, 0, canvas.width, canvas.height)
      request = video.requestVideoFrameCallback(draw)
    }
    draw()
    return () => video.cancelVideoFrameCallback(request)
  }, [video])
  return <canvas ref={canvasRef} className="size-full" />
}
