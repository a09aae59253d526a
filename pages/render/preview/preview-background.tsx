import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { extensionHost } from '../../extensions/extension-host'
import type { Background } from '../paint/background'
import { loadBackgroundOrBlack, paintBackground } from '../paint/background'
import type { Size } from '../scene/layout'

const subscribeToExtensions = (listener: () => void) => extensionHost.onChange(listener)

interface PreviewBackgroundProps {
  wallpaper: string
  /** In page pixels. */
  blurPx: number
  size: Size
  /** Receives the element of a moving wallpaper, which the player keeps in time. */
  onVideo: (video: HTMLVideoElement | null) => void
  /** It has another picture without playing. */
  onVideoPicture: () => void
}

/** What lies behind the video: painted once for each look and size, or a video that plays along. */
export function PreviewBackground({ wallpaper, blurPx, size, onVideo, onVideoPicture }: PreviewBackgroundProps) {
  const [background, setBackground] = useState<Background | null>(null)
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const { width, height } = size
  // A new version of its extension registers it anew, with another picture under the same address.
  const contributed = useSyncExternalStore(subscribeToExtensions, () => extensionHost.wallpapers.find(({ resolvedUrl }) => resolvedUrl === wallpaper))

  useEffect(() => {
    let current = true
    void loadBackgroundOrBlack(wallpaper).then((loaded) => current && setBackground(loaded))
    return () => {
      current = false
    }
  }, [wallpaper, contributed])

  useLayoutEffect(() => {
    const canvas = canvasRef.current
    if (!canvas || !background || background.kind === 'video' || !(width > 0 && height > 0)) return
    const detail = window.devicePixelRatio || 1
    canvas.width = Math.round(width * detail)
    canvas.height = Math.round(height * detail)
    paintBackground(canvas.getContext('2d')!, canvas, background, blurPx * detail)
  }, [background, width, height, blurPx])

  if (background?.kind !== 'video') return <canvas ref={canvasRef} className="absolute inset-0 size-full" />
  // Enlarged by what the blur mixes in from beyond the border.
  const room = 2 * blurPx
  return (
    <video
      key={background.url}
      ref={onVideo}
      onLoadedData={onVideoPicture}
      onSeeked={onVideoPicture}
      src={background.url}
      crossOrigin="anonymous"
      muted
      loop
      playsInline
      preload="auto"
      className="absolute max-w-none object-cover"
      style={{
        inset: -room,
        width: width + 2 * room,
        height: height + 2 * room,
        filter: blurPx > 0 ? `blur(${blurPx}px)` : undefined,
      }}
    />
  )
}
